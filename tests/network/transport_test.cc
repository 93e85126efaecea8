#include <thread>

#include "tests/network/service_test.h"
#include "trelvik/network/http/curl_transport.h"
#include "trelvik/network/http/request_scope.h"
#include "trelvik/network/rest/server.h"

namespace TestSupport {
namespace {

using testing::HasSubstr;
using Options = std::shared_ptr<Http::Curl::GlobalOptions>;

std::unique_ptr<Http::Transport> Connect(const Http::ServerAddress& server,
                                         const Options& options) {
  return Http::Curl::TransportFactory(options).Create(server, Common::Credentials());
}

std::unique_ptr<Http::Transport> Connect(const Service& service, const char* server = "rest") {
  return Connect(service.Server(server), Sorn::GetCurlOptionCustomCert(service.Authority()));
}

Codes TryGet(const Http::ServerAddress& server, const Options& options) {
  return CodesThrown([&] { Connect(server, options)->Get({}); });
}

TEST(Transport, EachMethodSendsWhatItShouldOverOneConnection) {
  const Service service;
  const auto transport = Connect(service);
  const std::string body("a\0b", 3);
  const Http::TransportRequest request{.Path = "x", .Headers = {{"X-One", "1"}}, .Body = body};
  const auto seen = [&](const Http::TransportResult& result) {
    EXPECT_EQ(result.Status, 404) << "a status is no error";
    const Json::Value last = service.LastRequest();
    EXPECT_EQ(last["headers"]["x-one"], "1");
    return last["method"].asString() + ' ' + last["body"].asString();
  };
  EXPECT_EQ(seen(transport->Head(request)), "HEAD ");
  EXPECT_EQ(seen(transport->Get(request)), "GET ");
  EXPECT_EQ(seen(transport->Post(request)), "POST " + body);
  EXPECT_EQ(seen(transport->Put(request)), "PUT " + body);
  EXPECT_EQ(seen(transport->Patch(request)), "PATCH " + body);
  EXPECT_EQ(seen(transport->Delete(request)), "DELETE " + body);
  EXPECT_THAT(seen(transport->PostFile(request, {"", "a.txt", "text/plain", "data"})),
              HasSubstr("name=\"filepart\"; filename=\"a.txt\"\r\nContent-Type: text/plain\r\n\r\n"
                        "data\r\n"));

  transport->Delete({.Path = "x"});
  EXPECT_FALSE(service.LastRequest()["headers"].isMember("content-length"));
  transport->Post({.Path = "x"});
  EXPECT_EQ(service.LastRequest()["headers"]["content-length"], "0");
  EXPECT_FALSE(service.LastRequest()["headers"].isMember("content-type"));
  EXPECT_FALSE(service.LastRequest()["headers"].isMember("authorization"));
  EXPECT_EQ(service.Counter("rest.connections"), 1);
}

TEST(Transport, ThePortOfTheAddressHoldsUnlessItIsUnknown) {
  const Service service;
  const StandIn::Address rest = service.AddressOf("rest");
  const Options options = Sorn::GetCurlOptionCustomCert(service.Authority());
  EXPECT_EQ(TryGet({"https://" + rest.Host + ":1", rest.Port}, options), Codes{});
  EXPECT_EQ(TryGet({rest.Url, Http::ServerAddress::kUnknownPort}, options), Codes{});
}

TEST(Transport, CookiesStayWithTheirTransportAndYieldToTheCallersOwn) {
  const Service service(R"({"faults": [{"nth": 1, "headers": {"Set-Cookie": "a=1"}}]})");
  const auto transport = Connect(service);
  const auto cookie = [&](const Http::TransportResult&) {
    return service.LastRequest()["headers"]["cookie"].asString();
  };
  EXPECT_EQ(transport->Get({}).Headers.at("Set-Cookie"), "a=1;");
  EXPECT_EQ(cookie(transport->Get({})), "a=1");
  EXPECT_EQ(cookie(transport->Get({.Headers = {{"Cookie", "own=2"}}})), "own=2");
  EXPECT_EQ(cookie(Connect(service)->Get({})), "");
}

TEST(Transport, ARedirectKeepsTheBodyButNeverLeavesHttps) {
  const Service service;
  const auto post = [&](const char* from, const char* to) {
    service.SetFaults(R"([{"nth": 1, "status": 302, "headers": {"Location": ")" +
                      service.AddressOf(to).Url + "/x\"}}]");
    return CodesThrown([&] { Connect(service, from)->Post({.Body = "password"}); });
  };
  EXPECT_EQ(post("rest", "plain"), TransferFailure(CURLE_UNSUPPORTED_PROTOCOL));
  EXPECT_EQ(service.Counter("plain.connections"), 0);

  for (const char* from : {"rest", "plain"}) {
    EXPECT_EQ(post(from, "data_centre"), Codes{});
    EXPECT_EQ(service.LastRequest()["server"], "data_centre");
    EXPECT_EQ(service.LastRequest()["body"], "password");
  }
}

TEST(Transport, ALoopOfRedirectsIsGivenUp) {
  const Service service(
      R"({"faults": [{"nth": 1, "times": 40, "status": 302, "headers": {"Location": "/"}}]})");
  EXPECT_EQ(CodesThrown([&] { Connect(service)->Get({}); }),
            TransferFailure(CURLE_TOO_MANY_REDIRECTS));
}

TEST(Transport, AFailedTransferNamesTheRequest) {
  const Service service;
  const auto transport = Connect(service);
  service.Tell("stop");
  const Http::ServerAddress rest = service.Server("rest");

  const Common::Error error = Thrown([&] { transport->Put({.Path = "a", .Query = {{"b", "c"}}}); });
  ASSERT_EQ(CodesOf(error), TransferFailure(CURLE_COULDNT_CONNECT));
  EXPECT_EQ(error.Head()->GetAString("requestType"), "PUT");
  EXPECT_EQ(error.Head()->GetAString("uri"), rest.Url + "/a?b=c");
  EXPECT_EQ(error.Head()->GetAString("host"), rest.Url);
  EXPECT_EQ(error.Head()->GetNumber("port"), rest.Port);
  EXPECT_EQ(error.Head()->GetNumber("curlResult"), 7u);
  EXPECT_THAT(TextOf(error.Cause()), HasSubstr("connect"));
}

TEST(Transport, ACallbackGetsEveryOutcomeAndAHookMayPutItOff) {
  const Service service;
  std::vector<Codes> errors;
  Http::TransportResult last;
  const Http::TransportRequest request{.OnCompletion =
                                           [&](const Common::Error& error, auto result) {
                                             errors.push_back(CodesOf(error));
                                             last = std::move(result);
                                           },
                                       .WantsMeters = true};
  TrustSystemWide("/nonexistent");
  EXPECT_EQ(Connect(service.Server("rest"), Sorn::GetCurlOptionSystemCert())->Get(request).Status,
            100);
  EXPECT_EQ(Connect({"file:///etc/passwd", 1}, Options())->Get(request).Status, 100);

  std::shared_ptr<Http::Curl::CurlDetails::RequestScope> waiting;
  Http::Curl::CreateTransportWithSharedCaches(service.Server("rest"), {"Bearer", "t"},
                                              Sorn::GetCurlOptionCustomCert(service.Authority()),
                                              [&](auto scope) { waiting = scope; })
      ->Get(request);
  EXPECT_EQ(service.Counter("rest.connections"), 0);
  waiting->Perform();

  EXPECT_THAT(errors, testing::ElementsAre(Codes{Http::kTrustFailure},
                                           TransferFailure(CURLE_UNSUPPORTED_PROTOCOL), Codes{}));
  EXPECT_EQ(service.LastRequest()["headers"]["authorization"], "Bearer t");
  EXPECT_EQ(last.Status, 200);
  EXPECT_GT(last.Meters.value().TlsHandshake, last.Meters.value().Connect);
}

TEST(Transport, ABodyBeyondTheLimitEndsTheTransfer) {
  const Service service;
  const auto transport = Connect(service, "plain");
  transport->Put({.Path = "blob", .Body = std::string((64 << 20) + 1, 'x')});
  EXPECT_EQ(CodesThrown([&] { transport->Get({.Path = "blob"}); }),
            TransferFailure(CURLE_WRITE_ERROR));
}

TEST(Transport, ThreadsMayShareOne) {
  const Service service;
  TrustSystemWide(service.Authority());
  const auto transport = Connect(service.Server("rest"), Sorn::GetCurlOptionSystemCert());
  const auto get_often = [&] {
    for (int i = 0; i < 20; ++i) EXPECT_EQ(transport->Get({}).Status, 200);
  };
  const std::jthread threads[] = {std::jthread(get_often), std::jthread(get_often),
                                  std::jthread(get_often)};
}

TEST(Trust, TheBundleAndTheSystemsListEachStandAlone) {
  const Service service;
  const Http::ServerAddress rest = service.Server("rest");
  const Codes untrusted = TransferFailure(CURLE_PEER_FAILED_VERIFICATION);

  TrustSystemWide(service.Authority());
  EXPECT_EQ(TryGet(rest, Sorn::GetCurlOptionSystemCert()), Codes{});
  EXPECT_EQ(TryGet(rest, Sorn::GetCurlOptionCustomCert(service.StrangerAuthority())), untrusted);

  TrustSystemWide(service.StrangerAuthority());
  const Options both = Sorn::GetCurlOptionSystemCert();
  both->SetCACertificatesLocation(service.Authority());
  EXPECT_EQ(TryGet(rest, both), untrusted);
}

// No test can put an authority among the machine's own, but libcurl tells which places it loads.
TEST(Trust, LibcurlsBuiltInAuthoritiesAreNotLoaded) {
  const Service service;
  TrustSystemWide(service.Authority());
  const std::string trace = TraceOf([&] {
    EXPECT_EQ(TryGet(service.Server("rest"), Sorn::GetCurlOptionSystemCert()), Codes{});
    Connect(service)->Get({});
  });
  EXPECT_THAT(trace, HasSubstr("CAfile: " + service.Authority()));
  EXPECT_THAT(trace, testing::Not(HasSubstr("/etc/")));
}

TEST(Trust, ACertificateMustBeValidAndNameTheServer) {
  const Service service(R"({"certificates": {"rest": "wrong_name", "data_centre": "expired"}})");
  for (const char* server : {"rest", "data_centre"}) {
    EXPECT_EQ(TryGet(service.Server(server), Sorn::GetCurlOptionCustomCert(service.Authority())),
              TransferFailure(CURLE_PEER_FAILED_VERIFICATION));
  }
}

TEST(Trust, AProviderIsAskedUntilItAnswers) {
  const Service service;
  const Http::ServerAddress rest = service.Server("rest");
  const Core::SizedBuffer authority = Http::ReadCaFile(service.Authority()).at(0);
  const Options options = Sorn::GetCurlOptionSystemCert();
  int calls = 0;
  options->SetCustomCACertificates([&] {
    return ++calls == 1 ? Http::ReadCaFile("/nonexistent")
                        : Http::CaCertificates{authority, authority};
  });
  EXPECT_EQ(TryGet(rest, options), Codes{Http::kTrustFailure});
  EXPECT_EQ(TryGet(rest, options), Codes{});
  EXPECT_EQ(TryGet(rest, options), Codes{});
  EXPECT_EQ(calls, 2);
}

TEST(Trust, MalformedCertificatesInTheSystemsBundleArePassedOver) {
  const Service service;
  const TempDir folder;
  WriteFile(folder / "bundle.pem",
            "-----BEGIN CERTIFICATE-----\n!!!!\n-----END CERTIFICATE-----\n"
            "-----BEGIN CERTIFICATE-----\nAQID\n-----END CERTIFICATE-----\n" +
                ReadFile(service.Authority()));
  setenv("SSL_CERT_FILE", (folder / "bundle.pem").c_str(), 1);
  EXPECT_EQ(TryGet(service.Server("rest"), Sorn::GetCurlOptionSystemCert()), Codes{});
  unsetenv("SSL_CERT_FILE");
}

TEST(HttpProxy, ItsLoginArrivesUnchangedAndTheEnvironmentHasNoSay) {
  const Service service(R"({"proxy": {"user": "me@home", "password": "p:%41@ss"}})");
  const Http::ServerAddress rest = service.Server("rest");
  const Options options = Sorn::GetCurlOptionCustomCert(service.Authority());
  setenv("https_proxy", ("http://" + service.AddressOf("proxy").HostPort).c_str(), 1);
  EXPECT_EQ(TryGet(rest, options), Codes{});
  EXPECT_EQ(service.Counter("proxy.connections"), 0);

  setenv("no_proxy", "*", 1);
  options->SetProxySettings(service.Proxy());
  EXPECT_EQ(TryGet(rest, options), Codes{});
  EXPECT_EQ(service.Counter("proxy.rest"), 1);
}

TEST(HttpProxy, NamesThatDoNotResolveAreToldApartAndThisMachineIsReachedDirectly) {
  if (StandIn::RanInOwnNetwork()) return;
  const Options options = Sorn::GetCurlOptionCustomCert("");
  const Http::ServerAddress unknown{"https://host.invalid", 443};
  EXPECT_EQ(TryGet(unknown, options), TransferFailure(CURLE_COULDNT_RESOLVE_HOST));
  options->SetProxySettings({"proxy.invalid"});
  EXPECT_EQ(TryGet(unknown, options), TransferFailure(CURLE_COULDNT_RESOLVE_PROXY));
  EXPECT_EQ(TryGet({"https://127.0.0.1", 9}, options), TransferFailure(CURLE_COULDNT_CONNECT));
}

}  // namespace
}  // namespace TestSupport
