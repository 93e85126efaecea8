#include "trelvik/network/sockets/route_text.h"

#include <cerrno>
#include <system_error>

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/sockets/host_text.h"

namespace Network {
namespace {

bool IsNoRoute(int error) {
  return error == ENETUNREACH || error == EADDRNOTAVAIL || error == EAFNOSUPPORT;
}

int GetNumber(const Common::Error& failure, std::string_view field) {
  return static_cast<int>(failure.Head()->GetNumber(field));
}

}  // namespace

Common::String DescribeRoute(std::string_view servers, const HttpProxySettings& proxy) {
  if (proxy.Host.empty()) return Common::ConvertFromUtf8(servers);
  return Core::FormatString(TEXT_NETWORK_THROUGH_PROXY, servers,
                            JoinHostAndPort(proxy.Host, proxy.Port));
}

Common::String ExplainProxyRefusal(uint64_t status, uint32_t port) {
  constexpr uint64_t kProxyAuthenticationRequired = 407;
  constexpr uint64_t kFirstServerError = 500;
  if (status == kProxyAuthenticationRequired) {
    return Core::FormatString(TEXT_NETWORK_PROXY_WANTS_LOGIN);
  }
  return Core::FormatString(status < kFirstServerError ? TEXT_NETWORK_PROXY_REFUSES_TUNNEL
                                                       : TEXT_NETWORK_PROXY_CANNOT_REACH,
                            status, port);
}

Common::String ExplainNoConnection(int error, std::string_view target,
                                   const HttpProxySettings& proxy) {
  const Common::String peer =
      proxy.Host.empty()
          ? Common::ConvertFromUtf8(target)
          : Core::FormatString(TEXT_NETWORK_PROXY_AT, JoinHostAndPort(proxy.Host, proxy.Port));
  if (error == ECONNREFUSED) return Core::FormatString(TEXT_NETWORK_REFUSED, peer);
  if (error == ETIMEDOUT) return Core::FormatString(TEXT_NETWORK_NO_ANSWER, peer);
  if (error == EHOSTUNREACH || error == EACCES || error == EPERM) {
    return Core::FormatString(TEXT_NETWORK_REJECTED, peer);
  }
  if (IsNoRoute(error)) return Core::FormatString(TEXT_NETWORK_NO_ROUTE, peer);
  return Core::FormatString(TEXT_NETWORK_CANNOT_CONNECT, peer,
                            std::generic_category().message(error));
}

Common::String ExplainFailure(const Common::Error& failure, std::string_view target, uint32_t port,
                              const HttpProxySettings& proxy) {
  if (!failure) return Core::FormatString(TEXT_NETWORK_CANNOT_RESOLVE, target);
  if (const int status = GetNumber(failure, "proxyStatus")) {
    return ExplainProxyRefusal(status, port);
  }
  const int error = GetNumber(failure, "connectError");
  return error != 0 ? ExplainNoConnection(error, target, proxy)
                    : Core::FormatString(TEXT_NETWORK_PROXY_IS_SILENT);
}

bool HasNoRoute(const Common::Error& failure) {
  return failure && IsNoRoute(GetNumber(failure, "connectError"));
}

}  // namespace Network
