#pragma once

#include "trelvik/tool/login.h"

// Whether the account's servers can be reached. Both checks log a line for each server.
namespace Tool {

// The role of the entry that stands for the REST API itself. Its host is a URL if the user typed
// one.
inline constexpr char kWebRole[] = "web";

// One entry for each address, with the role and port of its host.
struct Addresses {
  ServersVector Reachable;
  ServersVector Unreachable;
};

struct Reachability {
  Addresses Storage;
  Addresses Other;
};

// An HTTPS request to each server that speaks it, verified against the system's authorities. It
// only reports.
void CheckConnectionToServersusingSystemStore(const ServersVector& servers,
                                              const Network::HttpProxySettings& proxy);

// A TCP connection to each address of each server, one after the other and for up to 10 seconds.
// Throws only when the proxy's name does not resolve.
Reachability CheckConnectionToStorageServers(const ServersVector& servers,
                                             const Network::HttpProxySettings& proxy);

// Says what to unblock. Then throws kServersUnreachable unless an address of each kind answered.
void RequireReachableServers(const Reachability& reachability);

}  // namespace Tool
