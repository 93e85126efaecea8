#pragma once

#include <cstdint>
#include <string_view>

#include "trelvik/core/text/string.h"
#include "trelvik/network/sockets/proxy_settings.h"

// What the user is told about the way to a server, whichever client has tried it.
namespace Network {

// `servers`, such as "host:443", and the proxy if there is one.
Common::String DescribeRoute(std::string_view servers, const HttpProxySettings& proxy);

// A sentence on what to do about a proxy that has answered a CONNECT to `port` with `status`.
Common::String ExplainProxyRefusal(uint64_t status, uint32_t port);

}  // namespace Network
