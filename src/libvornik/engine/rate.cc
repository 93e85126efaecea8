#include "libvornik/engine/rate.h"

#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/clock.h"
#include "libvornik/pages/format.h"

namespace {

constexpr uint64_t kWindowMs = 30'000;
constexpr uint64_t kLongestSampleMs = 3'600'000;
constexpr uint64_t kLongestPauseMs = 10'000;

uint32_t request_size_for(uint64_t bytes, uint64_t ms) {
  if (ms == 0) return AR_IO_MAX_REQUEST;
  return static_cast<uint32_t>(
      std::clamp<uint64_t>(bytes * 250 / ms, AR_PAGE_SIZE, AR_IO_MAX_REQUEST));
}

}  // namespace

void ar_rate_shaper::reset() {
  rate_ = percent_ = 0;
  max_request_ = AR_IO_MAX_REQUEST;
  window_start_ = transfer_start_ = next_start_ = 0;
  samples_ = {};
  kiv_co_waitqueue_wakeup_all(waiters_);
}

void ar_rate_shaper::set_rate(uint32_t bytes_per_second) {
  if (bytes_per_second == rate_ && percent_ == 0) return;
  reset();
  rate_ = bytes_per_second;
  if (rate_ != 0) max_request_ = request_size_for(rate_, 1000);
}

void ar_rate_shaper::set_percent(uint32_t percent) {
  KIV_ASSERT(percent < 100);
  if (percent == percent_ && rate_ == 0) return;
  reset();
  percent_ = percent;
}

uint64_t ar_rate_shaper::charge(uint32_t bytes, uint64_t now) {
  if (rate_ == 0) return 0;
  const uint64_t due = window_start_ + window_bytes_ * 1000 / rate_;
  if (window_start_ == 0 || get_elapsed_time(now, window_start_) > kWindowMs) {
    window_start_ = now;
    window_bytes_ = bytes;
    return 0;
  }
  window_bytes_ += bytes;
  return get_elapsed_time(due, now);
}

void ar_rate_shaper::wait(uint32_t bytes) {
  if (rate_ == 0) return wait_for_share();
  if (const uint64_t ms = charge(bytes, get_abs_time_ms())) {
    const auto limit = static_cast<uint32_t>(std::min<uint64_t>(ms, INT32_MAX));
    static_cast<void>(kiv_co_io_wait_cancelable_wq(waiters_, limit));
  }
}

void ar_rate_shaper::wait_for_share() {
  while (percent_ != 0 && !kiv_co_ctx_is_canceled()) {
    const auto ms = transfer_start_ != 0
                        ? KIV_NO_TIMEOUT
                        : static_cast<uint32_t>(get_elapsed_time(next_start_, get_abs_time_ms()));
    if (ms == 0) return;
    static_cast<void>(kiv_co_io_wait_cancelable_wq(waiters_, ms));
  }
}

void ar_rate_shaper::started(uint64_t now) {
  if (percent_ != 0) transfer_start_ = now;
}

uint64_t ar_rate_shaper::finished(uint32_t bytes, uint64_t now) {
  if (transfer_start_ == 0) return 0;
  const uint64_t elapsed = get_elapsed_time(now, std::exchange(transfer_start_, 0));
  if (elapsed < kLongestSampleMs) {
    samples_[next_sample_++ % samples_.size()] = {elapsed, bytes};
    sample sum;
    for (const sample& each : samples_) sum = {sum.ms + each.ms, sum.bytes + each.bytes};
    max_request_ = request_size_for(sum.bytes, sum.ms);
  }
  const uint64_t pause = std::min(elapsed * (100 - percent_) / percent_, kLongestPauseMs);
  next_start_ = now + pause;
  kiv_co_waitqueue_wakeup_all(waiters_);
  return pause;
}
