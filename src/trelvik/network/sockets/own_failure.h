#pragma once

#include <sys/socket.h>

// What keeps this machine itself from sending anything, such as a lack of descriptors or of a
// route. That tells nothing about the way to a server, or about the server.
namespace Network {

// Whether a connection has ended with this errno for such a reason.
bool IsOwnFailure(int error);
// Whether that reason is a lack of descriptors or memory, and no matter of the network.
bool IsOutOfResources(int error);

// A router on the way may answer with what would otherwise be this machine's own failures, and a
// route that leads nowhere with those of the way. So the errno of a connection passes through the
// first of these if the call has failed at once, and else through the second.
int AsOwnFailure(int error);
int AsFailureOnTheWay(int error);

// With which errno this machine would refuse to connect to that address; 0 if it would try. Nothing
// is sent.
int FindOwnFailure(const sockaddr* address, socklen_t length);

// The same for looking names up, which fails without telling why.
int FindOwnFailureToResolve();

}  // namespace Network
