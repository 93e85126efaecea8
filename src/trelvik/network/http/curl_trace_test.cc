#include "trelvik/network/http/curl_trace.h"

#include <gtest/gtest.h>

namespace Http::Curl {
namespace {

TEST(CurlTrace, LinesHoldEverythingButSecrets) {
  const struct {
    curl_infotype kind;
    const char* data;
    const char* line;
  } cases[] = {
      {CURLINFO_TEXT, "  Trying 127.0.0.2:443...\n", "== Info:   Trying 127.0.0.2:443..."},
      {CURLINFO_TEXT, "Server certificate:\n", "== Info: Server certificate"},
      {CURLINFO_TEXT, " :\n", "== Info:  :\n"},
      {CURLINFO_HEADER_IN, "\r\n", ""},
      {CURLINFO_HEADER_IN, "Empty:\r\n", "<= Recv header: Empty"},
      {CURLINFO_HEADER_IN, "HTTP/2 200 \r\n", "<= Recv header: HTTP/2 200"},
      {CURLINFO_HEADER_IN, "set-cookie: id=S; Path=/\r\n", "<= Recv header: set-cookie: ***"},
      {CURLINFO_HEADER_IN, "\tfolded=S; Expires=1:2\r\n", "<= Recv header: ***"},
      {CURLINFO_HEADER_OUT,
       "GET / HTTP/1.1\r\nAUTHORIZATION: Bearer S\r\nProxy-Authorization: Basic S\r\n"
       "Accept: */*\r\nCookie: a=S; cookie: S\r\n\r\n",
       "=> Send header: GET / HTTP/1.1\r\nAUTHORIZATION: ***\r\nProxy-Authorization: ***\r\n"
       "Accept: */*\r\nCookie: ***"},
      {CURLINFO_HEADER_OUT, "restOfS; Expires=1:2\r\nAccept: */*\r\n",
       "=> Send header: ***\r\nAccept: */*"},
      {CURLINFO_TEXT, "h2h3 [authorization: Basic S]\n", "== Info: h2h3 [authorization: ***]"},
      {CURLINFO_TEXT, "[HTTP/2] [1] [cookie: id=S]\n", "== Info: [HTTP/2] [1] [cookie: ***]"},
      {CURLINFO_TEXT, "Added cookie id=\"S\" for domain h, path /, expire 0\n",
       "== Info: Added cookie ***"},
      {CURLINFO_TEXT, "Replaced cookie id=\"S\" for domain h\n", "== Info: Replaced cookie ***"},
      {CURLINFO_TEXT, "Proxy auth using Basic with user 'me:S'\n",
       "== Info: Proxy auth using Basic with user ***"},
      {CURLINFO_TEXT, "Issue another request to this URL: 'https://h/?t=S'\n",
       "== Info: Issue another request to this URL: ***"},
      {CURLINFO_HEADER_IN, "Location: https://h/?t=S\r\n", "<= Recv header: Location: ***"},
      {CURLINFO_DATA_OUT, "{\"code\":\"S\"}", "=> Send data: 12 bytes"},
      {CURLINFO_DATA_IN, "S", "<= Recv data: 1 bytes"},
      {CURLINFO_SSL_DATA_OUT, "SS", "=> Send SSL data: 2 bytes"},
      {CURLINFO_SSL_DATA_IN, "SSS", "<= Recv SSL data: 3 bytes"},
  };
  for (const auto& test : cases) EXPECT_EQ(TraceLine(test.kind, test.data), test.line);
  EXPECT_EQ(TraceLine(CURLINFO_HEADER_OUT, "GET /?t=S HTTP/1.1\r\n", /*redirected=*/true),
            "=> Send header: 20 bytes");
}

}  // namespace
}  // namespace Http::Curl
