// The allocator's cache of reusable runs of pages. Only a hint: the unused-space map is the truth.
#pragma once

#include <cstdint>

// Pages from `start` up to, but without, `end`.
struct ar_page_range {
  uint64_t start = 0;
  uint64_t end = 0;

  uint64_t pages() const { return end - start; }
  bool operator==(const ar_page_range&) const = default;
};
