#include "trelvik/core/time/iso_time_format.h"

#include <gtest/gtest.h>

#include "trelvik/core/testing/scoped_time_zone.h"

namespace Common {
namespace {

using enum TimeFormatType;

std::string Format(const DateTime& value, TimeFormatType type = DateAndTime,
                   ISOTimeFormat zone = ISOTimeFormat::WithZone, bool milliseconds = true) {
  String text = u"left over";
  const uint32_t length = CreateISOTimeFormat(type, zone, milliseconds)->Format(value, text);
  EXPECT_EQ(length, text.size());
  return Narrow(text);
}

TEST(IsoTimeFormat, WritesTheOffsetThatTheValueHas) {
  const struct {
    const char* zone;
    int64_t seconds;
    const char* text;
  } cases[] = {
      {"Europe/Berlin", 1711845000, "2024-03-31T01:30:00.123+01:00"},
      {"Europe/Berlin", 1711848600, "2024-03-31T03:30:00.123+02:00"},
      {"Europe/Berlin", 1729989000, "2024-10-27T02:30:00.123+02:00"},
      {"Europe/Berlin", 1729992600, "2024-10-27T02:30:00.123+01:00"},
      {"America/St_Johns", 1704067200, "2023-12-31T20:30:00.123-03:30"},
      {"Europe/London", 1704067200, "2024-01-01T00:00:00.123Z"},
  };
  for (const auto& c : cases) {
    const ScopedTimeZone zone(c.zone);
    EXPECT_EQ(Format(DateTime(DateTimeKind::Local, c.seconds, 123'999'999)), c.text);
  }
}

TEST(IsoTimeFormat, WritesOnlyWhatIsAskedFor) {
  const DateTime value(DateTimeKind::Utc, 1714551630);
  EXPECT_EQ(Format(value, Date), "2024-05-01");
  EXPECT_EQ(Format(value, Time), "08:20:30.000Z");
  EXPECT_EQ(Format(value, DateAndTime, ISOTimeFormat::WithoutZone, false), "2024-05-01T08:20:30");
  EXPECT_EQ(Format(DateTime()), "");
}

TEST(IsoTimeFormat, ReadsBothFormsAndRefusesTheRest) {
  const ScopedTimeZone zone("Europe/Berlin");
  const struct {
    TimeFormatType type;
    const char* text;
    std::string read = "";  // empty when refused
  } cases[] = {
      {Date, "20240501", "2024-05-01T00:00:00.000+02:00"},
      {Date, "2024-02-29", "2024-02-29T00:00:00.000+01:00"},
      {Date, "690101", "1969-01-01T00:00:00.000+01:00"},
      {Date, "68-01-01", "2068-01-01T00:00:00.000+01:00"},
      {Date, "2024/05/01"},
      {Date, "2024-5-1"},
      {Date, "2012-1-5"},  // without its hyphens, 15 December 2020
      {Date, "2023-02-29"},
      {Date, "2024-00-10"},
      {Date, "1500-01-01"},
      {Time, "102030", "1970-01-01T10:20:30.000+01:00"},
      {Time, "10:20:30.5Z", "1970-01-01T11:20:30.500+01:00"},
      {Time, "10:20:30.12345-02:30", "1970-01-01T13:50:30.123+01:00"},
      {Time, "10:20"},
      {Time, "10:2030"},
      {Time, "24:00:00"},
      {Time, "10:20:30."},
      {Time, "10:20:30Zx"},
      {Time, "10:20:30+15:00"},
      {DateAndTime, "20240501T102030Z", "2024-05-01T12:20:30.000+02:00"},
      {DateAndTime, "2024-05-01 10:20:30", "2024-05-01T10:20:30.000+02:00"},
      {DateAndTime, "2024-10-27T02:30:00+01:00", "2024-10-27T02:30:00.000+01:00"},
      {DateAndTime, "20240501T102030-0200"},
      {DateAndTime, "2024-05-01T10:20:61"},
      {DateAndTime, "2024-05-01"},
  };
  for (const auto& c : cases) {
    DateTime value = DateTime::Now();
    const TimeFormatISO format(c.type, ISOTimeFormat::WithoutZone, false);
    EXPECT_EQ(format.UnFormat(Widen(c.text), value), c.read.empty() ? TimeFormatISO::kFailed : 0);
    EXPECT_EQ(Format(value), c.read) << c.text;
  }
}

}  // namespace
}  // namespace Common
