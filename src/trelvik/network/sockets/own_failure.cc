#include "trelvik/network/sockets/own_failure.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

#include <array>
#include <cerrno>
#include <memory>

#include "platform/sockets.h"

namespace Network {
namespace {

bool LeadsOut(const ifaddrs& interface) {
  // One whose cable is unplugged is up, and keeps its address, but does not run.
  constexpr unsigned kConnected = IFF_UP | IFF_RUNNING;
  if (interface.ifa_addr == nullptr || (interface.ifa_flags & kConnected) != kConnected ||
      (interface.ifa_flags & IFF_LOOPBACK) != 0) {
    return false;
  }
  // An IPv6 interface gives itself an address for its own link, whether or not there is a network.
  if (interface.ifa_addr->sa_family == AF_INET6) {
    const auto* address = reinterpret_cast<const sockaddr_in6*>(interface.ifa_addr);
    return !IN6_IS_ADDR_LINKLOCAL(&address->sin6_addr);
  }
  return interface.ifa_addr->sa_family == AF_INET;
}

bool HasNetwork() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return true;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> interfaces(first, freeifaddrs);
  for (const ifaddrs* each = first; each != nullptr; each = each->ifa_next) {
    if (LeadsOut(*each)) return true;
  }
  return false;
}

}  // namespace

bool IsOutOfResources(int error) {
  return error == EMFILE || error == ENFILE || error == ENOMEM || error == ENOBUFS;
}

bool IsOwnFailure(int error) {
  switch (error) {
    case EACCES:
    case EPERM:
    case ENETUNREACH:
    case ENETDOWN:
    case EADDRNOTAVAIL:
    case EAFNOSUPPORT:
      return true;
    default:
      return IsOutOfResources(error);
  }
}

int AsOwnFailure(int error) {
  // What routes of the kinds "unreachable" and "blackhole" give.
  return error == EHOSTUNREACH || error == EINVAL ? ENETUNREACH : error;
}

int AsFailureOnTheWay(int error) { return IsOwnFailure(error) ? EHOSTUNREACH : error; }

int FindOwnFailure(const sockaddr* address, socklen_t length) {
  const Platform::UniqueFd probe = Platform::OpenSocket(address->sa_family, SOCK_DGRAM, 0);
  // Who may not have a datagram socket may still have a connection.
  if (!probe) return errno == EACCES || errno == EPERM ? 0 : errno;
  // To connect it only chooses a route.
  return connect(probe.Get(), address, length) == 0 ? 0 : AsOwnFailure(errno);
}

int FindOwnFailureToResolve() {
  // The resolver has several open at a time.
  std::array<Platform::UniqueFd, 4> probes;
  for (Platform::UniqueFd& probe : probes) {
    probe = Platform::OpenSocket(AF_INET, SOCK_DGRAM, 0);
    if (!probe && errno != EAFNOSUPPORT) return errno;
  }
  return HasNetwork() ? 0 : ENETUNREACH;
}

}  // namespace Network
