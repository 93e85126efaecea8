#include "trelvik/core/uri/uri.h"

#include <gtest/gtest.h>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/uri/percent_coding.h"

namespace Common {
namespace {

TEST(Uri, TakesAddressesAndPathsApart) {
  constexpr uint32_t kNone = Uri::kNoPort;
  const struct {
    const char *text, *scheme, *host;
    uint32_t port;
    const char* path;
  } cases[] = {
      {"HTTP://Us%65r:pw@Host.EX:8443/A%20b?q", "http", "host.ex", 8443, "/A b"},
      {"http://h:/", "http", "h", 0, "/"},
      {"http://h/", "http", "h", kNone, "/"},
      {"https://h:70000?a/?b#c", "https", "h", 70000, ""},
      {"http://h:99999999999999999999", "http", "h", kNone, ""},
      {"http://10.0.0.256/x@y", "http", "10.0.0.256", kNone, "/x@y"},
      {"http://010.0.0.1:1", "http", "010.0.0.1", 1, ""},
      {"http://[]/é%c3%A9", "http", "[]", kNone, "/éé"},
      {"file:///a%00b", "file", "", kNone, "/a"},
      {"mailto:a@b", "mailto", "", kNone, "a@b"},
      {"SMB://u@Srv/a#b%20c", "smb", "srv", kNone, "/a#b c"},
      {R"(\\SRV\share\f)", "file", "srv", kNone, R"(\share\f)"},
      {"//SRV/share", "file", "srv", kNone, "/share"},
      {R"(C:\a b)", "file", "", kNone, R"(C:\a b)"},
      {"/a?b#c%41:[é]", "file", "", kNone, "/a?b#c%41:[é]"},
      {"relative/x", "file", "", kNone, "relative/x"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    const Uri uri(ConvertFromUtf8(c.text));
    EXPECT_EQ(ConvertToUtf8(uri.Scheme()), c.scheme);
    EXPECT_EQ(ConvertToUtf8(uri.Host()), c.host);
    EXPECT_EQ(uri.Port(), c.port);
    EXPECT_EQ(ConvertToUtf8(uri.Path()), c.path);
  }
}

TEST(Uri, SaysWhyItRefuses) {
  const struct {
    const char* text;
    ErrorCode code;
    StringView left_over = {};
  } cases[] = {
      {"", kUriEmpty},
      {"http://10.0.0.1000/", kUriMalformed, u"0"},
      {"http://1.2.3.4.5", kUriMalformed, u"."},
      {"http://h:80x/", kUriMalformed, u"x"},
      {"http://h/#a#b", kUriMalformed, u"#"},
      {"http://[::1]/", kUriMalformed},
      {"http://h/%4", kUriMalformed},
      {"http://u:%zz@h/", kUriMalformed},
      {"http://h/%ff", kUriNotUtf8},
      {"http://h/?%ff", kUriNotUtf8},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    try {
      Uri uri(Widen(c.text));
      ADD_FAILURE() << "accepted";
    } catch (const Error& error) {
      EXPECT_EQ(error.Code(), c.code);
      EXPECT_TRUE(c.left_over.empty() || error.Head()->GetWString("string") == c.left_over);
    }
  }
}

TEST(PercentCoding, EscapesWhatIsNotAllowedAndBack) {
  EXPECT_EQ(EncodeSymbols("a \xC3/\\?:&=+@%;~", 0), "a%20%c3%2f%5c%3f%3a%26%3d%2b%40%25%3b~");
  EXPECT_EQ(EncodeSymbols("/\\?&;#", kUriSlashes | kUriAmpersand | kUriSemicolon), "/\\%3f&;%23");
  EXPECT_EQ(DecodeSymbols("%C3%c3%4"), "\xC3\xC3%4");
  EXPECT_THROW(DecodeSymbols("%4g"), Error);
}

}  // namespace
}  // namespace Common
