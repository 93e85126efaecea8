#include "trelvik/tool/checks/reachability.h"

#include <algorithm>
#include <map>
#include <set>

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/network/sockets/route_text.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/errors.h"
#include "trelvik/tool/system_trust.h"

namespace Tool {
namespace {

using Logging::kInformation;

constexpr char kStorageRole[] = "storage";
constexpr char kBackupServerRole[] = "backup_server";
constexpr uint32_t kConnectTimeoutMs = 10'000;

bool AnswersOverHttps(const Sorn::UserHost& server, const Network::HttpProxySettings& proxy) {
  try {
    ConnectToServerUsingSystemCAStore({GetServerAddress(server.Host).Url, server.Port}, proxy);
    return true;
  } catch (const Common::Error& error) {
    Logging::LogError(Logging::kDebug, error);
    return false;
  }
}

std::string NameToResolve(const Sorn::UserHost& server) {
  return server.Name == kWebRole ? Network::HostOfUrl(Sorn::FixUri(server.Host)) : server.Host;
}

// The REST API on this machine is asked directly (http/global_options.h); all others are not.
Network::HttpProxySettings ProxyTo(const Sorn::UserHost& server,
                                   const Network::HttpProxySettings& proxy) {
  const bool direct = server.Name == kWebRole && Network::IsThisMachine(NameToResolve(server));
  return direct ? Network::HttpProxySettings() : proxy;
}

// In the order of their texts. Empty for a server without any.
std::vector<Address> ConnectToEach(const Sorn::UserHost& server,
                                   const std::vector<Socket::Address>& addresses,
                                   const Network::ConnectionEstablishmentMethod& method) {
  std::map<std::string, Common::Error> outcomes;
  for (const Socket::Address& address : addresses) {
    std::unique_ptr<Network::StreamSocket> stream;
    outcomes[address.ToString()] = method.ConnectTo(address, kConnectTimeoutMs, stream);
  }
  std::vector<Address> results;
  for (const auto& [host, failure] : outcomes) results.push_back({server, host, false, failure});
  return results;
}

bool IsReached(const Address& address) { return !address.Failure; }

std::vector<Address> CheckConnect(const Sorn::UserHost& server, bool has_proxy,
                                  const Network::ConnectionEstablishmentMethod& method) {
  const std::string name = NameToResolve(server);
  const std::vector<Socket::Address> addresses = ResolveAddress(name, server.Port);
  if (addresses.empty() && !has_proxy) {
    Log(LOG_TAG, Logging::kError, "ERROR: Can't resolve %s", name.c_str());
    return {};
  }
  std::vector<Address> results = ConnectToEach(server, addresses, method);
  const bool is_numeric = results.size() == 1 && results.front().Host == name;
  if (!has_proxy || is_numeric || std::any_of(results.begin(), results.end(), IsReached)) {
    return results;
  }
  // The proxy may be the only one that can resolve the name, or let no bare address through.
  std::unique_ptr<Network::StreamSocket> stream;
  const Common::Error failure = method.ConnectTo(name, server.Port, kConnectTimeoutMs, stream);
  if (!failure || results.empty()) return {{server, name, true, failure}};
  for (Address& address : results) address.Failure = failure;
  return results;
}

const char* StatusText(const std::vector<Address>& addresses) {
  if (std::none_of(addresses.begin(), addresses.end(), IsReached)) return "FAILED";
  return std::all_of(addresses.begin(), addresses.end(), IsReached) ? "OK" : "passed with warnings";
}

// `target` is the address with its port, or whatever else has failed for the same reason.
Common::String Explain(const Address& address, std::string_view target,
                       const Network::HttpProxySettings& proxy) {
  const Network::HttpProxySettings proxy_to_it = ProxyTo(address.Server, proxy);
  if (proxy_to_it.Host.empty() && address.Failure) {
    const Common::String misled = Network::ExplainAddresses(
        NameToResolve(address.Server), Network::HasOwnFailure(address.Failure));
    if (!misled.empty()) return misled;
  }
  return Network::ExplainFailure(address.Failure, target, address.Server.Port, proxy_to_it);
}

bool CanBeUnblocked(const Address& address) {
  return !address.IsName && !Network::HasOwnFailure(address.Failure);
}

void AdviseUnblocking(const char* kind, const std::vector<Address>& addresses) {
  for (const Address& address : addresses) {
    if (address.Host.empty() || !CanBeUnblocked(address)) continue;
    PrintTroubleShoot(Core::FormatString(
        "Can't connect to {2} server {0}:{1}. Please unblock {0}:{1} in firewall", address.Host,
        address.Server.Port, kind));
  }
}

// The servers that have failed for one and the same reason.
struct Failures {
  Common::String Reason;  // with no server in it
  Address First;
  std::string Servers;
};

void AddOnce(std::string& list, const std::string& server) {
  const std::string separator = ", ";
  if ((separator + list + separator).find(separator + server + separator) != list.npos) return;
  list += (list.empty() ? "" : separator) + server;
}

std::string NameWithPort(const Sorn::UserHost& server) {
  return Network::JoinHostAndPort(NameToResolve(server), server.Port);
}

// Also with the address that was tried, since a name may have been looked up wrongly.
std::string NameWithAddress(const Address& address) {
  const bool has_address = !address.Host.empty() && !address.IsName;
  const std::string server = NameWithPort(address.Server);
  return has_address && address.Host != NameToResolve(address.Server)
             ? server + " (" + address.Host + ")"
             : server;
}

std::vector<Address> AllUnreachable(const Reachability& reachability) {
  std::vector<Address> all = reachability.Storage.Unreachable;
  const std::vector<Address>& other = reachability.Other.Unreachable;
  all.insert(all.end(), other.begin(), other.end());
  return all;
}

// `text` with the servers in it, and below it why they have failed.
Common::String NameFailures(TextFromMessageFile text, const std::vector<Address>& failed,
                            const Network::HttpProxySettings& proxy) {
  std::string servers;
  std::vector<Failures> kinds;
  for (const Address& address : failed) {
    const std::string server = NameWithPort(address.Server);
    const Common::String reason = Explain(address, {}, proxy);
    auto kind = std::find_if(kinds.begin(), kinds.end(),
                             [&](const Failures& known) { return known.Reason == reason; });
    if (kind == kinds.end()) kind = kinds.insert(kind, {reason, address, ""});
    AddOnce(kind->Servers, NameWithAddress(address));
    AddOnce(servers, server);
  }
  Common::String report = Core::FormatString(text, Network::DescribeRoute(servers, proxy));
  for (const auto& [reason, first, names] : kinds) {
    report += u'\n' + Explain(first, names, proxy);
  }
  return report;
}

// A service that lists its servers by address lists them for both families, of which many a healthy
// machine has only one.
bool IsSpareIpv6(const Address& address, const Reachability& reachability) {
  const bool is_bare_ipv6 =
      address.Host == NameToResolve(address.Server) && address.Host.find(':') != std::string::npos;
  if (!is_bare_ipv6 || !Network::HasOwnFailure(address.Failure)) return false;
  const Addresses& kind =
      address.Server.Name == kStorageRole ? reachability.Storage : reachability.Other;
  return std::any_of(kind.Reachable.begin(), kind.Reachable.end(), [&](const Address& other) {
    return other.Server.Name == address.Server.Name;
  });
}

}  // namespace

void CheckConnectionToServersusingSystemStore(const ServersVector& servers,
                                              const Network::HttpProxySettings& proxy) {
  for (const Sorn::UserHost& server : servers) {
    if (server.Name == kStorageRole || server.Name == kBackupServerRole) continue;
    const bool answers = AnswersOverHttps(server, proxy);
    Log(LOG_TAG, kInformation, "Check connection to %s:%u  using system certificate store...%s",
        server.Host.c_str(), server.Port, answers ? "OK" : "failed");
  }
}

Reachability CheckConnectionToStorageServers(const ServersVector& servers,
                                             const Network::HttpProxySettings& proxy) {
  const auto direct = Network::MakeDirectConnection();
  const auto tunnel = proxy.Host.empty() ? nullptr : Network::MakeOverHttpProxyConnection(proxy);
  Reachability reachability;
  for (const Sorn::UserHost& server : servers) {
    const std::string title =
        Core::FormatString("Check for {0}:{1} ({2})", server.Host, server.Port, server.Name);
    Log(LOG_TAG, kInformation, "%s", title.c_str());
    const bool has_proxy = !ProxyTo(server, proxy).Host.empty();
    const std::vector<Address> addresses =
        CheckConnect(server, has_proxy, has_proxy ? *tunnel : *direct);
    Log(LOG_TAG, kInformation, "%s...%s", title.c_str(), StatusText(addresses));

    Addresses& kind = server.Name == kStorageRole ? reachability.Storage : reachability.Other;
    if (addresses.empty()) kind.Unreachable.push_back({server, ""});
    Common::String told;
    for (const Address& address : addresses) {
      const bool reached = IsReached(address);
      Log(LOG_TAG, kInformation, "\t%s %s", address.Host.c_str(), reached ? "OK" : "FAILED");
      (reached ? kind.Reachable : kind.Unreachable).push_back(address);
      if (reached) continue;
      const std::string target = Network::JoinHostAndPort(address.Host, server.Port);
      Common::String reason = Explain(address, target, proxy);
      if (reason != told) Warn(LOG_TAG, reason);
      told = std::move(reason);
    }
  }
  return reachability;
}

void RequireReachableServers(const Reachability& reachability,
                             const Network::HttpProxySettings& proxy) {
  const auto& [storage, other] = reachability;
  AdviseUnblocking("storage", storage.Unreachable);
  AdviseUnblocking("rpc", other.Unreachable);
  if (storage.Reachable.empty() && storage.Unreachable.empty()) {
    throw Common::Error(LINE_TAG, kServersUnreachable, TEXT_TOOL_NO_STORAGE_LISTED);
  }
  if (storage.Reachable.empty() || other.Reachable.empty()) {
    throw Common::Error(LINE_TAG, kServersUnreachable,
                        NameFailures(TEXT_SORN_API_ERROR_FAIL_TO_CONNECT_TO_RPC,
                                     AllUnreachable(reachability), proxy));
  }
}

Common::String NameBlockedServers(const Reachability& reachability,
                                  const Network::HttpProxySettings& proxy) {
  std::set<std::string> reached;
  for (const Addresses* role : {&reachability.Storage, &reachability.Other}) {
    for (const Address& address : role->Reachable) reached.insert(NameWithPort(address.Server));
  }
  std::vector<Address> blocked = AllUnreachable(reachability);
  std::erase_if(blocked, [&](const Address& address) {
    return reached.contains(NameWithPort(address.Server)) || IsSpareIpv6(address, reachability);
  });
  return blocked.empty() ? Common::String()
                         : NameFailures(TEXT_TOOL_SERVERS_BLOCKED, blocked, proxy);
}

}  // namespace Tool
