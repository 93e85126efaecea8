// How far a long operation has come. The caller owns the record and may pass null instead.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/export.h"

struct ar_progress {
  // Runs in the operation's coroutine when `permille` has grown: at most once a second, and at
  // 1000. May be empty.
  std::function<void(const ar_progress&)> callback;

  uint64_t bytes_read = 0;
  uint64_t processed = 0;  // Of `total`.
  uint64_t total = 0;
  uint32_t permille = 0;      // As last told to the callback,
  uint64_t last_call_ms = 0;  // and when, on the monotonic clock.
};

// For the operations. Each does nothing for null.

// Starts again, with this much to do.
TRELVIK_EXPORT void ar_progress_reset(ar_progress* progress, uint64_t total);
TRELVIK_EXPORT void ar_progress_add_read(ar_progress* progress, uint64_t bytes);
// Ignores a count that is not above the last one.
TRELVIK_EXPORT void ar_progress_report(ar_progress* progress, uint64_t processed);
TRELVIK_EXPORT void ar_progress_advance(ar_progress* progress, uint64_t more);
// Reaches 1000 also if there was nothing to do.
TRELVIK_EXPORT void ar_progress_complete(ar_progress* progress);
