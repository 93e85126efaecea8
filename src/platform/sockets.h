// What hosts spell differently about sockets. No descriptor made here passes to a child
// program; on failure there is none, and errno tells why.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>

#include "platform/unique_fd.h"

namespace Platform {

UniqueFd OpenNonBlockingSocket(int domain, int type);
UniqueFd AcceptNonBlocking(int listener);

// `send`, except that a peer who has left is the error EPIPE and no signal.
ssize_t SendWithoutSignal(int socket, std::string_view bytes);

// The effective user of the process at the other end of a local socket.
std::optional<uid_t> PeerUser(int socket);

}  // namespace Platform
