#include "trelvik/core/time/date_time.h"

#include <gtest/gtest.h>

#include <array>

#include "trelvik/core/testing/scoped_time_zone.h"

namespace Common {
namespace {

using Fields = std::array<int, 7>;  // year to millisecond

Fields FieldsOf(const DateTime& t) {
  return {t.GetYear(),   t.GetMonth(),  t.GetDay(),        t.GetHour(),
          t.GetMinute(), t.GetSecond(), t.GetMillisecond()};
}

DateTime Make(DateTimeKind kind, const Fields& f) {
  DateTime value(kind);
  value.FillDateTimes(f[0], f[1], f[2], f[3], f[4], f[5], int64_t{f[6]} * 1'000'000);
  return value;
}

TEST(DateTime, IsValidExactlyInsideItsRange) {
  EXPECT_EQ(FieldsOf(DateTime(DateTimeKind::Utc, -11644473600)), (Fields{1601, 1, 1}));
  EXPECT_EQ(FieldsOf(DateTime::GetMaxSupportedDateTime()),
            (Fields{29229671, 12, 31, 23, 59, 59, 999}));
  for (const int64_t seconds : {-11644473601L, 922337189107200L, INT64_MIN, INT64_MAX}) {
    EXPECT_FALSE(DateTime(DateTimeKind::Utc, seconds).IsValid()) << seconds;
  }
  for (const int64_t step : {int64_t{1}, INT64_MAX, INT64_MIN}) {
    DateTime value = DateTime::GetMaxSupportedDateTime();
    value.AddMilliseconds(step);
    EXPECT_FALSE(value.IsValid()) << step;
  }
  EXPECT_FALSE(Make(DateTimeKind::Local, {INT32_MAX, INT32_MAX, INT32_MAX}).IsValid());
}

TEST(DateTime, AddsAcrossEveryBorder) {
  const ScopedTimeZone zone("Europe/Berlin");
  const struct {
    DateTimeKind kind;
    Fields from;
    int64_t milliseconds;
    Fields to;
  } cases[] = {
      {DateTimeKind::Utc, {1800, 2, 28, 23}, 7'200'000, {1800, 3, 1, 1}},
      {DateTimeKind::Utc, {2024, 5, 1, 10, 0, 0, 200}, -1500, {2024, 5, 1, 9, 59, 58, 700}},
      {DateTimeKind::Utc, {1970, 1, 1}, -1000, {1969, 12, 31, 23, 59, 59}},
      {DateTimeKind::Utc, {2023, 14, 30, 0, 0, 0, 1900}, 200, {2024, 3, 1, 0, 0, 2, 100}},
      {DateTimeKind::Local, {2024, 3, 31, 1, 30}, 3'600'000, {2024, 3, 31, 3, 30}},
      {DateTimeKind::Local, {1804, 2, 28, 23, 30}, 3'600'000, {1804, 2, 29, 0, 30}},
  };
  for (const auto& c : cases) {
    const DateTime from = Make(c.kind, c.from);
    DateTime to = from;
    to.AddMilliseconds(c.milliseconds);
    EXPECT_EQ(FieldsOf(to), c.to);
    EXPECT_EQ(to - from, c.milliseconds);
  }
}

TEST(DateTime, OldLocalDatesTakeTheOffsetOf1902InBothDirections) {
  const ScopedTimeZone zone("Europe/Berlin");  // whose mean time was 0:53:28 east
  const int64_t noon = -8504395200;            // 1700-07-04T12:00:00Z
  const DateTime local(DateTimeKind::Local, noon);
  EXPECT_EQ(FieldsOf(local), (Fields{1700, 7, 4, 13}));
  EXPECT_EQ(Make(DateTimeKind::Local, {1700, 7, 4, 13}).GetSecondsSinceEpoch(), noon);
}

TEST(DateTime, TheBiasLeadsFromLocalTimeToUtc) {
  const ScopedTimeZone zone("Asia/Kolkata");
  EXPECT_EQ(TimeZoneBias(), -19'800'000);
  EXPECT_NEAR(DateTime::Now().GetSecondsSinceEpoch(), time(nullptr), 10);
}

}  // namespace
}  // namespace Common
