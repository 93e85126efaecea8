#include "trelvik/network/smb/name_servers.h"

#include <gtest/gtest.h>

#include "tests/support/temp_dir.h"

namespace SmbSuppDetails {
namespace {

using Servers = std::vector<std::string>;

TEST(SmbNameServers, ComeFromTheResolverConfiguration) {
  const struct {
    const char* configuration;
    const char* host_name;
    Servers servers;
    const char* domain;
  } cases[] = {
      {"nameserver 127.0.0.1\nnameserver\t::1 # second", "pc", {"127.0.0.1", "::1"}, ""},
      {" nameserver 127.0.0.1\n#nameserver 127.0.0.2\nnameserver\n", "pc", {}, ""},
      {"domain first\ndomain second\n", "pc.corp.example", {}, "second"},
      {"search other\n", "pc.corp.example", {}, "corp.example"},
  };
  const TestSupport::TempDir folder;
  for (const auto& [configuration, host_name, servers, domain] : cases) {
    TestSupport::WriteFile(folder / "resolv.conf", configuration);
    const DnsInfo dns = ReadDnsInfo(folder / "resolv.conf", host_name);
    EXPECT_EQ(dns.Servers, servers) << configuration;
    EXPECT_EQ(dns.Domain, domain) << configuration;
  }
  EXPECT_EQ(ReadDnsInfo(folder / "missing", "pc.corp").Domain, "corp");
}

TEST(SmbNameServers, TheDomainsOwnAddressGoesBeforeTheDnsServers) {
  EXPECT_EQ(QueryNameServers({.Servers = {"ns"}, .Domain = "127.0.0.7"}), Servers{"127.0.0.7"});
  EXPECT_EQ(QueryNameServers({.Servers = {"ns"}}), Servers{"ns"});
}

}  // namespace
}  // namespace SmbSuppDetails
