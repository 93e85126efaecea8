#pragma once

#include <memory>
#include <string>
#include <vector>

#include "trelvik/network/rest/sorn_api.h"

// Finding the account's data centre, logging in there, and asking for its servers. The REST
// client's errors pass out as they are, unless said otherwise.
namespace Tool {

using ServersVector = std::vector<Sorn::UserHost>;

// How the service is reached, and who vouches for it.
struct Route {
  std::string CaPath;
  const Network::HttpProxySettings& Proxy;  // that of the options: no further copy of the password
};

// Who the user has proved to be: by credentials, or by a token that is not empty.
struct Login {
  // Ends the session, and wipes all secrets.
  void Forget();

  Common::Credentials Credentials;
  Http::IdpToken::TokenInfo Token;
  bool TwoFactor = false;
  std::unique_ptr<Sorn::SornApi> Client;  // holds the session
};

// The HTTPS address of a host or URL as a user would type it, always with port 443.
Http::ServerAddress GetServerAddress(const std::string& text);

// The URL of the data centre that serves the user. The password goes there next, so what began
// encrypted must stay so: else this throws kUnexpectedResponse.
std::string GetRegionalServer(const Http::ServerAddress& rest, const std::string& user,
                              const Route& route);

// Asks for the one-time code on the console if the account has a second factor.
Login LogInWithPassword(const Http::ServerAddress& data_centre,
                        const Common::Credentials& credentials, const Route& route);
Login LogInWithToken(const Http::ServerAddress& data_centre, Common::StringView registration_token,
                     const Route& route);

// Throws kCannotGetHostList. This is also where a wrong password shows.
ServersVector GetStorageServers(Sorn::SornApi& client);

}  // namespace Tool
