#pragma once

// Opens files so that their locks hold between the descriptors and threads of one process as they
// do between processes.
//
// The host's record locks belong to the process, and closing any descriptor of a file ends them
// all. So the library decides every request against its own table first, and while a file has
// locked ranges it parks the descriptors that are closed and hands them out again later. That only
// works when all descriptors of such a file come from LinuxExOpen.
//
// A child of `fork` has none of the locks that its parent holds, and meets them as any other
// process does. It may use and close the descriptors that it inherited; the parent loses nothing by
// it.
//
// The functions return -1 with errno set when they fail, and never throw. Any thread may call them,
// but none may close a descriptor that another is using. The environment variable PLINTH_LOG sends
// failures to standard error and, when it begins with "f", every call too.

#include <fcntl.h>

#include "platform/export.h"

namespace LinuxEx {

// Flags of LinuxExOpen: lock the whole file while it is open, as `flock` does. The open never
// waits; a conflicting holder makes it fail with EWOULDBLOCK, before O_TRUNC has had any effect.
inline constexpr int kOpenSharedLock = 0x10000000;
inline constexpr int kOpenExclusiveLock = 0x20000000;

}  // namespace LinuxEx

extern "C" {

// As `open`.
TRELVIK_EXPORT int LinuxExOpen(const char* path, int flags, int mode);

// Ends all locks of a descriptor from LinuxExOpen and closes it. Any other is refused with EBADF.
TRELVIK_EXPORT int LinuxExClose(int fd);

// As `fcntl` with F_SETLK or F_SETLKW and SEEK_SET (else ENOTSUP), but the descriptor owns the
// lock:
// - An exclusive lock conflicts with every lock it overlaps, even with one of the same descriptor.
//   Without waiting that is EAGAIN; waiting requests are granted in the order they came.
// - A wait may fail with EDEADLK although nothing hangs: the host sees processes, not threads, and
//   takes two that each hold a lock in one thread and wait in another for a deadlock. Try again.
// - A shared lock may be taken again, and ends when it was released as often.
// - A release names exactly the range that was locked (else EINVAL).
// On SMB volumes only the whole file (start 0, length 0) can be locked; ranges are ENOTSUP.
TRELVIK_EXPORT int LinuxExRangeLock(int fd, int command, const struct flock* lock);
}
