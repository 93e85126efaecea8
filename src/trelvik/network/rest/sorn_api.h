#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trelvik/network/http/transport.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace Sorn {

// One server that an account uses.
struct UserHost {
  std::string Host;  // a name or an address
  std::string Name;  // the server's role, such as "storage"
  uint32_t Port = 0;

  bool operator==(const UserHost&) const = default;
};

// The client of the service's REST API (docs/service-protocols.md), for one thread at a time. It
// keeps the cookie of its login, and sends it with every later request.
//
// The operations throw the transport's errors, those of CheckCode, and kJsonParseError (errors.h).
class SornApi {
 public:
  // The server is verified against the PEM file `ca_path` alone; `proxy` may be null. The requests
  // carry no identity, Basic credentials, or the token. The last form prints "token mode".
  SornApi(const Http::ServerAddress& server, const std::string& ca_path,
          const Network::HttpProxySettings* proxy);
  SornApi(const Http::ServerAddress& server, const Common::Credentials& credentials,
          const std::string& ca_path, const Network::HttpProxySettings* proxy);
  SornApi(const Http::ServerAddress& server, const Http::IdpToken::TokenInfo& token,
          const std::string& ca_path, const Network::HttpProxySettings* proxy);
  explicit SornApi(std::unique_ptr<Http::Transport> transport);
  ~SornApi();

  // The URL, with its scheme, of the data centre that serves the login. Throws kUnexpectedResponse
  // when the answer names none.
  std::string GetRegionalServer(const std::string& login);

  // Exchanges a registration token for an access token.
  Http::IdpToken::TokenInfo GetJWTTokenFromRegToken(const std::string& registration_token);

  // Tries the client's credentials, and tells whether the account also wants a one-time code. No
  // status is an error here: a wrong password shows at the next request.
  bool IsTOTPEnabled();

  // Logs in with a second factor. Throws kInvalidOneTimeCode, or kUnexpectedResponse when the
  // answer says neither yes nor no.
  void SendTOTP(const std::string& code, const Common::Credentials& credentials);

  // The servers of the account that is logged in, in the service's order. Their texts are
  // fit to be shown: a control character has become a '?'.
  std::vector<UserHost> GetHosts();

 private:
  Http::TransportRequest MakeRequest(std::string path) const;
  Http::TransportResult Get(std::string path, Http::QueryParameters query = {});
  // Wipes the body, which is a secret if there is one.
  Http::TransportResult Post(std::string path, const char* content_type = nullptr,
                             std::string body = {});
  void KeepCookie(const Http::TransportResult& result);

  std::unique_ptr<Http::Transport> transport_;
  std::string cookie_;
  int64_t login_status_ = 0;  // with which the credentials were answered
};

}  // namespace Sorn
