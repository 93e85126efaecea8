#pragma once

namespace Platform {

// A write lock on a whole file, which does not wait. Other programs see it as a record lock, but it
// belongs to the open file and not to the process: it also keeps out the process's other opens, and
// outlasts the closing of any of their descriptors or of a duplicate. False with errno set.
bool LockOpenFile(int fd);
bool UnlockOpenFile(int fd);

}  // namespace Platform
