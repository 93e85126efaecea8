// What hosts spell differently about sockets. No descriptor made here passes to a child
// program; on failure there is none, and errno tells why.
#pragma once

#include <netinet/in.h>
#include <sys/types.h>
#include <sys/uio.h>

#include <chrono>
#include <optional>
#include <span>
#include <string_view>

#include "platform/unique_fd.h"

namespace Platform {

UniqueFd OpenSocket(int domain, int type, int protocol);
UniqueFd OpenNonBlockingSocket(int domain, int type);
UniqueFd AcceptNonBlocking(int listener);

// `send`, except that a peer who has left is the error EPIPE and no signal.
ssize_t SendWithoutSignal(int socket, std::string_view bytes);
// The same for a gathered write.
ssize_t SendWithoutSignal(int socket, std::span<iovec> parts);

// Has the host probe a TCP connection on which nothing happens, and end it when the peer has been
// silent for about that time. False if the host refuses.
bool ProbeWhenIdle(int socket, std::chrono::milliseconds silence);

// For how long the peer of a TCP connection has given no sign of life, if it owes one: data or a
// probe has gone out since the last. Else 0. A peer that has no room for data still answers probes;
// one that has hung up as well will not have room again.
std::chrono::milliseconds UnansweredFor(int socket);

// For how long no data has come from the peer.
std::chrono::milliseconds NoDataFor(int socket);

// The effective user of the process at the other end of a local socket.
std::optional<uid_t> PeerUser(int socket);

// The user who owns the socket that has sent a datagram from `sender` to `receiver`. None when that
// socket is closed by now, when the host cannot tell, and when others could send from there as
// well: only a socket that is bound to no address and no device has its port to itself.
std::optional<uid_t> DatagramSenderUser(const sockaddr_in& sender, const sockaddr_in& receiver);

}  // namespace Platform
