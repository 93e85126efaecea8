#pragma once

#include <memory>
#include <vector>

#include "trelvik/core/error.h"
#include "trelvik/core/process/litter.h"
#include "trelvik/core/text/string.h"

class rio_dir;

namespace EnterpriseInstaller {

// A resource is missing, or the system gives no name for a folder.
inline constexpr Common::ErrorCode kInternalError{0x624E20};

Common::Error InternalError(const Common::LineTag& tag);

// A new folder, named by a GUID, that is removed with all it holds when this object ends.
class TemporaryDirectory {
 public:
  // Creates it in `parent`, which is made to exist; by default in the system's temporary folder.
  // Throws Common::Error.
  explicit TemporaryDirectory(Common::StringView parent = {});
  virtual ~TemporaryDirectory();

  // Ends with the path separator.
  Common::String GetPath() const;

 protected:
  rio_dir& folder() const { return *folder_; }

 private:
  std::unique_ptr<rio_dir> folder_;
  std::unique_ptr<Common::Litter> litter_;
};

// Such a folder in the system's temporary folder, for copies of the program's resource files.
class TemporaryResources : public TemporaryDirectory {
 public:
  // Each copies a resource in the user's language and returns the copy's path. A missing resource
  // throws kInternalError; a damaged one, and a failure to write, the file layer's error.
  Common::String Extract(Common::StringView resource);
  Common::String ExtractAs(Common::StringView resource, Common::StringView target);

 private:
  void ExtractZipFile(Common::StringView resource, Common::StringView target);

  std::vector<std::unique_ptr<Common::Litter>> files_;
};

}  // namespace EnterpriseInstaller
