#pragma once

#include <cstdint>
#include <ctime>
#include <limits>

namespace Common {

inline constexpr int64_t kNanosecondsPerMillisecond = 1'000'000;

enum class DateTimeKind : uint32_t { Local = 1, Utc = 2 };

inline namespace DateTime__V2 {

// A point in time from 1601-01-01T00:00:00Z through the end of the year 29229671, with its
// calendar fields in local time or in UTC. Nothing here throws: what falls outside that range
// becomes the invalid value, whose getters raise an assertion.
//
// Zones know nothing useful of old dates, so a local value from before December 1901 takes the
// offset that its day and hour had in 1902.
class DateTime {
 public:
  // For FillDateTimes: the zone's rules decide whether daylight saving is in force.
  static constexpr int kDaylightSavingUnknown = -1;

  // The invalid value.
  constexpr explicit DateTime(DateTimeKind kind = DateTimeKind::Local) : kind_(kind) {}
  // Seconds and nanoseconds since 1970-01-01T00:00:00Z.
  DateTime(DateTimeKind kind, int64_t seconds, int32_t nanoseconds = 0);

  // The wall clock in whole milliseconds, as a local value.
  static DateTime Now();
  // The moment that never comes.
  static DateTime GetMaxSupportedDateTime();

  bool IsValid() const { return seconds_ != kInvalid; }

  int GetYear() const;
  int GetMonth() const;  // 1 to 12
  int GetDay() const;
  int GetHour() const;
  int GetMinute() const;
  int GetSecond() const;
  int GetMillisecond() const;
  // How many seconds the calendar fields lie east of UTC.
  int GetUtcOffset() const;
  int64_t GetSecondsSinceEpoch() const;

  // Sets the value from calendar fields read in its own kind. Fields beyond their range carry
  // over: day 32 of January is 1 February.
  void FillDateTimes(int year, int month, int day, int hour, int minute, int second,
                     int64_t nanoseconds, int daylight_saving = kDaylightSavingUnknown);

  // A local value moves along its zone's standard time: daylight saving makes no difference to the
  // time that passes, but a zone that redefined its offset in between does.
  void AddMilliseconds(int64_t milliseconds);

  // The difference in milliseconds; an assertion and 0 when either is invalid.
  int64_t operator-(const DateTime& rhs) const;

 private:
  static constexpr int64_t kInvalid = std::numeric_limits<int64_t>::min();

  // `wall_clock` counts the seconds since 1970 as a clock in the value's zone shows them.
  void SetWallClock(int64_t wall_clock, int32_t nanoseconds, int daylight_saving);
  const std::tm& Fields() const;

  std::tm fields_{};
  int64_t seconds_ = kInvalid;
  int32_t nanoseconds_ = 0;
  DateTimeKind kind_;
};

}  // namespace DateTime__V2
}  // namespace Common

// The wall clock in milliseconds since 1970.
uint64_t CurrentTime();

// The milliseconds to add to the current local time to get UTC.
int64_t TimeZoneBias();
