#pragma once

#include <memory>

#include "trelvik/network/sockets/stream_socket.h"

// A stream over a connected socket whose waits any thread may cancel. They have no time limit of
// their own.
//
// A cancel fails one wait in each direction and stays pending until then; calls that need not wait
// pass it by. A cancelled Receive returns 0, whatever had arrived.
//
// The process does not exit while such a stream is alive. Throws Network::kCannotCreatePipe.
std::unique_ptr<Network::StreamSocket> CreateInterruptibleSocket(
    Network::SocketDescriptor descriptor);
