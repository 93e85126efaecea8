#include "trelvik/core/markup/format_message.h"

#include <gtest/gtest.h>

#include <vector>

#include "trelvik/core/text/utf8.h"

namespace Fdisk {
namespace {

TEST(FormatMessage, FillsItsMarkup) {
  const char* files = "{0,choice,0#no files| 1≤one file|1<many files}";
  const struct {
    const char* pattern;
    std::vector<const char*> arguments;
    const char* text;
  } cases[] = {
      {"{1} then {0}{0}", {"a", "b"}, "b then aa"},
      {"{0}{0}", {""}, ""},
      {"{0}!", {"{0}"}, "{0}!"},
      {"{x} {2} {0, simple } {0", {"a"}, "{x} {2} a {0"},
      {"<{0,nosuchformat}>", {"a"}, "<>"},
      {files, {"0"}, "no files"},
      {files, {"1"}, "one file"},
      {files, {"5"}, "many files"},
      {files, {""}, "many files"},
      {"{0,choice,3>few}", {"3"}, ""},
      {"{0,choice,1#one|>other}", {"3"}, "other"},
      {"{0,choice,3>#<a\uF800|\uF800b#}", {"3"}, "<a|b#"},
      {"{0,choice,1<{1} files}", {"5", "7"}, "7 files"},
      {"{1,choice,1<{0} files}", {"7", "5"}, "7 files"},
      {"{0,bytesize,2}", {"512"}, "512 bytes"},
      {"{0,bytesize,2}", {"1536"}, "1.50 KB"},
      {"{0,bytesize,0}", {"3221225472"}, "3 GB"},
      {"{0,bytesize,1}", {"2251799813685248"}, "2048.0 TB"},
      {"{0,currency,2} {1,currency,2} {0,currency}", {"12.3456", "12"}, "12.34 12 12.3456"},
  };
  for (const auto& c : cases) {
    FormatMessage message(Common::ConvertFromUtf8(c.pattern));
    for (const char* argument : c.arguments) message << Common::Widen(argument);
    EXPECT_EQ(Common::ConvertToUtf8(message.Text()), c.text) << c.pattern;
  }
}

}  // namespace
}  // namespace Fdisk
