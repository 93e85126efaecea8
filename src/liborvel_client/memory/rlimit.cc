#include "liborvel_client/memory/rlimit.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"

namespace {

constexpr uint64_t kTickMs = 50;
constexpr uint64_t kDecay = 256;
constexpr uint64_t kSilenceMs = 1024 * kTickMs;  // After this, nothing is left of a rate.
constexpr double kThrottleFactor = 1.2;
constexpr double kMaxPauseMs = 10000;

}  // namespace

kiv_rlimit_group::kiv_rlimit_group(uint64_t limit)
    : limit_(limit), last_tick_ms_(get_abs_time_fast_ms()) {
  mh_init(users_, [](mh_node* a, mh_node* b) {
    return kiv_rlimit_user::of(a).bytes_ > kiv_rlimit_user::of(b).bytes_;
  });
}

void kiv_rlimit_group::set_limit(uint64_t limit) {
  limit_ = limit;
  kiv_co_waitqueue_wakeup_all(space_);
}

uint32_t kiv_rlimit_group::throttle_pause_ms(uint64_t bytes) {
  update_rates();
  if (!is_throttling() || limit_ == 0) return 0;
  // A rate that has decayed to less than a byte a tick tells as little as one that is zero.
  const uint64_t rate = released_rate_ >= kDecay ? released_rate_ : accounted_rate_ + 1;
  const uint64_t bytes_per_second = std::max<uint64_t>(rate / kDecay * (1000 / kTickMs), 1);
  const double pressure =
      static_cast<double>(usage_ - throttle_level()) / (limit_ - throttle_level());
  const double pause_ms = 1000 * kThrottleFactor * pressure * bytes / bytes_per_second;
  return static_cast<uint32_t>(std::min(pause_ms + 0.5, kMaxPauseMs));
}

bool kiv_rlimit_group::is_throttling() const {
  return usage_ >= throttle_level() && accounted_rate_ > released_rate_;
}

void kiv_rlimit_group::update_rates() {
  const uint64_t now = get_abs_time_fast_ms();
  if (get_elapsed_time(now, last_tick_ms_) > kSilenceMs) {
    accounted_rate_ = reclaim_rate_ = released_rate_ = 0;
    last_tick_ms_ = now;
  }
  for (; last_tick_ms_ + kTickMs < now; last_tick_ms_ += kTickMs) {
    for (uint64_t* rate : {&accounted_rate_, &reclaim_rate_, &released_rate_})
      *rate -= *rate / kDecay;
  }
}

void kiv_rlimit_group::try_to_reclaim(bool is_stuck) {
  if (mh_empty(users_)) return;
  kiv_rlimit_user& largest = kiv_rlimit_user::of(mh_top(users_));
  if (largest.bytes_ == 0 || largest.killed_) return;
  update_rates();
  const bool filling_faster = usage_ >= reclaim_level() && accounted_rate_ > reclaim_rate_;
  if (filling_faster || is_stuck) largest.suggest_reclaim();
}

kiv_sys_result kiv_rlimit_group::wait_for_room(uint64_t bytes) {
  if (const kiv_sys_result result = kiv_co_mutex_lock_cancelable(turn_); result.failed())
    return result;
  const std::lock_guard turn(turn_, std::adopt_lock);
  while (usage_ + bytes > limit_) {
    try_to_reclaim(/*is_stuck=*/true);
    if (const kiv_sys_result result = kiv_co_io_wait_cancelable_wq(space_); result.failed())
      return result;
  }
  const uint32_t pause_ms = throttle_pause_ms(bytes);
  if (!is_throttling()) return KIV_OK;
  try_to_reclaim(/*is_stuck=*/false);
  (void)kiv_co_io_wait_cancelable(pause_ms);
  return kiv_co_ctx_state();
}

kiv_rlimit_user::kiv_rlimit_user(kiv_rlimit_group& group, std::function<kiv_co_ref()> start_reclaim)
    : group_(group), start_reclaim_(std::move(start_reclaim)) {
  mh_insert(group_.users_, node_);
}

kiv_rlimit_user::~kiv_rlimit_user() {
  KIV_ASSERT(killed_ && bytes_ == 0 && !is_reclaiming());
  mh_remove(group_.users_, node_);
}

int kiv_rlimit_user::wait_account(uint64_t bytes) {
  KIV_ASSERT(bytes <= group_.limit_);
  return group_.wait_for_room(bytes).to_err();
}

void kiv_rlimit_user::account(uint64_t bytes) {
  KIV_ASSERT(!killed_);
  bytes_ += bytes;
  group_.usage_ += bytes;
  group_.update_rates();
  group_.accounted_rate_ += bytes;
  if (is_reclaiming()) return;
  mh_update(group_.users_, node_);
  if (group_.usage_ >= group_.reclaim_level()) suggest_reclaim();
}

void kiv_rlimit_user::deaccount(uint64_t bytes) {
  KIV_ASSERT(bytes_ >= bytes);
  bytes_ -= bytes;
  group_.usage_ -= bytes;
  group_.update_rates();
  group_.released_rate_ += bytes;
  if (!is_reclaiming()) mh_update(group_.users_, node_);
  kiv_co_waitqueue_wakeup_all(group_.space_);
}

void kiv_rlimit_user::suggest_reclaim() {
  KIV_ASSERT(!killed_);
  if (is_reclaiming()) return;
  mh_remove(group_.users_, node_);
  group_.update_rates();
  group_.reclaim_rate_ += bytes_;
  reclaim_ = start_reclaim_();
}

void kiv_rlimit_user::reclaim_done() {
  KIV_ASSERT(is_reclaiming());
  mh_insert(group_.users_, node_);
  reclaim_.reset();
  // What the user has taken meanwhile may have to be asked for too.
  kiv_co_waitqueue_wakeup_all(group_.space_);
}

void kiv_rlimit_user::kill() {
  KIV_ASSERT(!killed_);
  killed_ = true;
  kiv_co_join(reclaim_);
}

kiv_rlimit_user& kiv_rlimit_user::of(mh_node* node) {
  return *kiv_container_of(node, &kiv_rlimit_user::node_);
}
