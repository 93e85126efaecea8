#include "liborvel_client/v1/lease_date.h"

#include "libkiv_io/clock.h"
#include "liborvel_client/session/session.h"
#include "platform/sleepless_clock.h"

namespace {

using std::chrono::milliseconds;

// More than a clock that is being corrected bit by bit gains or loses meanwhile.
constexpr milliseconds kAgreement{1000};

}  // namespace

v1_lease_date v1_lease_date::now(const msr_settings& settings) {
  return {.sleepless = Platform::SleeplessTime() + milliseconds(settings.slept_ms),
          .wall = milliseconds(get_real_time_ms() + settings.slept_ms + settings.paused_ms)};
}

bool v1_lease_date::is_recent(const msr_settings& settings) const {
  const v1_lease_date present = now(settings);
  const milliseconds age = present.sleepless - sleepless;
  return age < milliseconds(settings.lock_lease_ms) && abs(present.wall - wall - age) < kAgreement;
}
