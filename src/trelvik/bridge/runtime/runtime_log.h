#pragma once

// Carries the runtime's log into channel "kiv" through a queue and a thread of its own, so that a
// slow disk never holds the event loop up. Lines that wait in the queue when the runtime makes a
// fatal report go to standard error.

namespace Vornik {
inline constexpr char kRuntimeLogChannel[] = "kiv";
}  // namespace Vornik

// The channel's level decides how much the runtime says, unless TOLV_TRACE_LEVEL holds one of the
// runtime's own levels (0 errors, up to 8 traces). Throws Common::Error when it is running already.
void Vornik_InitializeKivLogging();

// Returns when every line so far is in the log.
void Vornik_DeinitializeKivLogging();
