#include "trelvik/network/http/header_line.h"

#include <gtest/gtest.h>

namespace Http {
namespace {

TEST(HeaderLine, ValuesAreTrimmedAndJoinedAndCookiesKnownInAnyCase) {
  HeaderMap headers;
  for (const char* line :
       {"HTTP/1.1 200 OK\r\n", "Twice: 1\r\n", "Twice:2 \t\r\n", "Tab:  \ta: b\r\n", "Blank:  \r\n",
        "Set-Cookie: a=1\r\n", "set-cookie: b=2; Path=/\r\n", "\r\n"}) {
    StoreHeaderLine(line, headers);
  }
  EXPECT_EQ(
      headers,
      (HeaderMap{
          {"Twice", "12"}, {"Tab", "\ta: b"}, {"Blank", ""}, {"Set-Cookie", "a=1;b=2; Path=/;"}}));
}

}  // namespace
}  // namespace Http
