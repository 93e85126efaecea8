#include "trelvik/logging/events/log_event.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>

#include "trelvik/logging/vocabulary/constants.h"

namespace Logging {
namespace {

using namespace std::string_literals;
using testing::MatchesRegex;

constexpr _log_line_tag kTag{"dir/file.cc", "void Ns::Cls::Run(int, char)", 42};

std::string Body(const SourceData& source, uint32_t flags, int level = kInformation) {
  return std::string(LogEvent({nullptr, level}, source).GetOutputBuffer(flags, {}));
}

[[gnu::format(printf, 2, 3)]] std::string Printed(uint32_t flags, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const PrintfCall call(format, arguments);
  LogEvent event({nullptr, kInformation}, FormatSource{&call, &kTag});
  // The arguments must last for a second channel.
  event.GetOutputBuffer(flags ^ BF_ESCAPES, {});
  const std::string body(event.GetOutputBuffer(flags, {}));
  va_end(arguments);
  return body;
}

TEST(LogEvent, WholeLine) {
  LogEvent event({"net", kError, 0x4, 0xAB}, TextSource{u"f\u00FCr"});
  event.MarkReceived(LogEvent::Origin::kAnotherProcess, "2024-03-05 14:07:09:042 ", 77);
  std::string line;
  event.GetOutputBuffer(OF_TIMESTAMP | OF_PNAME | OF_PID | OF_TID | OF_SIGNATURE, {"> "}, line);
  EXPECT_EQ(line, "2024-03-05 14:07:09:042 logging_test(" + std::to_string(getpid()) +
                      ") 77 E000400AB: > f\u00FCr\n");

  std::string letters;
  for (int level = 0; level <= kBlocked; ++level) {
    letters += Body(TextSource{nullptr}, OF_SIGNATURE, level).front();
  }
  EXPECT_EQ(letters, " DIWEC ");
}

TEST(LogEvent, TimeStamps) {
  const EventTime time = EventTimeNow();
  const Timestamp stamp(std::chrono::floor<std::chrono::seconds>(time) +
                        std::chrono::milliseconds(42));
  EXPECT_THAT(std::string(stamp.Plain()), MatchesRegex("[-0-9]{10} [:0-9]{8}:042 "));
  EXPECT_EQ(stamp.WithZone().substr(11, 12), stamp.Plain().substr(11, 12));
  EXPECT_NE(Timestamp(time + std::chrono::seconds(1)).Plain(), Timestamp(time).Plain());

  for (const char* malformed :
       {"", "short", "2024-03-05 14:07:09:042\n", "2024-03-05 14:07:09:0421 "}) {
    LogEvent event({nullptr, kInformation}, BufferSource{});
    event.MarkReceived(LogEvent::Origin::kAnotherProcess, malformed, 1);
    EXPECT_THAT(std::string(event.GetTimestamp(OF_TZD)),
                MatchesRegex("2[-0-9]{9}T[:0-9]{12}[-+][0-9]{2}:[0-9]{2} "));
    EXPECT_THAT(std::string(event.GetTimestamp(0)), testing::Not(testing::StartsWith("2024-03")));
  }
}

TEST(LogEvent, TheZoneFollowsDaylightSaving) {
  const char* zone = std::getenv("TZ");
  const std::string before = zone ? zone : "";
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  const auto at = [](int64_t seconds) {
    return std::string(Timestamp(EventTime(std::chrono::seconds(seconds))).WithZone());
  };
  EXPECT_EQ(at(1705320000), "2024-01-15T13:00:00:000+01:00 ");
  EXPECT_EQ(at(1721044800), "2024-07-15T14:00:00:000+02:00 ");
  zone ? setenv("TZ", before.c_str(), 1) : unsetenv("TZ");
  tzset();
}

TEST(LogEvent, FormatsSourcePositionsAndLimits) {
  EXPECT_EQ(Printed(OF_NOLF, "%s %d", "a", 1), "a 1");
  EXPECT_EQ(Printed(OF_DUMPLINE | OF_DUMPFUNCTION, "a"),
            "a file: dir/file.cc line: 42 Ns::Cls::Run()\n");
  EXPECT_EQ(Printed(OF_DUMPFUNCTION, "a"), "a Ns::Cls::Run()\n");
  for (const int length : {1023, 1024, 16382, 20000}) {
    EXPECT_EQ(Printed(0, "%*s", length, "."),
              (std::string(length - 1, ' ') + '.').substr(0, kMaxFormattedLength) + '\n');
  }
  EXPECT_EQ(Printed(OF_DUMPLINE, "%16380s", "").substr(16380), " f\n");
  EXPECT_EQ(Body(TextSource{std::u16string(50000, u'x').c_str()}, OF_NOLF).size(), 50000U);
  EXPECT_EQ(Body(BufferSource{"a\0\033[0m"s}, 0), "a\0\033[0m\n"s);
}

TEST(LogEvent, ALeaveLineTellsTheTimeOnlyWithAStart) {
  const EventTime end{std::chrono::milliseconds(12'250)};
  const _log_enter_section_info entered{7, 10, 500};
  const _log_enter_section_info never{};
  EXPECT_EQ(Body(LeaveSource{&kTag, &entered, true, end}, OF_DUMPLINE),
            "<< Ns::Cls::Run ID=7 exception!!! took 1.750 seconds.\n");
  EXPECT_EQ(Body(LeaveSource{&kTag, &never, false, end}, 0), "<< Ns::Cls::Run ID=0 \n");
}

TEST(LogEvent, ColourSequencesGoUnlessTheBackEndTakesThem) {
  const std::pair<std::string, std::string> cases[] = {
      {"ab\033[1;31mcd\033[0mef", "abcdef"}, {"\033[m\033[44mm", "m"},
      {"a\033[3\033[0m1mb", "ab"},           {"\033[12x m", "\033[12x m"},
      {"\033[5;99m\033[0m", "\033[5;99m"},   {"cut \033[", "cut \033["},
      {"cut \033[1;", "cut \033[1;"},
  };
  for (const auto& [text, plain] : cases) {
    EXPECT_EQ(Printed(OF_NOLF, "%s", text.c_str()), plain);
    EXPECT_EQ(Printed(OF_NOLF | BF_ESCAPES, "%s", text.c_str()), text);
  }
}

TEST(LogEvent, EachChannelGetsItsOwnBody) {
  LogEvent event({"net#one#two", kWarning}, TextSource{u"text"});
  EXPECT_STREQ(event.GetChannelID(), "net");
  EXPECT_EQ(event.GetHive(), "one#two");
  EXPECT_EQ(event.GetOutputBuffer(0, {"a "}), "a text\n");
  EXPECT_EQ(event.GetOutputBuffer(0, {"b "}), "b text\n");
  EXPECT_EQ(event.GetOutputBuffer(OF_SIGNATURE, {"b "}), "W00000000: b text\n");
  EXPECT_EQ(event.GetOutputBuffer(0, {"b "}), "b text\n");
  EXPECT_EQ(event.GetOutputBuffer(0, {"{target} ", /*Resolved=*/false}), "net#one#two text\n");
}

}  // namespace
}  // namespace Logging
