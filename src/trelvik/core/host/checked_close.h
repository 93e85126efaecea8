#pragma once

// This unit gives the program its own `close` and `fclose`. Closing a descriptor that is not open
// means that somebody else's may be hit next time, so by default it ends the program with `abort`.
// TARVION_SAFE_CLOSE chooses: a value with "break" in it traps into the debugger, one with "abort"
// aborts, any other lets the call fail as the system's would. Shared libraries are not affected.

namespace LinuxEx {

// No failed close has any effect beyond its result for the rest of the process.
void DisableErrorsOnCloseCheck();

// Looks the system's functions up now, which a forked child must not do.
void ForceResolveStdFunctions();

}  // namespace LinuxEx
