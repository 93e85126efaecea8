#include "trelvik/tool/checks/reachability.h"

#include <algorithm>
#include <map>

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/errors.h"
#include "trelvik/tool/system_trust.h"

namespace Tool {
namespace {

using Logging::kInformation;

constexpr char kStorageRole[] = "storage";
constexpr char kBackupServerRole[] = "backup_server";
constexpr uint32_t kConnectTimeoutMs = 10'000;

// Whether each address, as text, has accepted a connection. Empty for a host that has none.
using Outcomes = std::map<std::string, bool>;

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
  if (server.Name != kWebRole) return server.Host;
  const std::string url = Sorn::FixUri(server.Host);
  std::string_view host = std::string_view(url).substr(url.find("://") + 3);
  host = host.substr(0, host.find_first_of("/\\?#"));
  if (host.starts_with('[')) return Network::WithoutBrackets(host.substr(0, host.find(']') + 1));
  const bool has_port = std::count(host.begin(), host.end(), ':') == 1;
  return std::string(has_port ? host.substr(0, host.find(':')) : host);
}

Outcomes CheckConnect(const Sorn::UserHost& server, const Network::HttpProxySettings& proxy) {
  const std::vector<Socket::Address> addresses = ResolveAddress(NameToResolve(server), server.Port);
  if (addresses.empty()) {
    Log(LOG_TAG, Logging::kError, "ERROR: Can't resolve %s", server.Host.c_str());
    return {};
  }
  const auto method = proxy.Host.empty() ? Network::MakeDirectConnection()
                                         : Network::MakeOverHttpProxyConnection(proxy);
  Outcomes outcomes;
  for (const Socket::Address& address : addresses) {
    std::unique_ptr<Network::StreamSocket> stream;
    outcomes[address.ToString()] = !method->ConnectTo(address, kConnectTimeoutMs, stream) && stream;
  }
  return outcomes;
}

const char* StatusText(const Outcomes& outcomes) {
  const auto connected = [](const auto& outcome) { return outcome.second; };
  if (std::none_of(outcomes.begin(), outcomes.end(), connected)) return "FAILED";
  return std::all_of(outcomes.begin(), outcomes.end(), connected) ? "OK" : "passed with warnings";
}

void AdviseUnblocking(const char* kind, const ServersVector& addresses) {
  for (const Sorn::UserHost& address : addresses) {
    PrintTroubleShoot(Core::FormatString(
        "Can't connect to {2} server {0}:{1}. Please unblock {0}:{1} in firewall", address.Host,
        address.Port, kind));
  }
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
    for (const auto& [address, connected] : outcomes) {
      Log(LOG_TAG, kInformation, "\t%s %s", address.c_str(), connected ? "OK" : "FAILED");
      (connected ? kind.Reachable : kind.Unreachable)
          .push_back({address, server.Name, server.Port});
    }
  }
  return reachability;
}

void RequireReachableServers(const Reachability& reachability) {
  AdviseUnblocking("storage", reachability.Storage.Unreachable);
  AdviseUnblocking("rpc", reachability.Other.Unreachable);
  if (reachability.Storage.Reachable.empty() || reachability.Other.Reachable.empty()) {
    throw Common::Error(LINE_TAG, kServersUnreachable, TEXT_SORN_API_ERROR_FAIL_TO_CONNECT_TO_RPC);
  }
}

}  // namespace Tool
