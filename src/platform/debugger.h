#pragma once

namespace Platform {

// Stops the process in the debugger that is attached to it; does nothing without one.
void BreakIntoDebugger();

}  // namespace Platform
