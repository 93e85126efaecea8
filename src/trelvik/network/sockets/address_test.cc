#include "trelvik/network/sockets/address.h"

#include <gtest/gtest.h>

#include "trelvik/network/sockets/host_text.h"

namespace {

TEST(Address, NumericHostsResolveToThemselvesWithThePort) {
  for (const std::string host : {"127.0.0.9", "::1"}) {
    for (const uint32_t port : {0, 443, 65535}) {
      const auto addresses = ResolveAddress(host, port);
      ASSERT_EQ(addresses.size(), 1u) << host;
      EXPECT_EQ(addresses[0].ToString(), host);
      EXPECT_EQ(addresses[0].GetPort(), port);
    }
  }
}

TEST(Address, NothingForAnEmptyHostAnotherFamilyOrANumberThatIsNoPort) {
  EXPECT_TRUE(ResolveAddress("", 80).empty());
  EXPECT_TRUE(ResolveAddress("::1", 80, {.Family = AF_INET}).empty());
  EXPECT_TRUE(ResolveAddress("127.0.0.1", 65536 + 80).empty());
  EXPECT_EQ(Socket::Address().ToString(), "");
}

TEST(Address, ALocalSocketIsItsPath) {
  const auto local = [](const std::string& path) {
    return ResolveAddress(path, 80, {.Family = AF_UNIX}).at(0);
  };
  EXPECT_EQ(local("/run/a.socket").ToString(), "/run/a.socket");
  EXPECT_EQ(local("/run/a.socket").GetPort(), 0);
  EXPECT_EQ(local(std::string("\0abstract", 9)).ToString(), "abstract");
  EXPECT_EQ(local(std::string(200, 'x')).ToString(), std::string(103, 'x'));
}

TEST(HostText, AnIpv6AddressHasOnePairOfBracketsBeforeAPort) {
  EXPECT_EQ(Network::JoinHostAndPort("host", 1), "host:1");
  EXPECT_EQ(Network::JoinHostAndPort("::1", 2), "[::1]:2");
  EXPECT_EQ(Network::JoinHostAndPort("[::1]", 3), "[::1]:3");
}

TEST(HostText, ShownAddressesHaveNoUsers) {
  EXPECT_EQ(Network::WithoutUsers("https://me:p@w@host:1/a@b"), "https://host:1/a@b");
  EXPECT_EQ(Network::WithoutUsers("a@b 'http://me@[::1]' to https://you@c?d@e"),
            "a@b 'http://[::1]' to https://c?d@e");
}

}  // namespace
