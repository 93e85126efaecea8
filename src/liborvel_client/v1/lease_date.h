#pragma once

#include <chrono>

struct msr_settings;

// The time at which the gateway was asked for a lock, from which on the lock may lapse.
//
// Every clock misses some pause: the loop's stands still while the machine sleeps, that of the host
// also while a virtual machine is paused, and the wall clock is set by others. So a lock counts as
// held only while two of them agree. When they do not, the gateway has to be asked.
struct v1_lease_date {
  static v1_lease_date now(const msr_settings& settings);

  // Whether a lock that was granted then must still be there.
  bool is_recent(const msr_settings& settings) const;

  std::chrono::milliseconds sleepless{};
  std::chrono::milliseconds wall{};
};
