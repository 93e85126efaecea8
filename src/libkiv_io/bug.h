// Broken preconditions and invariants. Each report goes to the log and straight to standard error,
// and then aborts the program.
#pragma once

#include <functional>

#include "platform/export.h"

[[noreturn]] TRELVIK_EXPORT void kiv_bug_at(const char* file, int line,
                                            const char* condition = nullptr);
[[noreturn, gnu::format(printf, 1, 2)]] TRELVIK_EXPORT void kiv_fatal(const char* format, ...);

// Has `handler` called at the start of the first report, on the thread that makes it: the last
// chance to write out log lines that are still queued. Null removes it.
TRELVIK_EXPORT void kiv_set_fatal_handler(std::function<void()> handler);

// Reports that this line should never have been reached.
#define kiv_bug() kiv_bug_at(__FILE__, __LINE__)

// Reports this line unless `condition` holds. Evaluated in every kind of build.
#define KIV_ASSERT(condition)                                 \
  (__builtin_expect(static_cast<bool>(condition), 1) ? void() \
                                                     : kiv_bug_at(__FILE__, __LINE__, #condition))
