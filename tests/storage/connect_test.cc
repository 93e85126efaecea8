#include <cstdlib>

#include "libkiv_io/format.h"
#include "liborvel_client/connect/attempt.h"
#include "liborvel_client/connect/establish.h"
#include "liborvel_client/utils.h"
#include "tests/storage/testing/storage_test_base.h"
#include "tests/support/temp_dir.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// "At once": before a slow retry would even begin.
constexpr double kSoonSeconds = 7;

class Connecting : public StorageTest {
 protected:
  // What the renew callback does, after its first call.
  struct Renewer {
    std::function<int(orvel_client*)> cure = [](orvel_client*) { return 0; };
    std::vector<int> reasons;
  };

  void InstallRenewer() {
    const auto renew = [](orvel_client* client, void* data, int reason) {
      if (reason == KIV_ERR_NOT_FOUND) return 0;
      auto& renewer = *static_cast<Renewer*>(data);
      renewer.reasons.push_back(reason);
      return renewer.cure(client);
    };
    ASSERT_EQ(remote_orvel_client_set_renew_auth_fn(client_, renew, nullptr, &renewer_), 0);
  }

  void ListAtOnce(int count) {
    std::vector<std::future<Names>> listings;
    while (count-- > 0) listings.push_back(Meanwhile([&] { return List("/"); }));
    for (auto& listing : listings) EXPECT_THAT(listing.get(), ElementsAre("1"));
  }

  Renewer renewer_;
};

IN_BOTH_VERSIONS(ConnectingInBoth, Connecting);

TEST_P(ConnectingInBoth, WaitsForTheFirstOperationAndThenIntroducesTheClient) {
  Start(R"({"storage": [{"name": "localhost"}]})");
  EXPECT_EQ(Count("connections"), 0);
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(service_->Tell("connections")[0]["sni"].asString(), "localhost");
  EXPECT_THAT(service_->Log("handshake")[0].toStyledString(), HasSubstr("storage test"));
}

TEST_F(Connecting, TellsTheNameAndTheRoleThatItWasGiven) {
  Start(R"({"storage": [{"name": "localhost"}]})");
  remote_orvel_client_use_sni(client_, false);
  In([&] { orvel_client_set_zeph_peer_flag(client_); });
  ASSERT_EQ(Connect(), 0);
  NewClient({.host = "127.0.0.1:" + std::to_string(service_->Gateway().Port)});
  In([&] {
    orvel_client_set_sni_host(client_, "localhost");
    orvel_client_set_rp_peer_flag(client_);
  });
  ASSERT_EQ(Connect(), 0);

  const Json::Value connections = service_->Tell("connections");
  EXPECT_EQ(connections[0]["sni"].asString(), "");
  EXPECT_EQ(connections[connections.size() - 1]["sni"].asString(), "localhost");
  const auto role = [](const Json::Value& handshake) {
    const std::string flags = handshake["capabilities"].asString();
    return std::stoi(flags.substr(0, 2), nullptr, 16) & 0x50;
  };
  // On a busy machine the first client, which is impatient in its role, may have called twice.
  const Json::Value handshakes = service_->Log("handshake");
  EXPECT_EQ(role(handshakes[0]), 0x10);
  EXPECT_EQ(role(handshakes[handshakes.size() - 1]), 0x40);
}

TEST_F(Connecting, TwentyListingsAtOnceShareTwoConnections) {
  Start(R"({"faults": [{"request": "dirlist", "hold": true}]})");
  auto listings = Meanwhile([&] { ListAtOnce(20); });
  EXPECT_TRUE(service_->WaitFor("held", 2));
  service_->Release();
  listings.get();
  EXPECT_EQ(Count("handshake"), 2);
}

TEST_F(Connecting, IdleConnectionsThatTheGatewayHasClosedCostNoAttempt) {
  Start(R"({"faults": [{"request": "dirlist", "hold": true}]})");
  for (const char* path : {"/1/a", "/1/b", "/1/c", "/1/d"}) Open(path);
  auto listings = Meanwhile([&] { ListAtOnce(10); });
  EXPECT_TRUE(service_->WaitFor("held", 10));
  service_->Release();
  listings.get();

  service_->Tell("drop_connections");
  EXPECT_THAT(List("/"), ElementsAre("1"));
  EXPECT_THAT(ClientLog(), testing::Not(HasSubstr("failed to send the request")));
}

TEST_F(Connecting, ThoseWhoWaitForAFailingConnectionMakeTheirOwn) {
  Start(R"({"faults": [{"request": "handshake", "times": 2, "code": "0x009800CA"}]})");
  std::vector<int> results;
  In([&] {
    std::vector<kiv_co_ref> callers;
    while (callers.size() < 4) {
      callers.push_back(
          spawn([&] { results.push_back(orvel_client_wait_connected(client_)); }, kiv_co_ctx()));
    }
    for (const kiv_co_ref& caller : callers) kiv_co_join(caller);
  });
  EXPECT_THAT(results, ElementsAre(-KIV_ERR_AUTH, -KIV_ERR_AUTH, 0, 0));
}

TEST_F(Connecting, ASilentAddressCostsNoTime) {
  if (TestSupport::StandIn::RanInOwnNetwork()) return;
  std::vector<kiv_netaddr> order;
  for (uint8_t last : {23, 21, 22})
    order.push_back({kiv_netaddr::family_type::ipv4, {127, 0, 0, last}});
  sort_netaddrs(order);
  shuffle_netaddrs(order, orvel_k33_hash("1#alice"));
  Start(kiv_format(R"({"storage": [
      {"name": "vuz.test", "port": 44445, "address": "127.0.0.%u", "state": "silent"},
      {"name": "vuz.test", "port": 44445, "address": "127.0.0.%u", "state": "dead"},
      {"name": "vuz.test", "port": 44445, "address": "127.0.0.%u"}]})",
                   order[0].address[3], order[1].address[3], order[2].address[3]));
  NewClient({.host = "vuz.test"});
  const Stopwatch watch;
  EXPECT_EQ(Connect(), 0);
  EXPECT_LT(watch.Seconds(), 1.9);
  EXPECT_THAT(ClientLog(),
              HasSubstr(kiv_format("#1: connecting to 127.0.0.%u:44445", order[0].address[3])));

  NewClient({.host = "nowhere.test"});
  EXPECT_EQ(Connect(1000), -KIV_ERR_RESOLVE);
}

TEST_F(Connecting, ADeadGatewayIsTriedUntilTheDeadlineAndThenToldAsThat) {
  Start(R"({"storage": [{"state": "dead"}]})");
  EXPECT_EQ(Connect(1000), -KIV_ERR_NET);
}

TEST_P(ConnectingInBoth, TheRenewCallbackCanLeadToAnotherHost) {
  Start(R"({"storage": [{"state": "dead"}, {}]})");
  const Json::Value& hosts = service_->Description()["storage"];
  NewClient({.host = hosts[0]["host_port"].asString()});
  renewer_.cure = [&](orvel_client* client) {
    remote_orvel_client_set_host(client, hosts[1]["host_port"].asString());
    return 0;
  };
  InstallRenewer();
  EXPECT_EQ(Connect(), 0);
  EXPECT_THAT(renewer_.reasons, ElementsAre(KIV_ERR_NET));
}

TEST_P(ConnectingInBoth, ARenewalInTheMidstOfTheWorkForgetsTheOldAddress) {
  Start(R"({"storage": [{}, {}]})");
  const std::string other = service_->Description()["storage"][1]["host_port"].asString();
  renewer_.cure = [&](orvel_client* client) {
    remote_orvel_client_set_host(client, other);
    return 0;
  };
  InstallRenewer();
  ASSERT_EQ(Connect(), 0);
  service_->SetFaults(R"([{"request": "handshake", "nth": 1, "code": "0x009800CE"}])");
  service_->Tell("drop_connections");
  EXPECT_THAT(List("/"), ElementsAre("1"));
  EXPECT_THAT(ClientLog(), HasSubstr("srv is " + other));
}

TEST_F(Connecting, AfterALongOutageTheAddressIsGivenUpAndTheCallbackAsked) {
  Start();
  In([&] { orvel_client_set_zeph_peer_flag(client_); });  // For which six seconds are long.
  renewer_.cure = [&](orvel_client*) {
    service_->Tell("resume");
    return 0;
  };
  InstallRenewer();
  ASSERT_EQ(Connect(), 0);
  service_->Tell("stop");
  const Stopwatch watch;
  orvel_space_usage usage;
  EXPECT_EQ(In([&] { return orvel_get_space_usage(client_, &usage); }), 0);
  EXPECT_GT(watch.Seconds(), 6);
  EXPECT_THAT(renewer_.reasons, testing::Contains(KIV_ERR_NET));
}

// A lock of version 1 lasts a minute, which the long outage would use up.
TEST_P(ConnectingInBoth, WhenTheAddressInUseDiesTheOthersAreTriedBeforeLong) {
  Start(R"({"storage": [{}, {"state": "dead"}]})");
  ASSERT_EQ(Connect(), 0);
  In([&] {
    orvel_route& route = client_->route;
    const std::string dead = service_->Description()["storage"][1]["host_port"].asString();
    ASSERT_TRUE(kiv_co_parse_netaddr(dead, route.address).ok());
    route.all.push_back(route.address);
  });
  service_->Tell("drop_connections");
  const Stopwatch watch;
  EXPECT_THAT(List("/"), ElementsAre("1"));
  EXPECT_LT(watch.Seconds(), 20);
}

// The renew callback may have moved the client to another host, to which alone the new credential
// may go.
TEST_F(Connecting, AnAddressThatIsGivenUpTakesTheOthersOfItsHostWithIt) {
  Start(R"({"storage": [{}, {}, {"state": "silent"}, {"state": "silent"}]})");
  const Json::Value hosts = service_->Description()["storage"];
  ASSERT_EQ(Connect(), 0);
  service_->Tell("drop_connections");
  In([&] {
    orvel_route& route = client_->route;
    route.all.resize(3);
    for (int i = 0; i < 3; ++i)
      ASSERT_TRUE(kiv_co_parse_netaddr(hosts[3 - i]["host_port"].asString(), route.all[i]).ok());
    route.address = route.all[0];
    const uint64_t now = get_abs_time_fast_ms();
    route.outage = {.first_ms = now - 10000, .latest_ms = now};
  });
  auto names = Meanwhile([&] { return List("/"); });
  EXPECT_TRUE(
      Eventually([&] { return In([&] { return !cd_list_empty(&client_->route.attempts); }); }));
  In([&] {
    client_->route.address = {};
    orvel_connect_attempt::kill_all(*client_);
  });
  EXPECT_THAT(names.get(), ElementsAre("1"));
  for (const Json::Value& connection : service_->Tell("connections"))
    EXPECT_EQ(connection["address"], hosts[0]["address"]);
}

TEST_P(ConnectingInBoth, ARefusedCertificateIsToldAsWhatItIs) {
  const struct {
    const char* kind;
    int result;
  } kCases[] = {{"revoked", -KIV_ERR_SSL_CERT_REVOKED},
                {"expired", -KIV_ERR_SSL_CERT_EXPIRED},
                {"stranger", -KIV_ERR_SSL_CERT_UNTRUSTED}};
  for (const char* version : {"1.2", "1.3"}) {
    Start(kiv_format(R"({"gateway": {"tls": "%s"}})", version));
    for (const auto& each : kCases) {
      NewClient({.certificate = kiv_format(R"({"kind": "%s"})", each.kind)});
      const Stopwatch watch;
      EXPECT_THAT(List("/"), ElementsAre(Failure(each.result))) << version;
      EXPECT_LT(watch.Seconds(), kSoonSeconds);
    }
  }
}

// As agents have it that registered years ago.
TEST_P(ConnectingInBoth, ACertificateThatThisMachineItselfRefusesIsRenewed) {
  const TestSupport::TempDir folder;
  const std::string weak = folder / "weak.pem";
  const std::string command =
      "openssl req -x509 -nodes -subj '/CN=1#alice' -newkey rsa:1024 -keyout - 2>/dev/null >" +
      weak;
  ASSERT_EQ(std::system(command.c_str()), 0);
  Start();
  NewClient({.certificate = R"({"kind": "revoked"})"});
  renewer_ = {.cure = [&](orvel_client* client) {
    const bool is_first = renewer_.reasons.size() == 1;
    return remote_orvel_client_load_auth_from_pem_file(
        client, is_first ? weak : service_->ClientCertificate().Pem);
  }};
  InstallRenewer();
  EXPECT_THAT(List("/"), ElementsAre("1"));
  EXPECT_THAT(renewer_.reasons, ElementsAre(KIV_ERR_SSL_CERT_REVOKED, KIV_ERR_SSL_CERT_UNTRUSTED));
  EXPECT_THAT(ClientLog(), HasSubstr("ee key too small"));
}

TEST_P(ConnectingInBoth, TenOperationsThatMeetARefusalCauseOneRenewal) {
  for (const char* version : {"1.2", "1.3"}) {
    SCOPED_TRACE(version);
    Start(kiv_format(R"({"gateway": {"tls": "%s"}})", version));
    NewClient({.certificate = R"({"kind": "revoked"})"});
    std::string current;
    renewer_ = {.cure = [&](orvel_client* client) {
      current = service_->ClientCertificate().Pem;
      return remote_orvel_client_load_auth_from_pem_file(client, current);
    }};
    InstallRenewer();
    ListAtOnce(10);
    EXPECT_THAT(renewer_.reasons, ElementsAre(KIV_ERR_SSL_CERT_REVOKED));

    // In the midst of the work, when there is room for many connections at once.
    for (const char* path : {"/1/a", "/1/b", "/1/c", "/1/d"}) Open(path);
    service_->Tell("revoke", kiv_format(R"({"certificate": "%s"})", current.c_str()));
    service_->Tell("drop_connections");
    ListAtOnce(10);
    EXPECT_EQ(renewer_.reasons.size(), 2);
  }
}

TEST_P(ConnectingInBoth, AFailedRenewalEndsTheOperation) {
  Start();
  for (const int failure : {-KIV_ERR_NOT_PERMITTED, -KIV_ERR_NET}) {
    NewClient({.certificate = R"({"kind": "expired"})"});
    renewer_ = {.cure = [=](orvel_client*) { return failure; }};
    InstallRenewer();
    EXPECT_EQ(Connect(), failure == -KIV_ERR_NET ? -KIV_ERR_NOT_SUPPORTED : failure);
    EXPECT_THAT(renewer_.reasons, ElementsAre(KIV_ERR_SSL_CERT_EXPIRED));
  }
}

TEST_P(ConnectingInBoth, AFailedRenewalEndsTheWorkOnAnOpenFile) {
  StartWithFiles();
  renewer_.cure = [](orvel_client*) { return -KIV_ERR_NOT_PERMITTED; };
  InstallRenewer();
  orvel_file* file = Open("/1/b", kOrvelOpenRead);
  service_->Tell("revoke", kiv_format(R"({"certificate": "%s"})", certificate_.c_str()));
  service_->Tell("drop_connections");
  const Stopwatch watch;
  EXPECT_THAT(Read(file, 0, 2), HasSubstr("failure"));
  EXPECT_LT(Close(file), 0);
  EXPECT_LT(watch.Seconds(), kSoonSeconds);
}

TEST_P(ConnectingInBoth, TellsAGatewayNothingUnlessItsCertificateIsRight) {
  const struct {
    const char* certificate;
    const char* host;
    bool trusted;
  } kCases[] = {{"stranger", "127.0.0.1", false},
                {"expired", "localhost", false},
                {"wrong_name", "localhost", false},
                {"wrong_name", "127.0.0.1", true},
                {"front_end", "localhost", true}};
  for (const auto& each : kCases) {
    SCOPED_TRACE(testing::Message() << each.certificate << " at " << each.host);
    Start(kiv_format(R"({"storage": [{"name": "localhost"}], "certificates": {"gateway": "%s"}})",
                     each.certificate));
    NewClient({.host = kiv_format("%s:%u", each.host, service_->Gateway().Port)});
    InstallRenewer();
    const Stopwatch watch;
    EXPECT_EQ(Connect(), each.trusted ? 0 : -KIV_ERR_SSL_SERVER_CERT);
    EXPECT_LT(watch.Seconds(), kSoonSeconds);
    EXPECT_EQ(Count("handshake"), each.trusted ? 1 : 0);
    EXPECT_THAT(renewer_.reasons, testing::IsEmpty());
  }
}

TEST_F(Connecting, TrustsTheCaFileOrElseTheSystem) {
  Start();
  setenv("SSL_CERT_FILE", service_->Authority().c_str(), 1);
  for (const std::string& ca_file : {std::string(), std::string("/no/such/file"),
                                     service_->Tell("stranger_authority").asString()}) {
    remote_orvel_client_set_ca_file(NewClient(), ca_file);
    EXPECT_EQ(Connect(), ca_file.empty() ? 0 : -KIV_ERR_SSL_SERVER_CERT) << ca_file;
  }
  unsetenv("SSL_CERT_FILE");
}

TEST_P(ConnectingInBoth, APinReplacesAuthorityAndNameButNotTheDates) {
  for (const std::string kind : {"stranger", "expired"}) {
    Start(kiv_format(R"({"certificates": {"gateway": "%s"}})", kind.c_str()));
    ASSERT_EQ(remote_orvel_client_set_server_cert_digest_hex(
                  client_, service_->Description()["gateway_digest"].asString()),
              0);
    EXPECT_EQ(Connect(), kind == "stranger" ? 0 : -KIV_ERR_SSL_SERVER_CERT);
  }
  Start();
  const char other[32] = {};
  EXPECT_EQ(remote_orvel_client_set_server_cert_digest(client_, other, 31),
            -KIV_ERR_INVALID_PARAMS);
  ASSERT_EQ(remote_orvel_client_set_server_cert_digest(client_, other, 32), 0);
  EXPECT_EQ(Connect(), -KIV_ERR_SSL_SERVER_CERT);
  EXPECT_EQ(Count("handshake"), 0);
  ASSERT_EQ(remote_orvel_client_set_server_cert_digest(client_, nullptr, 0), 0);
  EXPECT_EQ(Connect(), 0);
}

TEST_P(ConnectingInBoth, GoesThroughARealProxyThatWantsAPassword) {
  Start(R"({"proxy": {"program": "tinyproxy", "user": "me", "password": "s3cret"}})");
  const orvel_proxy_auth right = {"me", "s3cret"};
  const orvel_proxy_auth wrong = {"me", "guess"};
  const std::string proxy = service_->AddressOf("proxy").HostPort;
  remote_orvel_client_set_http_proxy(client_, proxy, &right);
  EXPECT_THAT(List("/"), ElementsAre("1"));

  remote_orvel_client_set_http_proxy(NewClient(), proxy, &wrong);
  EXPECT_EQ(Connect(2000), -KIV_ERR_NET);
  EXPECT_THAT(ClientLog(), HasSubstr("http proxy request failed: HTTP/1."));
  // That is not how a login is given, but a plausible try.
  remote_orvel_client_set_http_proxy(NewClient(), "me:s3cret@" + proxy, nullptr);
  EXPECT_EQ(Connect(500), -KIV_ERR_RESOLVE);
  EXPECT_THAT(ClientLog(), testing::Not(HasSubstr("s3cret")));

  remote_orvel_client_set_http_proxy(NewClient({.host = "127.0.0.1:1\r\nX: y"}), proxy, &right);
  EXPECT_EQ(Connect(), -KIV_ERR_INVALID_PARAMS);
}

TEST_F(Connecting, TheGatewayChoosesAmongTheVersionsThatAreOffered) {
  constexpr int kRefused = -KIV_ERR_NOT_SUPPORTED;
  const struct {
    const char* proto_v2;
    int by_default, with_v1_forced, with_v2_forced;  // The version, or the failure.
  } kCases[] = {{"false", 1, 1, kRefused}, {R"("asked")", 1, 1, 2}, {"true", 2, kRefused, 2}};
  const auto version_with = [&](std::vector<const char*> variables) {
    for (const char* name : variables) setenv(name, "", 1);
    NewClient();
    for (const char* name : variables) unsetenv(name);
    const int error = Connect();
    return error ? error : client_->caps.proto_v2 ? 2 : 1;
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.proto_v2);
    Start(kiv_format(R"({"gateway": {"capabilities": {"proto_v2": %s}}})", each.proto_v2));
    EXPECT_EQ(version_with({}), each.by_default);
    EXPECT_EQ(version_with({"ORVEL_FORCE_PROTO_V1"}), each.with_v1_forced);
    EXPECT_FALSE(orvel_gateway_lacks_v2(client_));
    EXPECT_EQ(version_with({"ORVEL_FORCE_PROTO_V2"}), each.with_v2_forced);
    EXPECT_EQ(orvel_gateway_lacks_v2(client_), each.with_v2_forced == kRefused);
    EXPECT_EQ(version_with({"ORVEL_FORCE_PROTO_V1", "ORVEL_FORCE_PROTO_V2"}), kRefused);
    EXPECT_EQ(Count("connections"), 3);
  }
  service_->SetFaults(
      R"([{"request": "handshake", "answer": {"session_id": "00000000000000000000000000000000"}}])");
  EXPECT_EQ(version_with({}), -KIV_ERR_PROTOCOL);
}

TEST_F(Connecting, RefusesANodeThatRenamesOtherwiseThanTheFirst) {
  Start(R"({"gateway": {"capabilities": {"posix_rename": false}}})");
  ASSERT_EQ(Connect(), 0);
  service_->Tell("configure", R"({"gateway": {"capabilities": {"posix_rename": true}}})");
  service_->Tell("drop_connections");
  EXPECT_THAT(List("/"), ElementsAre(Failure(-KIV_ERR_NOT_SUPPORTED)));
}

}  // namespace
