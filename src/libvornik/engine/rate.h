// The pace of requests: so many bytes a second or, for writes, a share of the time.
#pragma once

#include <array>
#include <cstdint>

#include "libkiv_io/waits.h"

inline constexpr uint32_t AR_IO_MAX_REQUEST = 4 << 20;

// It has a rate, a share or neither. Times are milliseconds of the monotonic clock.
class ar_rate_shaper {
 public:
  // Each takes the other limit away; 0 is no limit.
  void set_rate(uint32_t bytes_per_second);
  void set_percent(uint32_t percent);
  uint32_t rate() const { return rate_; }
  uint32_t percent() const { return percent_; }

  // What takes about a quarter of a second.
  uint32_t max_request() const { return max_request_; }

  // Waits until a request of `bytes` is due, the limit changes or the context is cancelled.
  void wait(uint32_t bytes);
  // Counts a request against the rate, and gives how long it has to wait.
  uint64_t charge(uint32_t bytes, uint64_t now);

  // Around each transfer, for the share. The second gives the pause that has to follow.
  void started(uint64_t now);
  uint64_t finished(uint32_t bytes, uint64_t now);

 private:
  struct sample {
    uint64_t ms = 0;
    uint64_t bytes = 0;
  };

  void reset();
  void wait_for_share();

  uint32_t rate_ = 0;
  uint32_t percent_ = 0;
  uint32_t max_request_ = AR_IO_MAX_REQUEST;
  kiv_co_waitqueue waiters_;

  uint64_t window_start_ = 0;  // 0 without a window.
  uint64_t window_bytes_ = 0;

  uint64_t transfer_start_ = 0;  // 0 while none is under way.
  uint64_t next_start_ = 0;
  std::array<sample, 8> samples_;
  size_t next_sample_ = 0;
};
