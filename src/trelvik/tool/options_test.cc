#include "trelvik/tool/options.h"

#include <gtest/gtest.h>

#include "trelvik/core/text/utf8.h"

namespace Tool {
namespace {

TEST(ProxyText, GivesHostPortUserAndPassword) {
  const struct {
    const char* text;
    const char* host;
    uint16_t port = 80;
    const char* user = "";
    const char* password = "";
  } cases[] = {
      {"proxy", "proxy"},
      {"proxy:3128", "proxy", 3128},
      {"http://u:p@proxy:8080/", "proxy", 8080, "u", "p"},
      {"https://u@proxy", "proxy", 80, "u"},
      {"socks5://h:1080", "socks5://h", 1080},
      {"[::1]:3128", "[::1]", 3128},
      {"[::1]", "[::1]"},
      {"h:99999", "h", 34463},
      {"h:abc", "h", 0},
      // The first colon and the last '@' split, and nothing is decoded.
      {"u:p:q@h", "h", 80, "u", "p:q"},
      {"u:p@q%20@h", "h", 80, "u", "p@q%20"},
      // Lists.
      {"http=a:81;https=b:82", "b", 82},
      {"https=b:82;http=a:81", "b", 82},
      {"http=a:81;ftp=c:21;d:83", "a", 81},
      {"a:81;http=", "a", 81},
      {"http=u:p=@a", "a", 80, "u", "p="},
      {"http=u:p@a:81;https=v:q@b:82", "b", 82, "v", "q"},
      {"u:p@a:81;FTP=v:q@c;socks=w:r@d", "a", 81, "u", "p"},
      {"a;u:p@b", "b", 80, "u", "p"},
      // No proxy.
      {"", ""},
      {"http://", ""},
      {"u:p@", ""},
      {"a:81;", ""},
      {"HTTP=a:81", ""},
      {"a:81;https=", ""},
      // Nor where a piece of the password would become the user, the port or the host.
      {"u:p;q@h", ""},
      {"u:p=;q;r:s@h", ""},
      {"u:12;q=r@h", ""},
      {"https=u:12;q@h", ""},
      {"http=u:p@q;r@h", ""},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.text);
    Network::HttpProxySettings settings;
    GetProxySettings(Common::ConvertFromUtf8(expected.text), settings);
    EXPECT_EQ(settings.Host, expected.host);
    EXPECT_EQ(settings.Port, expected.port);
    EXPECT_EQ(settings.User, expected.user);
    EXPECT_EQ(settings.Password, expected.password);
  }
}

}  // namespace
}  // namespace Tool
