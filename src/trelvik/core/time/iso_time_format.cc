#include "trelvik/core/time/iso_time_format.h"

#include <chrono>
#include <cstdlib>
#include <optional>

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/numbers.h"

namespace Common {
namespace {

constexpr size_t kBasicDateLength = 8;      // 20240501
constexpr size_t kExtendedDateLength = 10;  // 2024-05-01
constexpr int kFirstTwoDigitYearOfLastCentury = 69;
constexpr int kMaxOffsetHours = 14;

String ZoneDesignator(const DateTime& value) {
  const int minutes = value.GetUtcOffset() / 60;
  if (minutes == 0) return u"Z";
  return PrintNumbers("%c%02d:%02d", minutes > 0 ? '+' : '-', std::abs(minutes) / 60,
                      std::abs(minutes) % 60);
}

// Takes a text apart from its front. A step that fails spoils the whole reading.
class Reader {
 public:
  explicit Reader(StringView text) : rest_(text) {}

  bool Failed() const { return failed_; }
  bool AtEnd() const { return rest_.empty(); }
  bool AtDigit() const { return !AtEnd() && IsAsciiDigit(rest_.front()); }

  void Require(bool condition) { failed_ |= !condition; }

  bool Skip(char16_t unit) {
    if (!rest_.starts_with(unit)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  int Number(int digits, int max) {
    int number = 0;
    for (; digits > 0 && AtDigit(); --digits, rest_.remove_prefix(1)) {
      number = number * 10 + (rest_.front() - u'0');
    }
    Require(digits == 0 && number <= max);
    return number;
  }

 private:
  StringView rest_;
  bool failed_ = false;
};

struct Date {
  int year = 1970;
  int month = 1;
  int day = 1;
};

struct Time {
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
  std::optional<int> minutes_east;  // none for local time
};

std::optional<Date> ReadDate(StringView text) {
  Reader reader(text);
  Date date;
  const bool extended = text.find(u'-') != StringView::npos;
  if (text.size() == (extended ? kExtendedDateLength : kBasicDateLength)) {
    date.year = reader.Number(4, 9999);
  } else {
    date.year = reader.Number(2, 99);
    date.year += date.year < kFirstTwoDigitYearOfLastCentury ? 2000 : 1900;
  }
  reader.Require(!extended || reader.Skip(u'-'));
  date.month = reader.Number(2, 12);
  reader.Require(!extended || reader.Skip(u'-'));
  date.day = reader.Number(2, 31);
  reader.Require(reader.AtEnd() && (std::chrono::year(date.year) / date.month / date.day).ok());
  return reader.Failed() ? std::nullopt : std::optional(date);
}

int ReadMilliseconds(Reader& reader) {
  reader.Require(reader.AtDigit());
  int milliseconds = 0;
  for (int weight = 100; reader.AtDigit(); weight /= 10) {
    milliseconds += weight * reader.Number(1, 9);
  }
  return milliseconds;
}

std::optional<int> ReadZone(Reader& reader, bool extended) {
  if (reader.AtEnd()) return std::nullopt;
  if (reader.Skip(u'Z')) {
    reader.Require(reader.AtEnd());
    return 0;
  }
  const bool west = reader.Skip(u'-');
  reader.Require(west || reader.Skip(u'+'));
  const int hours = reader.Number(2, kMaxOffsetHours);
  reader.Require(!extended || reader.Skip(u':'));
  const int minutes = hours * 60 + reader.Number(2, 59);
  return west ? -minutes : minutes;
}

std::optional<Time> ReadTime(StringView text) {
  Reader reader(text);
  Time time;
  time.hour = reader.Number(2, 23);
  const bool extended = reader.Skip(u':');
  time.minute = reader.Number(2, 59);
  reader.Require(!extended || reader.Skip(u':'));
  time.second = reader.Number(2, 59);
  if (reader.Skip(u'.')) time.millisecond = ReadMilliseconds(reader);
  time.minutes_east = ReadZone(reader, extended);
  return reader.Failed() ? std::nullopt : std::optional(time);
}

DateTime Combine(const std::optional<Date>& date, const std::optional<Time>& time) {
  if (!date || !time) return DateTime();
  const auto nanoseconds = static_cast<int32_t>(time->millisecond * kNanosecondsPerMillisecond);
  DateTime value(time->minutes_east ? DateTimeKind::Utc : DateTimeKind::Local);
  value.FillDateTimes(date->year, date->month, date->day, time->hour,
                      time->minute - time->minutes_east.value_or(0), time->second, nanoseconds);
  if (!value.IsValid()) return DateTime();
  return DateTime(DateTimeKind::Local, value.GetSecondsSinceEpoch(), nanoseconds);
}

DateTime ReadDateAndTime(StringView text) {
  const auto holds = [text](char16_t unit) { return text.find(unit) != StringView::npos; };
  const size_t separator = text.find_first_of(u"T ");
  const bool mixes_forms = holds(u':') != holds(u'-');
  if (mixes_forms || (holds(u'T') && holds(u' '))) return DateTime();
  if (separator != kBasicDateLength && separator != kExtendedDateLength) return DateTime();
  return Combine(ReadDate(text.substr(0, separator)), ReadTime(text.substr(separator + 1)));
}

}  // namespace

uint32_t TimeFormatISO::Format(const DateTime& value, String& text) const {
  text.clear();
  if (!value.IsValid()) return 0;
  if (type_ != TimeFormatType::Time) {
    text = PrintNumbers("%4d-%02d-%02d", value.GetYear(), value.GetMonth(), value.GetDay());
  }
  if (type_ != TimeFormatType::Date) {
    if (!text.empty()) text += u'T';
    text += PrintNumbers("%02d:%02d:%02d", value.GetHour(), value.GetMinute(), value.GetSecond());
    if (milliseconds_) text += PrintNumbers(".%03d", value.GetMillisecond());
    if (zone_ != ISOTimeFormat::WithoutZone) text += ZoneDesignator(value);
  }
  return static_cast<uint32_t>(text.size());
}

uint32_t TimeFormatISO::UnFormat(StringView text, DateTime& value) const {
  if (type_ == TimeFormatType::Date) {
    value = Combine(ReadDate(text), Time());
  } else if (type_ == TimeFormatType::Time) {
    value = Combine(Date(), ReadTime(text));
  } else {
    value = ReadDateAndTime(text);
  }
  return value.IsValid() ? 0 : kFailed;
}

std::unique_ptr<TimeFormatISO> CreateISOTimeFormat(TimeFormatType type, ISOTimeFormat zone,
                                                   bool milliseconds) {
  return std::make_unique<TimeFormatISO>(type, zone, milliseconds);
}

}  // namespace Common
