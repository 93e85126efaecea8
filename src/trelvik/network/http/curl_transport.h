#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "trelvik/network/http/global_options.h"
#include "trelvik/network/http/transport.h"

// Transports over libcurl. A request may take 20 seconds to connect and 120 in all, and its answer
// may have 64 MiB; one that began with https follows redirects to https only. Each is logged on the
// channel "curl".
namespace Http::Curl {

namespace CurlDetails {
class RequestScope;
}  // namespace CurlDetails

class TransportFactory final : public Http::TransportFactory {
 public:
  explicit TransportFactory(std::shared_ptr<GlobalOptions> options)
      : options_(std::move(options)) {}

  std::unique_ptr<Transport> Create(const ServerAddress& server,
                                    const Common::Credentials& credentials) const override;
  std::unique_ptr<Transport> Create(const ServerAddress& server,
                                    const IdpToken::TokenInfo& token) const override;

 private:
  std::shared_ptr<GlobalOptions> options_;
};

// Takes over the prepared requests that have a completion callback, and calls their Perform
// (request_scope.h) when and where it likes.
using RequestHook = std::function<void(std::shared_ptr<CurlDetails::RequestScope> request)>;

// A transport that sends a token. Options and hook may be empty.
std::unique_ptr<Transport> CreateTransportWithSharedCaches(const ServerAddress& server,
                                                           const IdpToken::TokenInfo& token,
                                                           std::shared_ptr<GlobalOptions> options,
                                                           RequestHook hook);

}  // namespace Http::Curl
