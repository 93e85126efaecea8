#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/core/text/string.h"
#include "trelvik/network/sockets/proxy_settings.h"

// What the user is told about the way to a server, whichever client has tried it.
namespace Network {

// `servers`, such as "host:443", and the proxy if there is one.
Common::String DescribeRoute(std::string_view servers, const HttpProxySettings& proxy);

// A sentence on what to do about a proxy that has answered a CONNECT to `port` with `status`.
Common::String ExplainProxyRefusal(uint64_t status, uint32_t port);

// A sentence on why connecting to the proxy or, without one, to `target`, such as "host:443", has
// ended with this errno.
Common::String ExplainNoConnection(int error, std::string_view target,
                                   const HttpProxySettings& proxy);

// A sentence on why a connection method has not reached `target`, such as "host:443", at `port`.
// Without a failure, its name did not even resolve.
Common::String ExplainFailure(const Common::Error& failure, std::string_view target, uint32_t port,
                              const HttpProxySettings& proxy);

// The same for a name that has not been resolved: the proxy's or, without one, a server's.
Common::String ExplainUnresolved(std::string_view name, const HttpProxySettings& proxy);

// A sentence on a TLS handshake that has ended with `met` or, if that is empty, had no answer.
Common::String ExplainFailedHandshake(std::string_view met);

// A sentence on the addresses of a name that could not be reached, where they tell why: it leads to
// this machine itself or, `lacks_route`, to IPv6 alone. Else empty.
Common::String ExplainAddresses(const std::string& name, bool lacks_route);

// Whether a connection method has failed for a reason of this machine's own (own_failure.h).
bool HasOwnFailure(const Common::Error& failure);

}  // namespace Network
