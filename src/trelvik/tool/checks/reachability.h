#pragma once

#include "trelvik/tool/login.h"

// Whether the account's servers can be reached. Both checks log a line for each server.
namespace Tool {

// The role of the entry that stands for the REST API itself. Its host is a URL if the user typed
// one.
inline constexpr char kWebRole[] = "web";

// One address of a server.
struct Address {
  Sorn::UserHost Server;  // as the service lists it
  // In numbers or, where the proxy has been given it in place of an address, the server's name.
  // Empty: the name does not resolve.
  std::string Host;
  bool IsName = false;
  Common::Error Failure = {};  // the connection method's
};

struct Addresses {
  std::vector<Address> Reachable;
  std::vector<Address> Unreachable;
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
// Where a proxy reaches none of a server's addresses, it is given the name.
// Throws only when the proxy's name does not resolve.
Reachability CheckConnectionToStorageServers(const ServersVector& servers,
                                             const Network::HttpProxySettings& proxy);

// Says what to unblock. Then throws kServersUnreachable unless an address of each kind answered; it
// names all that failed, since by then the hints have left a small screen.
void RequireReachableServers(const Reachability& reachability,
                             const Network::HttpProxySettings& proxy);

// The servers of which no address answered or whose names do not resolve, and why. Empty if there
// is none. A bare IPv6 address that this machine has no way to is left out, if another server of
// its role answered.
Common::String NameBlockedServers(const Reachability& reachability,
                                  const Network::HttpProxySettings& proxy);

}  // namespace Tool
