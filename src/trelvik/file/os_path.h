#pragma once

// Well-known directories, and paths as text.

#include <cstdint>

#include "trelvik/core/error_code.h"
#include "trelvik/core/text/string.h"

namespace FileUtils {

inline constexpr Common::ErrorCode kUnknownDirectory{0x25E0001};

enum class DirectoryIdentifier : uint32_t {
  kModule = 0,
  kCurrent = 1,  // ends with "/", like kTemporary, kApplicationSupport and kHome
  kTemporary = 2,
  kApplicationSupport = 3,
  kBrandApplicationSupport = 4,  // the brand's folder in it
  kExecutable = 5,
  kHome = 6,
  kBrandHome = 7,  // the brand's folder in it
};

// The directory's absolute path; nothing is created or checked on the disk. Throws the file layer's
// error, or kUnknownDirectory.
Common::String QueryDirectoryFullPathByID(DirectoryIdentifier directory);

// Empty when the host does not tell.
Common::String GetFullPathOfExecutable();

// The executable's directory, without a "/" at its end.
Common::String GetModuleDir();

// Joins with a "/", unless `first` ends with one.
Common::String JoinPathOS(Common::StringView first, Common::StringView second);

template <class... Components>
Common::String JoinPath(Common::StringView base, const Components&... components) {
  Common::String path(base);
  ((path = JoinPathOS(path, components)), ...);
  return path;
}

}  // namespace FileUtils
