// The allocator's cache of reusable runs of pages. Only a hint: the unused-space map is the truth.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>

// Pages from `start` up to, but without, `end`.
struct ar_page_range {
  uint64_t start = 0;
  uint64_t end = 0;

  uint64_t pages() const { return end - start; }
  bool operator==(const ar_page_range&) const = default;
};

// Unused pages of one kind.
struct ar_run : ar_page_range {
  bool deallocated = false;
};

// Allocations are cut one behind the other from the *current* run, so that writes stay sequential.
class ar_run_cache {
 public:
  // Shorter runs are not worth a seek.
  static constexpr uint32_t kMinPages = 256;
  static constexpr std::size_t kMaxRuns = 2133;

  std::size_t size() const { return runs_.size(); }
  bool full() const { return size() >= kMaxRuns; }
  uint64_t pages() const { return pages_; }

  // Replaces whatever overlaps it. A run below the minimum is ignored.
  void insert(const ar_run& run);
  // What remains of a run on either side stays if it reaches the minimum.
  void drop(ar_page_range range);
  void clear();

  // The first `pages` of the current run, if it has that many.
  std::optional<ar_run> cut(uint32_t pages);

  // Makes the lowest run of at least `pages` the current one; false if there is none. If the
  // current run so far is too short for a whole segment, it leaves the cache and goes to `left`.
  bool choose(uint32_t pages, std::optional<ar_page_range>& left);

 private:
  using runs = std::map<uint64_t, ar_run>;

  runs::iterator erase(runs::iterator run);

  runs runs_;  // By their end, which cutting leaves alone.
  std::optional<runs::iterator> current_;
  uint64_t pages_ = 0;
};
