// How logging speaks of itself. All of it is silent once logging is shutting down, never throws
// and leaves errno alone. Every folder calls it, so it is declared here; the manager defines it.
#pragma once

namespace Logging {

inline constexpr char kTraceChannel[] = "logging-trace";
inline constexpr char kPanicChannel[] = "panic";

// Whether this thread is delivering or writing events of "logging-trace". A panic message then
// sends no copy there: it would meet the same failure, and go round for ever.
inline thread_local bool writing_self_trace = false;

// Reports that a log could not be written. The message goes straight to the back end of the channel
// "panic", or to the panic tracer of Logging_InitializeEx, and a critical copy as by LogTraceAsync.
// It needs no lock on the channel map, so any thread may call it anywhere.
[[gnu::format(printf, 1, 2)]] void PanicMessage(const char* format, ...);

// Logs on the channel "logging-trace", as information unless a level is given.
[[gnu::format(printf, 1, 2)]] void LogTrace(const char* format, ...);
[[gnu::format(printf, 2, 3)]] void LogTrace(int level, const char* format, ...);

// The same by way of the UDP receiver, whose thread delivers it later. Without a receiver it is
// dropped.
[[gnu::format(printf, 1, 2)]] void LogTraceAsync(const char* format, ...);

}  // namespace Logging
