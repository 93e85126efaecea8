#include "tests/network/service_test.h"
#include "trelvik/core/text/base64.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/sorn_api.h"

namespace TestSupport {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A client of the data centre with credentials, a token or no identity.
template <typename... Identity>
Sorn::SornApi DataCentre(const Service& service, const Network::HttpProxySettings* proxy,
                         const Identity&... identity) {
  return {service.Server("data_centre"), identity..., service.Authority(), proxy};
}

std::vector<Sorn::UserHost> HostsOf(const Service& service) {
  std::vector<Sorn::UserHost> hosts;
  for (const Json::Value& host : service.Description()["hosts"]) {
    hosts.push_back({host["host"].asString(), host["name"].asString(), host["port"].asUInt()});
  }
  return hosts;
}

void LogInWithPassword(const Service& service, const Network::HttpProxySettings* proxy) {
  Sorn::SornApi client = DataCentre(service, proxy, kAlice);
  EXPECT_FALSE(client.IsTOTPEnabled());
  EXPECT_EQ(client.GetHosts(), HostsOf(service));
  EXPECT_THAT(service.LastRequest()["headers"]["cookie"].asString(),
              testing::EndsWith("; HttpOnly;route=a;"));
}

void LogInWithCode(const Service& service, const Network::HttpProxySettings* proxy,
                   const Common::Credentials& credentials = kBob) {
  EXPECT_TRUE(DataCentre(service, proxy, credentials).IsTOTPEnabled());
  Sorn::SornApi client = DataCentre(service, proxy);
  client.SendTOTP(kBobsCode, credentials);
  EXPECT_EQ(client.GetHosts(), HostsOf(service));
}

void LogInWithToken(const Service& service, const Network::HttpProxySettings* proxy) {
  const Http::IdpToken::TokenInfo token =
      DataCentre(service, proxy).GetJWTTokenFromRegToken(service.Account("registration_token"));
  testing::internal::CaptureStdout();
  Sorn::SornApi client = DataCentre(service, proxy, token);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "token mode\n");
  EXPECT_EQ(client.GetHosts(), HostsOf(service));
}

TEST(Rest, FindsTheDataCentreAndLogsInInAllThreeWays) {
  const Service service(R"({"accounts": {"alice": {"registration_token": "a+b&c=%41"}}})");
  Sorn::SornApi rest(service.Server("rest"), service.Authority(), nullptr);
  EXPECT_EQ(rest.GetRegionalServer("alice@example.com"), service.Server("data_centre").Url);
  LogInWithPassword(service, nullptr);
  LogInWithCode(service, nullptr);
  LogInWithToken(service, nullptr);
  EXPECT_THAT(service.Requests(), ElementsAre("accounts", "login_check", "hosts", "login_check",
                                              "login", "verify", "hosts", "token", "hosts"));
}

TEST(Rest, ASecondFactorWorksWithLowerCaseHeadersAndAnyPassword) {
  const Service service(R"({"accounts": {"bob": {"password": "\"q\\ \u00e9\ud83d\ude00"}},
                            "faults": [{"lower_case_headers": true}]})");
  LogInWithCode(service, nullptr, {kBob.UserName, u"\"q\\ \u00E9\U0001F600"});
}

TEST(Rest, WrongSecretsAreRefused) {
  const Service service;
  const Common::Credentials wrong(kAlice.UserName, u"wrong");
  Sorn::SornApi client = DataCentre(service, nullptr, wrong);
  EXPECT_FALSE(client.IsTOTPEnabled());
  EXPECT_EQ(CodesThrown([&] { client.GetHosts(); }), Codes{Sorn::kUnauthorized});

  Sorn::SornApi anonymous = DataCentre(service, nullptr);
  EXPECT_EQ(CodesThrown([&] { anonymous.SendTOTP(kBobsCode, wrong); }), Codes{Sorn::kUnauthorized});
  EXPECT_EQ(CodesThrown([&] { anonymous.SendTOTP("000000", kBob); }),
            Codes{Sorn::kInvalidOneTimeCode});
  EXPECT_EQ(CodesThrown([&] { anonymous.GetHosts(); }), Codes{Sorn::kUnauthorized});
}

TEST(Rest, TheTraceOfLoginsThroughTinyproxyHoldsNoSecret) {
  const Service service(kTinyproxy);
  const Network::HttpProxySettings proxy = service.Proxy();
  const std::string log = TraceOf([&] {
    LogInWithPassword(service, &proxy);
    LogInWithCode(service, &proxy);
    LogInWithToken(service, &proxy);
  });
  const std::string url = service.Server("data_centre").Url + "/api/1/login/";
  EXPECT_THAT(log, HasSubstr("] +GET " + url));
  EXPECT_THAT(log, HasSubstr("] -GET " + url + ", code: 401, elapsed time "));
  EXPECT_THAT(log, HasSubstr("Proxy-Authorization: ***"));

  std::vector<std::string> secrets = {Base64::Encode("alice@example.com:secret"),
                                      Base64::Encode("carol:proxy-secret")};
  for (const Json::Value& secret : service.Tell("secrets")) secrets.push_back(secret.asString());
  for (const std::string& secret : secrets) EXPECT_EQ(log.find(secret), log.npos) << secret;
}

}  // namespace
}  // namespace TestSupport
