// A limit on the bytes that a group of users hold together. From half the limit on, users are asked
// to reclaim their memory; from three quarters on, they are slowed to the pace at which memory
// comes free; at the limit they wait. Event loop only.
#pragma once

#include <cstdint>
#include <functional>

#include "libkiv_io/locks.h"
#include "libkiv_io/min_heap.h"
#include "libkiv_io/waits.h"

class kiv_rlimit_user;

class kiv_rlimit_group {
 public:
  explicit kiv_rlimit_group(uint64_t limit);

  void set_limit(uint64_t limit);
  uint64_t limit() const { return limit_; }
  uint64_t usage() const { return usage_; }

  // How long a user that wants `bytes` more is held back now: at most 10 seconds.
  uint32_t throttle_pause_ms(uint64_t bytes);

 private:
  friend class kiv_rlimit_user;

  uint64_t throttle_level() const { return limit_ / 2 + limit_ / 4; }
  uint64_t reclaim_level() const { return limit_ / 2; }
  bool is_throttling() const;
  void update_rates();
  // Asks the largest user to reclaim, if the others fill memory faster than reclaims free it.
  // `is_stuck`: somebody cannot go on before memory comes free.
  void try_to_reclaim(bool is_stuck);
  kiv_sys_result wait_for_room(uint64_t bytes);

  uint64_t limit_;
  uint64_t usage_ = 0;
  min_heap users_;     // Those that do not reclaim at present, the largest on top.
  kiv_co_mutex turn_;  // Held by the first of the waiting users.
  kiv_co_waitqueue space_;

  // Sums of bytes that lose 1/256 every 50 ms.
  uint64_t accounted_rate_ = 0;
  uint64_t reclaim_rate_ = 0;
  uint64_t released_rate_ = 0;
  uint64_t last_tick_ms_;
};

class kiv_rlimit_user {
 public:
  // `start_reclaim` starts a coroutine that frees the user's memory and then calls `reclaim_done`.
  kiv_rlimit_user(kiv_rlimit_group& group, std::function<kiv_co_ref()> start_reclaim);
  kiv_rlimit_user(const kiv_rlimit_user&) = delete;
  kiv_rlimit_user& operator=(const kiv_rlimit_user&) = delete;
  // The user must have been killed, and hold nothing.
  ~kiv_rlimit_user();

  // Waits, cancellably and in the order of arrival, until `bytes` (no more than the limit) fit.
  // Does not account them.
  int wait_account(uint64_t bytes);
  void account(uint64_t bytes);
  void deaccount(uint64_t bytes);

  // Starts a reclaim unless one runs.
  void suggest_reclaim();
  void reclaim_done();

  // Ends accounting and reclaiming, and waits for a reclaim that runs.
  void kill();

 private:
  friend class kiv_rlimit_group;

  static kiv_rlimit_user& of(mh_node* node);
  bool is_reclaiming() const { return !mh_is_linked(node_); }

  mh_node node_;
  kiv_rlimit_group& group_;
  const std::function<kiv_co_ref()> start_reclaim_;
  uint64_t bytes_ = 0;
  bool killed_ = false;
  kiv_co_ref reclaim_;
};
