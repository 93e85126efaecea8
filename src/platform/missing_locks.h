#pragma once

#include <cerrno>

namespace Platform {

// Whether a lock has failed with this errno because the file system knows none, as a network share
// without a lock manager and some parallel file systems do not.
inline bool IsWithoutLocks(int error) {
  return error == ENOLCK || error == ENOSYS || error == EOPNOTSUPP;
}

}  // namespace Platform
