#pragma once

#include <cstdint>

#include "trelvik/core/debug/event_level.h"

// A failed assertion does not stop the program: by default it is written to standard error and sent
// as a critical event, both with the stack, and the caller goes on. So write the code behind an
// assertion to survive its failure.
//
// TARVION_SAFE_ASSERT, read at the first failure, chooses otherwise: the words break, debug, log,
// event, msgbox, abort and stack, separated by blanks, or the hexadecimal sum of their bits (0x1 to
// 0x40 in that order). Anything else switches assertions off. TARVION_SAFE_ASSERT_LOGFILE then says
// where `log` writes: stdout, stderr or a file to append to.

// Reports `condition` when it is false. It is evaluated in every build.
#define SAFE_ASSERT(condition) \
  ((condition) ? static_cast<void>(0) : ::AssertionFailed(#condition, __FILE__, __LINE__))

// Reports a failure that the caller has found out by itself, under the given text.
#define SAFE_ASSERT_FAILED(text) ::AssertionFailed(text, __FILE__, __LINE__)

// Handles "Assertion failed: <expression>, file <file>, line <line>". Any thread may call it, and
// errno stays as it was. One that fails while another is being handled on the same thread is only
// written to standard error.
void AssertionFailed(const char* expression, const char* file, int line) noexcept;

// Handles an assertion with a ready message; either argument may be null. False when assertions
// are switched off.
bool ProcessAssert(const char* expression, const char* message) noexcept;

// Where the events of assertions go. The trace hub enters itself here before `main`.
using AssertionLogger = void (*)(Common::EventLevel level, uint32_t module, uint32_t code,
                                 const char* text);
void AssertionSetLogger(AssertionLogger logger) noexcept;
