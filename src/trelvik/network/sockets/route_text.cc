#include "trelvik/network/sockets/route_text.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "platform/trusted_variable.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/network/sockets/own_failure.h"

namespace Network {
namespace {

TextFromMessageFile TextForOwnFailure(int error) {
  switch (error) {
    case EMFILE:
    case ENFILE:
      return TEXT_NETWORK_NO_DESCRIPTORS;
    case ENOMEM:
    case ENOBUFS:
      return TEXT_NETWORK_NO_MEMORY;
    case EACCES:
    case EPERM:
      return TEXT_NETWORK_FORBIDDEN;
    case EADDRNOTAVAIL:
      return TEXT_NETWORK_NO_SOURCE;
    default:
      return TEXT_NETWORK_NO_ROUTE;
  }
}

// What DNS filters give for a blocked name. The rest of 127.0.0.0/8 is given on purpose.
bool IsOwnAddress(const Socket::Address& address) {
  const std::string text = address.ToString();
  return text == "0.0.0.0" || text == "127.0.0.1" || text == "::" || text == "::1";
}

// For whoever has tried the direct way in vain although the environment names a proxy.
Common::String HintAtProxy(const HttpProxySettings& proxy) {
  if (!proxy.Host.empty()) return {};
  for (const char* name : {"https_proxy", "HTTPS_PROXY", "http_proxy", "HTTP_PROXY"}) {
    const char* value = Platform::TrustedVariable(name);
    if (value != nullptr && *value != '\0') {
      return u' ' + Core::FormatString(TEXT_NETWORK_TRY_PROXY, name);
    }
  }
  return {};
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
  constexpr uint64_t kUnauthorized = 401;  // tinyproxy's answer to a wrong password
  constexpr uint64_t kProxyAuthenticationRequired = 407;
  constexpr uint64_t kNotFound = 404;  // of some proxies that find no such host
  constexpr uint64_t kFirstServerError = 500;
  constexpr uint64_t kNotImplemented = 501;  // of a web server that is no proxy
  if (status == kProxyAuthenticationRequired || status == kUnauthorized) {
    return Core::FormatString(TEXT_NETWORK_PROXY_WANTS_LOGIN, status);
  }
  const bool refuses =
      status == kNotImplemented || (status < kFirstServerError && status != kNotFound);
  return Core::FormatString(
      refuses ? TEXT_NETWORK_PROXY_REFUSES_TUNNEL : TEXT_NETWORK_PROXY_CANNOT_REACH, status, port);
}

Common::String ExplainNoConnection(int error, std::string_view target,
                                   const HttpProxySettings& proxy) {
  const Common::String peer =
      proxy.Host.empty()
          ? Common::ConvertFromUtf8(target)
          : Core::FormatString(TEXT_NETWORK_PROXY_AT, JoinHostAndPort(proxy.Host, proxy.Port));
  const auto fail_on_the_way = [&](TextFromMessageFile text) {
    return Core::FormatString(text, peer) + HintAtProxy(proxy);
  };
  if (error == ECONNREFUSED) return fail_on_the_way(TEXT_NETWORK_REFUSED);
  if (error == ETIMEDOUT) return fail_on_the_way(TEXT_NETWORK_NO_ANSWER);
  if (error == EHOSTUNREACH) return fail_on_the_way(TEXT_NETWORK_REJECTED);
  return Core::FormatString(
      IsOwnFailure(error) ? TextForOwnFailure(error) : TEXT_NETWORK_CANNOT_CONNECT, peer,
      std::generic_category().message(error));
}

Common::String ExplainUnresolved(std::string_view name, const HttpProxySettings& proxy) {
  const int error = FindOwnFailureToResolve();
  if (error == 0) return Core::FormatString(TEXT_NETWORK_CANNOT_RESOLVE, name) + HintAtProxy(proxy);
  if (error == ENETUNREACH) return Core::FormatString(TEXT_NETWORK_OFFLINE, name);
  return ExplainNoConnection(error, name, {});
}

Common::String ExplainFailure(const Common::Error& failure, std::string_view target, uint32_t port,
                              const HttpProxySettings& proxy) {
  if (!failure) return ExplainUnresolved(target, proxy);
  if (const int status = GetNumber(failure, "proxyStatus")) {
    return ExplainProxyRefusal(status, port);
  }
  const int error = GetNumber(failure, "connectError");
  return error != 0 ? ExplainNoConnection(error, target, proxy)
                    : Core::FormatString(TEXT_NETWORK_PROXY_IS_SILENT);
}

Common::String ExplainFailedHandshake(std::string_view met) {
  return met.empty() ? Core::FormatString(TEXT_NETWORK_TLS_IS_SILENT)
                     : Core::FormatString(TEXT_NETWORK_TLS_FAILED, met);
}

Common::String ExplainAddresses(const std::string& name, bool lacks_route) {
  const auto addresses = ResolveAddress(name, 0, {}, NameFallback::None);
  if (addresses.empty() || IsThisMachine(name)) return {};
  const std::string first = addresses.front().ToString();
  if (first == name) return {};
  if (std::all_of(addresses.begin(), addresses.end(), IsOwnAddress)) {
    return Core::FormatString(TEXT_NETWORK_LEADS_HERE, name, first);
  }
  const auto is_ipv6 = [](const Socket::Address& each) {
    return each.Storage.ss_family == AF_INET6;
  };
  if (!lacks_route || !std::all_of(addresses.begin(), addresses.end(), is_ipv6)) return {};
  return Core::FormatString(TEXT_NETWORK_ONLY_IPV6, name);
}

bool HasOwnFailure(const Common::Error& failure) {
  return failure && IsOwnFailure(GetNumber(failure, "connectError"));
}

}  // namespace Network
