#include "libvornik/archive/space/run_cache.h"

#include <algorithm>

namespace {

// The pages of a segment of 512 KiB that did not shrink.
constexpr uint64_t kUsefulRest = 129;

}  // namespace

ar_run_cache::runs::iterator ar_run_cache::erase(runs::iterator run) {
  if (current_ == run) current_.reset();
  pages_ -= run->second.pages();
  return runs_.erase(run);
}

void ar_run_cache::insert(const ar_run& run) {
  if (run.pages() < kMinPages) return;
  drop(run);
  runs_.emplace(run.end, run);
  pages_ += run.pages();
}

void ar_run_cache::drop(ar_page_range range) {
  auto next = runs_.upper_bound(range.start);
  while (next != runs_.end() && next->second.start < range.end) {
    const ar_run run = next->second;
    next = erase(next);
    if (run.start < range.start) insert({{run.start, range.start}, run.deallocated});
    if (run.end > range.end) insert({{range.end, run.end}, run.deallocated});
  }
}

void ar_run_cache::clear() {
  runs_.clear();
  current_.reset();
  pages_ = 0;
}

std::optional<ar_run> ar_run_cache::cut(uint32_t pages) {
  if (!current_ || (*current_)->second.pages() < pages) return std::nullopt;
  ar_run& run = (*current_)->second;
  const ar_run piece{{run.start, run.start + pages}, run.deallocated};
  run.start += pages;
  pages_ -= pages;
  if (run.pages() == 0) erase(*current_);
  return piece;
}

bool ar_run_cache::choose(uint32_t pages, std::optional<ar_page_range>& left) {
  const auto found = std::find_if(runs_.begin(), runs_.end(),
                                  [&](const auto& run) { return run.second.pages() >= pages; });
  if (found == runs_.end()) return false;
  if (current_ && *current_ != found && (*current_)->second.pages() < kUsefulRest) {
    left = (*current_)->second;
    erase(*current_);
  }
  current_ = found;
  return true;
}
