#include "trelvik/network/smb/name_servers.h"

#include <unistd.h>

#include <cstdio>

#include "trelvik/network/sockets/address.h"

namespace LinuxEx {

std::optional<std::string> GetIpByName(const std::string& name) {
  const auto addresses = ResolveAddress(name, 0, {.SocketType = 0}, NameFallback::None);
  if (addresses.empty()) return std::nullopt;
  std::string text = addresses.front().ToString();
  if (text.empty()) return std::nullopt;
  return text;
}

}  // namespace LinuxEx

namespace SmbSuppDetails {
namespace {

constexpr char kResolverConfiguration[] = "/etc/resolv.conf";
constexpr size_t kLineSize = 1024;
constexpr size_t kMaxHostNameLength = 255;

DnsInfo ReadConfiguration(const std::string& path) {
  DnsInfo dns;
  FILE* const file = std::fopen(path.c_str(), "re");
  if (file == nullptr) return dns;
  char line[kLineSize];
  char value[kLineSize];  // a part of a line always fits
  while (std::fgets(line, sizeof line, file) != nullptr) {
    if (std::sscanf(line, "nameserver %s", value) == 1) {
      dns.Servers.emplace_back(value);
    } else if (std::sscanf(line, "domain %s", value) == 1) {
      dns.Domain = value;
    }
  }
  std::fclose(file);
  return dns;
}

std::string OwnHostName() {
  char name[kMaxHostNameLength + 1] = {};
  return gethostname(name, kMaxHostNameLength) == 0 ? name : "";
}

}  // namespace

DnsInfo ReadDnsInfo(const std::string& path, std::string_view host_name) {
  DnsInfo dns = ReadConfiguration(path);
  const size_t dot = host_name.find('.');
  if (dns.Domain.empty() && dot != std::string_view::npos) dns.Domain = host_name.substr(dot + 1);
  return dns;
}

DnsInfo QueryDnsInfo() { return ReadDnsInfo(kResolverConfiguration, OwnHostName()); }

std::vector<std::string> QueryWinsServers(const DnsInfo& dns) {
  const std::optional<std::string> address = LinuxEx::GetIpByName(dns.Domain);
  if (!address) return {};
  return {*address};
}

std::vector<std::string> QueryNameServers(const DnsInfo& dns) {
  const std::vector<std::string> wins_servers = QueryWinsServers(dns);
  return wins_servers.empty() ? dns.Servers : wins_servers;
}

}  // namespace SmbSuppDetails
