// Broken preconditions and invariants. Each report goes to the log and straight to standard error,
// and then aborts the program.
#pragma once

#include "platform/export.h"

[[noreturn]] TRELVIK_EXPORT void kiv_bug_at(const char* file, int line,
                                            const char* condition = nullptr);
[[noreturn, gnu::format(printf, 1, 2)]] TRELVIK_EXPORT void kiv_fatal(const char* format, ...);

// Reports that this line should never have been reached.
#define kiv_bug() kiv_bug_at(__FILE__, __LINE__)

// Reports this line unless `condition` holds. Evaluated in every kind of build.
#define KIV_ASSERT(condition)                                 \
  (__builtin_expect(static_cast<bool>(condition), 1) ? void() \
                                                     : kiv_bug_at(__FILE__, __LINE__, #condition))
