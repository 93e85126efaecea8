#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace Common {

// What a failed assertion does: a sum of the bits below.
using AssertionMode = uint64_t;

inline constexpr AssertionMode kAssertBreak = 0x01;       // stop in an attached debugger
inline constexpr AssertionMode kAssertDebug = 0x02;       // no effect on this host
inline constexpr AssertionMode kAssertLog = 0x04;         // write to the log target
inline constexpr AssertionMode kAssertEvent = 0x08;       // send an event
inline constexpr AssertionMode kAssertMessageBox = 0x10;  // break, if there is an expression
inline constexpr AssertionMode kAssertAbort = 0x20;       // end the process afterwards
inline constexpr AssertionMode kAssertStack = 0x40;       // add the stack to log and event

inline constexpr AssertionMode kDefaultAssertionMode =
    kAssertDebug | kAssertLog | kAssertEvent | kAssertStack;

// Reads a value of TARVION_SAFE_ASSERT that is not empty. None switches assertions off.
std::optional<AssertionMode> ParseAssertionMode(const std::string& value);

}  // namespace Common
