// How an archive's storage is opened, and what was asked of it since.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/export.h"

inline constexpr uint64_t AR_NO_OFFSET = UINT64_MAX;

enum ar_mode : int32_t {
  AR_MODE_INVALID = -1,
  AR_MODE_APPEND = 0,   // Writes only behind all that is there, one request at a time.
  AR_MODE_REWRITE = 1,  // Also uses space again that was given up.
  AR_MODE_READONLY = 2,
};

// "append", "rewrite" or "readonly"; any other mode is a fatal report.
TRELVIK_EXPORT const char* ar_mode_to_string(ar_mode mode);
// AR_MODE_INVALID for any other text.
TRELVIK_EXPORT ar_mode ar_mode_from_string(std::string_view text);

// Pages count when they are queued.
struct ar_io_stats {
  uint64_t sync_time_us = 0;
  uint64_t pages_read = 0;
  uint64_t pages_written = 0;
  uint64_t read_requests = 0;
  uint64_t write_requests = 0;
  uint64_t syncs = 0;
  uint64_t cache_hits = 0;
  uint64_t read_ahead_hits = 0;
  uint64_t read_ahead_pages = 0;
};
