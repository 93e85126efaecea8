#include "platform/open_file_lock.h"

#include <fcntl.h>

namespace Platform {
namespace {

bool SetLock(int fd, short type) {
  struct flock whole_file {};
  whole_file.l_type = type;
  whole_file.l_whence = SEEK_SET;
  return fcntl(fd, F_OFD_SETLK, &whole_file) == 0;
}

}  // namespace

bool LockOpenFile(int fd) { return SetLock(fd, F_WRLCK); }

bool UnlockOpenFile(int fd) { return SetLock(fd, F_UNLCK); }

}  // namespace Platform
