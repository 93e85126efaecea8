#pragma once

// Finds the servers that may know NetBIOS names. Nothing is remembered between calls, and any
// thread may make them.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace LinuxEx {

// The first address of a name, in numeric form. It never falls back to NetBIOS, so the SMB browser
// can call it.
std::optional<std::string> GetIpByName(const std::string& name);

}  // namespace LinuxEx

namespace SmbSuppDetails {

struct DnsInfo {
  std::vector<std::string> Servers;
  std::string Domain;  // may be empty
};

// The "nameserver" lines and the last "domain" line of a resolver configuration, which need not
// exist. Without such a line the domain is what follows the first dot of `host_name`.
DnsInfo ReadDnsInfo(const std::string& path, std::string_view host_name);

// The same for this machine.
DnsInfo QueryDnsInfo();

// The host that the domain's own name resolves to is taken for its WINS server: one, or none.
std::vector<std::string> QueryWinsServers(const DnsInfo& dns);

// The servers to ask for NetBIOS names: the WINS servers or, without any, the DNS name servers.
std::vector<std::string> QueryNameServers(const DnsInfo& dns);

}  // namespace SmbSuppDetails
