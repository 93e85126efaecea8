#pragma once

#include <memory>
#include <string>

#include "trelvik/core/error.h"
#include "trelvik/network/account/envelope.h"
#include "trelvik/network/http/transport.h"

namespace Backup {

// The log channel of the account client.
inline constexpr char LoggingChannelID[] = "backup-api";

// One call of the account server, carried over HTTP.
namespace Online {

class ResponseDeserializer;

class Request {
 public:
  virtual ~Request() = default;

  // Posts the request and, for a status below 300, has `response` parse the answer. Returns
  // kCannotConnectToServer, kBadCredentials, kStorageNotAvailable, kRequestFailed or the parser's
  // error; what the answer's own status says is left to the caller.
  [[nodiscard]] virtual Common::Error Perform(ResponseDeserializer& response) const = 0;
};

class RequestFactory {
 public:
  virtual ~RequestFactory() = default;

  // The signed request. It may outlive the factory.
  virtual std::unique_ptr<Request> CreateRequest(const std::string& action,
                                                 const RequestDataSet& data) const = 0;
};

// Its requests go to `uri_path` on the transport's server.
std::unique_ptr<RequestFactory> CreateRequestFactory(std::unique_ptr<Http::Transport> transport,
                                                     std::string uri_path);

}  // namespace Online
}  // namespace Backup
