#include "libkiv_io/internal/spinner.h"

#include <algorithm>
#include <thread>

#include "libkiv_io/clock.h"
#include "platform/spin_pause.h"

namespace kiv {
namespace {

// Longer than it takes to wake the other side, or two sleepers would never find each other awake.
constexpr std::uint64_t kSpinUs = 30;
constexpr unsigned kMaxPenalty = 63;

std::atomic<unsigned> cores_in_use = 0;

bool two_cores_are_free() {
  static const unsigned cores = std::thread::hardware_concurrency();
  return cores_in_use.load(std::memory_order_relaxed) + 2 <= cores;
}

}  // namespace

bool Spinner::await(const std::atomic<bool>& flag) {
  if (to_pass_up_ > 0) {
    --to_pass_up_;
    return false;
  }
  if (!two_cores_are_free()) return false;
  const std::uint64_t end_us = get_abs_time_us() + kSpinUs;
  while (!flag.load(std::memory_order_acquire)) {
    if (get_abs_time_us() > end_us) {
      to_pass_up_ = penalty_;
      penalty_ = std::min(2 * penalty_ + 1, kMaxPenalty);
      return false;
    }
    Platform::SpinPause();
  }
  penalty_ = 0;
  return true;
}

Spinner::CoreInUse::CoreInUse() { cores_in_use.fetch_add(1, std::memory_order_relaxed); }

Spinner::CoreInUse::~CoreInUse() { cores_in_use.fetch_sub(1, std::memory_order_relaxed); }

}  // namespace kiv
