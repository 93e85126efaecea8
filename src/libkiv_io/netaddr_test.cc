#include "libkiv_io/netaddr.h"

#include <latch>

#include "libkiv_io/testing/co_test.h"

namespace {

CO_TEST(Netaddr, ParsesHostsWithAndWithoutPort) {
  const std::pair<const char*, const char*> cases[] = {
      {"127.0.0.1", "127.0.0.1:44445"},
      {"127.0.0.1:80", "127.0.0.1:80"},
      {"::1", "[::1]:44445"},
      {"[::1]", "[::1]:44445"},
      {"[::1]:65535", "[::1]:65535"},
      {"", ""},
      {":80", ""},
      {"127.0.0.1:", ""},
      {"127.0.0.1:65536", ""},
      {"127.0.0.1:http", ""},
      {"127.0.0.1:-1", ""},
      {"[::1", ""},
      {"[::1]80", ""},
  };
  for (const auto& [text, expected] : cases) {
    std::vector<kiv_netaddr> addresses;
    const kiv_sys_result result = kiv_co_parse_netaddr_port_multi(text, "44445", addresses);
    EXPECT_EQ(result.errno_value(), *expected ? 0 : EINVAL) << text;
    EXPECT_EQ(addresses.empty() ? "" : kiv_format_netaddr(addresses[0]), expected);
  }
  kiv_netaddr address;
  EXPECT_EQ(kiv_co_parse_netaddr("127.0.0.1", address).errno_value(), EINVAL);
}

CO_TEST(Netaddr, ResolvesNamesOnAWorkerAndCanBeGivenUp) {
  std::vector<kiv_netaddr> addresses;
  ASSERT_EQ(kiv_co_parse_netaddr_port_multi("localhost", "7", addresses), KIV_OK);
  EXPECT_THAT(kiv_format_netaddr(addresses.at(0)), testing::AnyOf("127.0.0.1:7", "[::1]:7"));

  // With every worker stuck, the look-up cannot finish before its deadline.
  const auto stuck = std::make_shared<std::latch>(1);
  for (int i = 0; i < 32; ++i) spawn([stuck] { kiv_co_filejob([&] { stuck->wait(); }); });
  kiv_co_ctx_set_timeout_(10);
  EXPECT_EQ(kiv_co_parse_netaddr_port_multi("localhost", "7", addresses), KIV_TIMED_OUT);
  stuck->count_down();
}

}  // namespace
