#pragma once

#include <memory>

#include "trelvik/core/error.h"
#include "trelvik/core/text/string.h"
#include "trelvik/file/dir.h"

namespace Common::Registry {

// The only way in which the registry opens, locks, replaces and removes one of its files. Failures
// are the file layer's errors. A file system without locks is used without them.
class FileAccessor {
 public:
  // `folder` is a folder of the local file system.
  FileAccessor(std::unique_ptr<rio_dir> folder, String name)
      : folder_(std::move(folder)), name_(std::move(name)) {}

  String Path() const { return folder_->FullPath() + name_; }

  // Each waits for a lock on the file that the name leads to, which lasts until `file` ends: OpenI
  // for a shared one, OpenIO for an exclusive one. OpenIO creates a missing file, empty.
  Error OpenI(std::unique_ptr<ri_file>& file);
  Error OpenIO(std::unique_ptr<rio_file>& file);

  // Waits for a save that is under way, which would otherwise put the file back with all it held.
  Error Remove();

  // The steps of a replacement, all under the lock of OpenIO.

  // An empty temporary file with the file's mode, its access list and, as far as permitted, its
  // owner. A lock error when somebody else holds it open for a second.
  Error TmpOpenO(std::unique_ptr<ro_file>& temporary);

  // Gives the content of the file, which OpenIO has opened, a second name that no earlier one has.
  Error KeepAside(rio_file& file);

  Error TmpRename();

  // After a failure: removes whatever OpenIO and TmpOpenO have created.
  void Abandon(rio_file& file);

 private:
  template <typename File, typename Open>
  Error OpenLocked(std::unique_ptr<File>& file, Open open);
  Error CopyAccessRights(const String& target_name);
  Error CopyTo(const String& new_name, rio_file& file);
  String TmpName() const;

  std::unique_ptr<rio_dir> folder_;
  String name_;
  bool created_file_ = false;
  bool created_temporary_ = false;
};

}  // namespace Common::Registry
