#pragma once

#include <memory>

#include "trelvik/network/http/transport.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace Tool {

// Transports that trust the operating system's authorities, and not the program's bundle.
std::unique_ptr<Http::TransportFactory> GetFactoryWithSystemCert(
    const Network::HttpProxySettings& proxy);

// Asks the server for its URL through such a transport, without authentication. Throws when the
// transfer fails, and for a status above 399.
void ConnectToServerUsingSystemCAStore(const Http::ServerAddress& server,
                                       const Network::HttpProxySettings& proxy);

}  // namespace Tool
