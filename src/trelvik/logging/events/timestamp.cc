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

std::string_view GetTimeZoneDesignator() {
  static const auto designator = [] {
    const long east = ToLocalTime(std::time(nullptr)).tm_gmtoff;
    const long minutes = std::labs(east) / 60;
    std::array<char, 32> text{};
    std::snprintf(text.data(), text.size(), "%c%02li:%02li ", east < 0 ? '-' : '+', minutes / 60,
                  minutes % 60);
    return text;
  }();
  return designator.data();
}

Timestamp::Timestamp(EventTime time) {
  // The calendar is the dearest part of a line, and the same for a whole second.
  thread_local std::optional<std::time_t> cached_second;
  thread_local Timestamp cached;

  const auto second = std::chrono::floor<std::chrono::seconds>(time);
  if (cached_second != second.time_since_epoch().count()) {
    FormatLocalTime("%Y-%m-%d %H:%M:%S:000 ", second.time_since_epoch().count())
        .copy(cached.plain_.data(), cached.plain_.size());
    cached.AddZone();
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
  stamp.AddZone();
  return stamp;
}

void Timestamp::AddZone() {
  const size_t zone_at = plain_.size() - 1;
  std::ranges::copy(plain_, with_zone_.begin());
  with_zone_[kDateLength] = 'T';
  GetTimeZoneDesignator().copy(&with_zone_[zone_at], with_zone_.size() - zone_at);
}

}  // namespace Logging
