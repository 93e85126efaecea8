#include "trelvik/core/error_message.h"

#include <gmock/gmock.h>

#include <cerrno>

#include "trelvik/core/text/utf8.h"

namespace Common {
namespace {

TEST(ErrorMessage, ShowsEveryRecordOfTheChain) {
  Error error({0xABC, "dir/file.cc", "Connect", 12}, ErrorCode(0x640012), u"one\ntwo\nthree",
              {{"host", "bücher"}, {"body", u"a\nb"}});
  error.SetCause(Error({.Id = 1}, ErrorCode(7)).AddPosixError({.Id = 2}, ENOENT));
  EXPECT_EQ(ConvertToUtf8(FormatErrorMessage(error)), R"(Error 0x640012: one
| two
| three
| Line tag: 0xabc
| Source: dir/file.cc:12
| Function: Connect
| host: bücher
| body: a
| b
| $module: msp_trelvik_tool_macarm64_30119
|
| Caused by error 0x7
| Line tag: 0x1
| $module: msp_trelvik_tool_macarm64_30119
|
| Caused by error 0xfff1: No such file or directory
| Line tag: 0x2
| code: 0x2
| $module: msp_trelvik_tool_macarm64_30119)");
}

TEST(ErrorMessage, SuccessIsACaptionButAnEventIsAlwaysARecord) {
  EXPECT_EQ(FormatErrorMessage(Success), u"Success");
  EXPECT_EQ(FormatEventMessage("", EventLevel{7}, Success),
            u"Error 0x0\n| Level: 7\n| Line tag: 0x0");
}

TEST(ErrorMessage, LevelAndChannelStandInTheHeadOnly) {
  const Error error = Error({}, ErrorCode(1), "text").SetCause(Error({}, ErrorCode(2)));
  const std::string text = ConvertToUtf8(FormatEventMessage("curl", EventLevel::Warning, error));
  EXPECT_THAT(text, testing::StartsWith("Error 0x1: text\n| Level: warning\n| Channel: curl\n"));
  EXPECT_THAT(text, testing::HasSubstr("| Caused by error 0x2\n| Line tag"));
}

}  // namespace
}  // namespace Common
