#include "trelvik/logging/events/timestamp.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "trelvik/core/text/ascii.h"
#include "trelvik/logging/host/local_time.h"

namespace Logging {
namespace {

constexpr std::string_view kPlainForm = "0000-00-00 00:00:00:000 ";
constexpr size_t kDateLength = kPlainForm.find(' ');
constexpr size_t kMillisecondsAt = kPlainForm.rfind(':') + 1;

bool FitsForm(char character, char form) {
  return form == '0' ? Common::IsAsciiDigit(character) : character == form;
}

}  // namespace

EventTime EventTimeNow() {
  return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now());
}

Timestamp::Timestamp(EventTime time) {
  // The calendar is the dearest part of a line, and the same for a whole second.
  thread_local std::optional<std::time_t> cached_second;
  thread_local Timestamp cached;

  const auto second = std::chrono::floor<std::chrono::seconds>(time);
  if (cached_second != second.time_since_epoch().count()) {
    const std::tm local = ToLocalTime(second.time_since_epoch().count());
    FormatTime("%Y-%m-%d %H:%M:%S:000 ", local).copy(cached.plain_.data(), cached.plain_.size());
    cached.AddZone(local.tm_gmtoff);
    cached_second = second.time_since_epoch().count();
  }
  *this = cached;
  const auto milliseconds = static_cast<int>((time - second).count());
  const char digits[] = {static_cast<char>('0' + milliseconds / 100),
                         static_cast<char>('0' + milliseconds / 10 % 10),
                         static_cast<char>('0' + milliseconds % 10)};
  std::ranges::copy(digits, &plain_[kMillisecondsAt]);
  std::ranges::copy(digits, &with_zone_[kMillisecondsAt]);
}

std::optional<Timestamp> Timestamp::Parse(std::string_view text) {
  if (!std::ranges::equal(text, kPlainForm, FitsForm)) return std::nullopt;
  Timestamp stamp;
  std::ranges::copy(text, stamp.plain_.begin());
  stamp.AddZone(ToLocalTime(std::time(nullptr)).tm_gmtoff);
  return stamp;
}

void Timestamp::AddZone(long seconds_east) {
  const size_t zone_at = plain_.size() - 1;
  std::ranges::copy(plain_, with_zone_.begin());
  with_zone_[kDateLength] = 'T';
  const long minutes = std::labs(seconds_east) / 60;
  char zone[32];
  const int length = std::snprintf(zone, sizeof zone, "%c%02li:%02li ",
                                   seconds_east < 0 ? '-' : '+', minutes / 60, minutes % 60);
  std::string_view(zone, length).copy(&with_zone_[zone_at], with_zone_.size() - zone_at);
}

}  // namespace Logging
