#include "trelvik/network/sockets/route_text.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/sockets/host_text.h"

namespace Network {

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

}  // namespace Network
