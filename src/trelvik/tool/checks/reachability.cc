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

// How connecting to each address, as text, has ended. Empty for a host that has none.
using Outcomes = std::map<std::string, Common::Error>;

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

Outcomes CheckConnect(const Sorn::UserHost& server, const Network::HttpProxySettings& proxy) {
  const std::string name = NameToResolve(server);
  const std::vector<Socket::Address> addresses = ResolveAddress(name, server.Port);
  if (addresses.empty()) {
    Log(LOG_TAG, Logging::kError, "ERROR: Can't resolve %s", name.c_str());
    return {};
  }
  const auto method = proxy.Host.empty() ? Network::MakeDirectConnection()
                                         : Network::MakeOverHttpProxyConnection(proxy);
  Outcomes outcomes;
  for (const Socket::Address& address : addresses) {
    std::unique_ptr<Network::StreamSocket> stream;
    outcomes[address.ToString()] = method->ConnectTo(address, kConnectTimeoutMs, stream);
  }
  return outcomes;
}

const char* StatusText(const Outcomes& outcomes) {
  const auto connected = [](const auto& outcome) { return !outcome.second; };
  if (std::none_of(outcomes.begin(), outcomes.end(), connected)) return "FAILED";
  return std::all_of(outcomes.begin(), outcomes.end(), connected) ? "OK" : "passed with warnings";
}

void AdviseUnblocking(const char* kind, const std::vector<Address>& addresses) {
  for (const Address& address : addresses) {
    if (address.Numeric.empty()) continue;
    PrintTroubleShoot(Core::FormatString(
        "Can't connect to {2} server {0}:{1}. Please unblock {0}:{1} in firewall", address.Numeric,
        address.Server.Port, kind));
  }
}

Common::String NameFailures(const Reachability& reachability,
                            const Network::HttpProxySettings& proxy) {
  std::set<std::string> named;
  std::string servers;
  Common::String advice;
  for (const Addresses* kind : {&reachability.Storage, &reachability.Other}) {
    for (const auto& [server, numeric, proxy_status] : kind->Unreachable) {
      const std::string name = Network::JoinHostAndPort(NameToResolve(server), server.Port);
      if (named.insert(name).second) servers += (servers.empty() ? "" : ", ") + name;
      if (advice.empty() && proxy_status != 0) {
        advice = u'\n' + Network::ExplainProxyRefusal(proxy_status, server.Port);
      }
    }
  }
  return Core::FormatString(TEXT_SORN_API_ERROR_FAIL_TO_CONNECT_TO_RPC,
                            Network::DescribeRoute(servers, proxy)) +
         advice;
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
  Reachability reachability;
  for (const Sorn::UserHost& server : servers) {
    const std::string title =
        Core::FormatString("Check for {0}:{1} ({2})", server.Host, server.Port, server.Name);
    Log(LOG_TAG, kInformation, "%s", title.c_str());
    const Outcomes outcomes = CheckConnect(server, proxy);
    Log(LOG_TAG, kInformation, "%s...%s", title.c_str(), StatusText(outcomes));

    Addresses& kind = server.Name == kStorageRole ? reachability.Storage : reachability.Other;
    if (outcomes.empty()) kind.Unreachable.push_back({server, ""});
    for (const auto& [address, failure] : outcomes) {
      Log(LOG_TAG, kInformation, "\t%s %s", address.c_str(), failure ? "FAILED" : "OK");
      const uint64_t proxy_status = failure ? failure.Head()->GetNumber("proxyStatus") : 0;
      if (proxy_status != 0) Warn(LOG_TAG, Network::ExplainProxyRefusal(proxy_status, server.Port));
      (failure ? kind.Unreachable : kind.Reachable).push_back({server, address, proxy_status});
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
    throw Common::Error(LINE_TAG, kServersUnreachable, NameFailures(reachability, proxy));
  }
}

}  // namespace Tool
