#include "trelvik/core/time/date_time.h"

#include <chrono>
#include <optional>

#include "trelvik/core/debug/assertion.h"

namespace Common {
namespace {

constexpr int64_t kMinSeconds = -11'644'473'600;
constexpr int64_t kMaxSeconds = 922'337'189'107'199;
// The host's zone rules are trusted from this moment on, 1901-12-13T20:45:52Z.
constexpr int64_t kFirstZonedSecond = std::numeric_limits<int32_t>::min();
constexpr int kReferenceYear = 1902;
constexpr int kTmYearBase = 1900;

constexpr int64_t kMillisecondsPerSecond = 1'000;
constexpr int64_t kNanosecondsPerSecond = 1'000'000'000;

struct Carried {
  int64_t carry;
  int32_t rest;  // never negative
};

Carried FloorDivide(int64_t value, int64_t unit) {
  const int64_t rest = (value % unit + unit) % unit;
  return {value / unit - (value % unit < 0 ? 1 : 0), static_cast<int32_t>(rest)};
}

std::optional<std::tm> UtcFields(std::time_t seconds) {
  std::tm fields{};
  return gmtime_r(&seconds, &fields) != nullptr ? std::optional(fields) : std::nullopt;
}

// `convert` is mktime or timegm, whose -1 is also a valid result; only success sets the weekday.
std::optional<int64_t> Linearise(std::tm fields, std::time_t (*convert)(std::tm*)) {
  fields.tm_wday = -1;
  const std::time_t seconds = convert(&fields);
  return fields.tm_wday != -1 ? std::optional<int64_t>(seconds) : std::nullopt;
}

// The same day and time of day in the reference year, which has no 29 February.
std::tm InReferenceYear(std::tm fields) {
  fields.tm_year = kReferenceYear - kTmYearBase;
  if (fields.tm_mon == 1 && fields.tm_mday == 29) fields.tm_mday = 28;
  return fields;
}

std::optional<std::tm> ZonedFields(std::time_t seconds) {
  std::tm fields{};
  return localtime_r(&seconds, &fields) != nullptr ? std::optional(fields) : std::nullopt;
}

std::optional<std::tm> LocalFields(int64_t seconds) {
  if (seconds >= kFirstZonedSecond) return ZonedFields(seconds);
  std::tm reference_utc = InReferenceYear(*UtcFields(seconds));
  const std::optional<std::tm> reference = ZonedFields(timegm(&reference_utc));
  if (!reference) return std::nullopt;
  std::tm fields = *UtcFields(seconds + reference->tm_gmtoff);
  fields.tm_isdst = reference->tm_isdst;
  fields.tm_gmtoff = reference->tm_gmtoff;
  fields.tm_zone = reference->tm_zone;
  return fields;
}

std::optional<int64_t> LocalSeconds(int64_t wall_clock, int daylight_saving) {
  std::optional<std::tm> fields = UtcFields(wall_clock);
  if (!fields) return std::nullopt;
  fields->tm_isdst = daylight_saving;
  const std::optional<int64_t> seconds = Linearise(*fields, mktime);
  if (!seconds || *seconds >= kFirstZonedSecond) return seconds;

  std::tm reference = InReferenceYear(*fields);
  reference.tm_isdst = DateTime::kDaylightSavingUnknown;
  mktime(&reference);
  return wall_clock - reference.tm_gmtoff;
}

}  // namespace

DateTime::DateTime(DateTimeKind kind, int64_t seconds, int32_t nanoseconds) : kind_(kind) {
  const Carried fraction = FloorDivide(nanoseconds, kNanosecondsPerSecond);
  if (seconds < kMinSeconds - fraction.carry || seconds > kMaxSeconds - fraction.carry) return;
  seconds += fraction.carry;
  const auto fields = kind == DateTimeKind::Local ? LocalFields(seconds) : UtcFields(seconds);
  if (!fields) return;
  fields_ = *fields;
  seconds_ = seconds;
  nanoseconds_ = fraction.rest;
}

DateTime DateTime::Now() {
  const Carried now = FloorDivide(static_cast<int64_t>(CurrentTime()), kMillisecondsPerSecond);
  return DateTime(DateTimeKind::Local, now.carry,
                  static_cast<int32_t>(now.rest * kNanosecondsPerMillisecond));
}

DateTime DateTime::GetMaxSupportedDateTime() {
  return DateTime(DateTimeKind::Utc, kMaxSeconds, kNanosecondsPerSecond - 1);
}

const std::tm& DateTime::Fields() const {
  SAFE_ASSERT(IsValid());
  return fields_;
}

int DateTime::GetYear() const { return Fields().tm_year + kTmYearBase; }
int DateTime::GetMonth() const { return Fields().tm_mon + 1; }
int DateTime::GetDay() const { return Fields().tm_mday; }
int DateTime::GetHour() const { return Fields().tm_hour; }
int DateTime::GetMinute() const { return Fields().tm_min; }
int DateTime::GetSecond() const { return Fields().tm_sec; }
int DateTime::GetUtcOffset() const { return static_cast<int>(Fields().tm_gmtoff); }

int DateTime::GetMillisecond() const {
  SAFE_ASSERT(IsValid());
  return static_cast<int>(nanoseconds_ / kNanosecondsPerMillisecond);
}

int64_t DateTime::GetSecondsSinceEpoch() const {
  SAFE_ASSERT(IsValid());
  return seconds_;
}

void DateTime::FillDateTimes(int year, int month, int day, int hour, int minute, int second,
                             int64_t nanoseconds, int daylight_saving) {
  *this = DateTime(kind_);
  const Carried months = FloorDivide(int64_t{month} - 1, 12);
  std::tm fields{.tm_sec = second, .tm_min = minute, .tm_hour = hour, .tm_mday = day};
  fields.tm_mon = months.rest;
  if (__builtin_add_overflow(year, months.carry - kTmYearBase, &fields.tm_year)) return;
  const std::optional<int64_t> wall_clock = Linearise(fields, timegm);
  if (!wall_clock) return;
  const Carried fraction = FloorDivide(nanoseconds, kNanosecondsPerSecond);
  SetWallClock(*wall_clock + fraction.carry, fraction.rest, daylight_saving);
}

void DateTime::AddMilliseconds(int64_t milliseconds) {
  SAFE_ASSERT(IsValid());
  if (!IsValid() || milliseconds == 0) return;
  const Carried added = FloorDivide(milliseconds, kMillisecondsPerSecond);
  SetWallClock(seconds_ + fields_.tm_gmtoff + added.carry,
               static_cast<int32_t>(nanoseconds_ + added.rest * kNanosecondsPerMillisecond),
               fields_.tm_isdst);
}

void DateTime::SetWallClock(int64_t wall_clock, int32_t nanoseconds, int daylight_saving) {
  const std::optional<int64_t> seconds =
      kind_ == DateTimeKind::Local ? LocalSeconds(wall_clock, daylight_saving) : wall_clock;
  *this = DateTime(kind_, seconds.value_or(kInvalid), nanoseconds);
}

int64_t DateTime::operator-(const DateTime& rhs) const {
  SAFE_ASSERT(IsValid() && rhs.IsValid());
  if (!IsValid() || !rhs.IsValid()) return 0;
  return (seconds_ - rhs.seconds_) * kMillisecondsPerSecond +
         (nanoseconds_ - rhs.nanoseconds_) / kNanosecondsPerMillisecond;
}

}  // namespace Common

uint64_t CurrentTime() {
  const auto since_epoch = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::floor<std::chrono::milliseconds>(since_epoch).count();
}

int64_t TimeZoneBias() {
  return -Common::DateTime::Now().GetUtcOffset() * Common::kMillisecondsPerSecond;
}
