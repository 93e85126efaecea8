#pragma once

#include <functional>
#include <thread>

namespace Logging {

// Starts a thread. When the host has none to give, the result is not joinable.
std::thread CreateThread(std::function<void()> body);

// The same for a thread that works for a channel. A channel may wait for such a thread while the
// channel map is locked, so the thread must never need that lock: the events it logs, LogTrace
// included, are dropped. PanicMessage and LogTraceAsync work.
std::thread CreateChannelThread(std::function<void()> body);

bool OnChannelThread();

}  // namespace Logging
