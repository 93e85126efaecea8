#include "trelvik/logging/backends/log_day.h"

#include "trelvik/logging/host/local_time.h"

namespace Logging {
namespace {

constexpr std::time_t kClocksAreSet = 946'684'800;  // The year 2000.

}  // namespace

void LogDay::Begin(std::time_t date) {
  date_ = date;
  last_look_ = 0;
}

bool LogDay::MayBeOver() const { return CompareDays(CurrentTime(), last_look_) != 0; }

bool LogDay::IsOver(std::time_t now) {
  const std::time_t own_now = CurrentTime();
  const bool passed_midnight = last_look_ != 0 && CompareDays(own_now, last_look_) > 0;
  if (CompareDays(own_now, now) == 0) last_look_ = own_now;
  if (date_ < kClocksAreSet) date_ = now;
  const int days = CompareDays(now, date_);
  return days > 0 || (days < 0 && passed_midnight);
}

}  // namespace Logging
