#include "trelvik/network/rest/sorn_api.h"

#include <json/writer.h>

#include <iostream>

#include "trelvik/core/secret.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/trim.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/http/curl_transport.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/url.h"
#include "trelvik/network/rest/check_code.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/json_answer.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/rest/service_addresses.h"

namespace Sorn {
namespace {

constexpr char kJsonType[] = "application/json";
constexpr char kFormType[] = "application/x-www-form-urlencoded";

Http::Curl::TransportFactory MakeFactory(const std::string& ca_path,
                                         const Network::HttpProxySettings* proxy) {
  const auto options = GetCurlOptionCustomCert(ca_path);
  if (proxy != nullptr) options->SetProxySettings(*proxy);
  return Http::Curl::TransportFactory(options);
}

std::string LoginBody(const Common::Credentials& credentials) {
  std::string password = Common::ConvertToUtf8(credentials.Password);
  const Common::WipeOnExit wipe(password);
  std::string quoted_password = Json::valueToQuotedString(password.c_str());
  const Common::WipeOnExit wipe_quoted(quoted_password);
  const std::string user = Common::ConvertToUtf8(credentials.UserName);
  return R"({"username" : )" + Json::valueToQuotedString(user.c_str()) + R"(, "password" : )" +
         quoted_password + '}';
}

bool AsksForSecondFactor(const Json::Value& answer) {
  if (!answer.isObject() || !answer["error"].isObject()) return false;
  const Json::Value& code = answer["error"]["code"];
  return code.isUInt() && code.asUInt() == kSecondFactorRequired;
}

Http::IdpToken::TokenInfo ReadToken(const Json::Value& answer) {
  const std::string type = answer["token_type"].asString();
  return {type == "bearer" ? "Bearer" : type, answer["access_token"].asString()};
}

std::vector<UserHost> ReadHosts(const Json::Value& answer) {
  // jsoncpp would walk through a number or a text as through an empty list.
  if (!answer.isArray() && !answer.isNull()) {
    throw JsonParseError(LINE_TAG, "The list of hosts is not an array.");
  }
  std::vector<UserHost> hosts;
  for (const Json::Value& entry : answer) {
    hosts.push_back({Common::ReplaceControlCharacters(entry["host"].asString()),
                     Common::ReplaceControlCharacters(entry["name"].asString()),
                     entry["port"].asUInt()});
  }
  return hosts;
}

}  // namespace

SornApi::SornApi(const Http::ServerAddress& server, const std::string& ca_path,
                 const Network::HttpProxySettings* proxy)
    : SornApi(server, Common::Credentials(), ca_path, proxy) {}

SornApi::SornApi(const Http::ServerAddress& server, const Common::Credentials& credentials,
                 const std::string& ca_path, const Network::HttpProxySettings* proxy)
    : SornApi(MakeFactory(ca_path, proxy).Create(server, credentials)) {}

SornApi::SornApi(const Http::ServerAddress& server, const Http::IdpToken::TokenInfo& token,
                 const std::string& ca_path, const Network::HttpProxySettings* proxy)
    : SornApi(MakeFactory(ca_path, proxy).Create(server, token)) {
  if (!token.AccessToken.empty()) std::cout << "token mode" << std::endl;
}

SornApi::SornApi(std::unique_ptr<Http::Transport> transport) : transport_(std::move(transport)) {}

SornApi::~SornApi() { Common::Wipe(cookie_); }

std::string SornApi::GetRegionalServer(const std::string& login) {
  const Http::TransportResult result = Get("/api/1/accounts/", {{"login", login}});
  CheckCode(result, LINE_TAG);
  const std::string url = ReadJson(LINE_TAG, ParseJson(result.Body), [](const Json::Value& answer) {
    return Core::Trim(answer["server_url"].asString());
  });
  if (url.empty() || url != Common::ReplaceControlCharacters(url)) {
    throw UnexpectedResponseError(LINE_TAG, kUnexpectedResponse, result);
  }
  // Left to itself, libcurl takes a bare host for http, and the password goes there next.
  return url.find("://") != std::string::npos ? url : FixUri(url);
}

Http::IdpToken::TokenInfo SornApi::GetJWTTokenFromRegToken(const std::string& registration_token) {
  Http::TransportResult result =
      Post("/api/2/idp/token", kFormType,
           "grant_type=urn:ietf:params:oauth:grant-type:jwt-bearer&assertion=" +
               Http::Curl::Escape(registration_token));
  const Common::WipeOnExit wipe(result.Body);
  CheckCode(result, LINE_TAG);
  return ReadJson(LINE_TAG, ParseJson(result.Body), ReadToken);
}

bool SornApi::IsTOTPEnabled() {
  const Http::TransportResult result = Get("/api/1/login/");
  if (result.Status < Http::kBadRequest) KeepCookie(result);
  login_status_ = result.Status;
  return result.Status == Http::kUnauthorized && AsksForSecondFactor(ParseJson(result.Body));
}

void SornApi::SendTOTP(const std::string& code, const Common::Credentials& credentials) {
  const Http::TransportResult login = Post("/api/1/login", kJsonType, LoginBody(credentials));
  CheckCode(login, LINE_TAG);
  KeepCookie(login);

  const Http::TransportResult check =
      Post("/api/2/totp/verify", kJsonType,
           R"({"code":)" + Json::valueToQuotedString(code.c_str()) + '}');
  CheckCode(check, LINE_TAG);
  KeepCookie(check);

  const Json::Value valid = ReadJson(LINE_TAG, ParseJson(check.Body),
                                     [](const Json::Value& answer) { return answer["valid"]; });
  if (!valid.isBool()) throw UnexpectedResponseError(LINE_TAG, kUnexpectedResponse, check);
  if (!valid.asBool()) throw UnexpectedResponseError(LINE_TAG, kInvalidOneTimeCode, check);
}

std::vector<UserHost> SornApi::GetHosts() {
  const Http::TransportResult result = Post("/api/1/users/self/hosts");
  // Nobody was asked for a code, since the service was too busy to say that it wants one.
  const bool was_unclear =
      login_status_ >= Http::kBadRequest && login_status_ != Http::kUnauthorized;
  if (was_unclear && result.Status == Http::kUnauthorized &&
      AsksForSecondFactor(ParseJson(result.Body))) {
    throw Common::Error(LINE_TAG, kServiceFailure,
                        Core::FormatString(TEXT_HTTP_RESULT_SECOND_FACTOR_UNKNOWN, login_status_),
                        {{"StatusCode", login_status_}});
  }
  CheckCode(result, LINE_TAG);
  return ReadJson(LINE_TAG, ParseJson(result.Body), ReadHosts);
}

Http::TransportRequest SornApi::MakeRequest(std::string path) const {
  Http::TransportRequest request{std::move(path), {{"Origin", kBackupAgentOriginHeader}}};
  if (!cookie_.empty()) request.Headers["Cookie"] = cookie_;
  return request;
}

Http::TransportResult SornApi::Get(std::string path, Http::QueryParameters query) {
  Http::TransportRequest request = MakeRequest(std::move(path));
  request.Query = std::move(query);
  return transport_->Get(request);
}

Http::TransportResult SornApi::Post(std::string path, const char* content_type, std::string body) {
  Http::TransportRequest request = MakeRequest(std::move(path));
  if (!body.empty()) request.Headers["Content-Type"] = content_type;
  request.Body = std::move(body);
  const Common::WipeOnExit wipe(request.Body);
  return transport_->Post(request);
}

void SornApi::KeepCookie(const Http::TransportResult& result) {
  Common::Wipe(cookie_);
  const auto header = result.Headers.find(Http::kSetCookieHeader);
  if (header != result.Headers.end()) cookie_ = header->second;
}

}  // namespace Sorn
