#include "trelvik/network/http/url.h"

#include <gtest/gtest.h>

namespace Http::Curl {
namespace {

TEST(Url, BaseAndPathMeetInOneSlash) {
  for (const char* base : {"https://h", "https://h/"}) {
    for (const char* path : {"a/", "/a/"}) EXPECT_EQ(ComposeUrl(base, path, {}), "https://h/a/");
    EXPECT_EQ(ComposeUrl(base, "", {}), base);
  }
}

TEST(Url, TheQueryIsSortedAndEncoded) {
  EXPECT_EQ(ComposeUrl("h", "p", {{"b", "x &+\xC3\xA9"}, {"a", "2"}, {"a", ""}, {"c=", "-._~"}}),
            "h/p?a=2&a=&b=x%20%26%2B%C3%A9&c%3D=-._~");
}

}  // namespace
}  // namespace Http::Curl
