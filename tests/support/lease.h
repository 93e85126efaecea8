#pragma once

#include <fcntl.h>

#include <csignal>

namespace TestSupport {

// While this is on, whoever else opens the file waits, or is told EWOULDBLOCK.
inline void KeepOpenersWaiting(int fd, bool on) {
  // The host tells the holder of a lease of each opener, by a signal that would end the process.
  fcntl(fd, F_SETSIG, SIGURG);
  fcntl(fd, F_SETLEASE, on ? F_WRLCK : F_UNLCK);
  fcntl(fd, F_SETOWN, 0);
}

}  // namespace TestSupport
