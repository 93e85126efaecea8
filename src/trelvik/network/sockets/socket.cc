#include "trelvik/network/sockets/socket.h"

#include <fcntl.h>
#include <sys/socket.h>

#include "platform/sockets.h"

Socket Socket::CreateSocket(int family, int type, int protocol) {
  return Socket(Platform::OpenSocket(family, type, protocol));
}

bool Socket::SetNonBlockingMode(bool on) {
  const int flags = fcntl(Descriptor(), F_GETFL);
  if (flags < 0) return false;
  const int wanted = on ? flags | O_NONBLOCK : flags & ~O_NONBLOCK;
  return wanted == flags || fcntl(Descriptor(), F_SETFL, wanted) == 0;
}

bool Socket::SetOption(int level, int name, int value) {
  return setsockopt(Descriptor(), level, name, &value, sizeof value) == 0;
}
