#include "trelvik/tool/login.h"

#include "trelvik/core/secret.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/tool/console/prompts.h"
#include "trelvik/tool/errors.h"

namespace Tool {
namespace {

// `identity` is credentials, a token, or nothing.
template <typename... Identity>
std::unique_ptr<Sorn::SornApi> GetSorn(const Http::ServerAddress& server, const Route& route,
                                       const Identity&... identity) {
  return std::make_unique<Sorn::SornApi>(server, identity..., route.CaPath, &route.Proxy);
}

bool IsHttps(std::string_view url) { return Common::ToLowerAscii(url).starts_with("https://"); }

}  // namespace

void Login::Forget() {
  Credentials = {};
  Common::Wipe(Token.AccessToken);
  Client.reset();
}

Http::ServerAddress GetServerAddress(const std::string& text) {
  return Sorn::MakeServerAddress(Sorn::FixUri(text));
}

std::string GetRegionalServer(const Http::ServerAddress& rest, const std::string& user,
                              const Route& route) {
  if (!IsHttps(rest.Url)) {
    // Else a quote was copied with the address, or the like.
    const bool has_scheme = Common::IsAsciiLetter(rest.Url[0]) || Common::IsAsciiDigit(rest.Url[0]);
    throw Common::Error(
        LINE_TAG, Sorn::kServiceFailure,
        Core::FormatString(has_scheme ? TEXT_TOOL_SERVICE_NEEDS_HTTPS : TEXT_HTTP_MALFORMED_ADDRESS,
                           rest.Url));
  }
  std::string url = GetSorn(rest, route)->GetRegionalServer(user);
  if (!IsHttps(url)) {
    throw Common::Error(
        LINE_TAG, Sorn::kUnexpectedResponse,
        Core::FormatString(TEXT_TOOL_DATA_CENTRE_NOT_ENCRYPTED, Network::WithoutUsers(url)));
  }
  return url;
}

Login LogInWithPassword(const Http::ServerAddress& data_centre,
                        const Common::Credentials& credentials, const Route& route) {
  Login login{.Credentials = credentials, .Client = GetSorn(data_centre, route, credentials)};
  login.TwoFactor = login.Client->IsTOTPEnabled();
  if (!login.TwoFactor) return login;

  Log(LOG_TAG, Logging::kInformation, "2FA is enabled.");
  Common::String typed = Ask2FaCodeConsole();
  // Apps show it in groups.
  std::erase(typed, u' ');
  std::string code = Common::ConvertToUtf8(typed);
  Common::Wipe(typed);
  const Common::WipeOnExit wipe(code);
  login.Client = GetSorn(data_centre, route);
  login.Client->SendTOTP(code, credentials);
  return login;
}

Login LogInWithToken(const Http::ServerAddress& data_centre, Common::StringView registration_token,
                     const Route& route) {
  std::string token = Common::ConvertToUtf8(registration_token);
  const Common::WipeOnExit wipe(token);
  Login login{.Token = GetSorn(data_centre, route)->GetJWTTokenFromRegToken(token)};
  login.Client = GetSorn(data_centre, route, login.Token);
  return login;
}

ServersVector GetStorageServers(Sorn::SornApi& client) {
  try {
    return client.GetHosts();
  } catch (const Common::Error& error) {
    throw Common::Error(LINE_TAG, kCannotGetHostList,
                        Core::FormatString(TEXT_SORN_API_ERROR_FAIL_TO_GET_HOST_LIST,
                                           u"Failed to get servers from Sorn API"))
        .SetCause(error);
  }
}

}  // namespace Tool
