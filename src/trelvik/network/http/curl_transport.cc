#include "trelvik/network/http/curl_transport.h"

#include "trelvik/network/http/request_scope.h"

namespace Http::Curl {
namespace {

using CurlDetails::Method;
using CurlDetails::RequestScope;
using CurlDetails::TransportState;

class TransportWithSharedCaches final : public Transport {
 public:
  TransportWithSharedCaches(const ServerAddress& server, const Common::Credentials& credentials,
                            const IdpToken::TokenInfo& token,
                            std::shared_ptr<GlobalOptions> options, RequestHook hook)
      : state_(new TransportState{server, credentials, token, std::move(options)}),
        hook_(std::move(hook)) {}

  TransportResult Head(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Head, request);
  }
  TransportResult Get(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Get, request);
  }
  TransportResult Post(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Post, request);
  }
  TransportResult PostFile(const TransportRequest& request, const FileToUpload& file) override {
    return PrepareAndPerformRequest(Method::Post, request, &file);
  }
  TransportResult Put(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Put, request);
  }
  TransportResult Delete(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Delete, request);
  }
  TransportResult Patch(const TransportRequest& request) override {
    return PrepareAndPerformRequest(Method::Patch, request);
  }

 private:
  TransportResult PrepareAndPerformRequest(Method method, const TransportRequest& request,
                                           const FileToUpload* file = nullptr) {
    std::shared_ptr<RequestScope> scope;
    try {
      scope = std::make_shared<RequestScope>(state_, method, request, file);
    } catch (const Common::Error& error) {
      if (!request.OnCompletion) throw;
      request.OnCompletion(error, {});
      return {.Status = TransportResult::kDeliveredToCallback};
    }
    if (!hook_ || !request.OnCompletion) return scope->Perform();
    hook_(std::move(scope));
    return {.Status = TransportResult::kDeliveredToCallback};
  }

  const std::shared_ptr<TransportState> state_;
  const RequestHook hook_;
};

}  // namespace

std::unique_ptr<Transport> TransportFactory::Create(const ServerAddress& server,
                                                    const Common::Credentials& credentials) const {
  return std::make_unique<TransportWithSharedCaches>(server, credentials, IdpToken::TokenInfo(),
                                                     options_, nullptr);
}

std::unique_ptr<Transport> TransportFactory::Create(const ServerAddress& server,
                                                    const IdpToken::TokenInfo& token) const {
  return CreateTransportWithSharedCaches(server, token, options_, nullptr);
}

std::unique_ptr<Transport> CreateTransportWithSharedCaches(const ServerAddress& server,
                                                           const IdpToken::TokenInfo& token,
                                                           std::shared_ptr<GlobalOptions> options,
                                                           RequestHook hook) {
  return std::make_unique<TransportWithSharedCaches>(server, Common::Credentials(), token,
                                                     std::move(options), std::move(hook));
}

}  // namespace Http::Curl
