#include <openssl/evp.h>

#include "libkiv_io/certificates.h"
#include "liborvel_client/jwt.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

class Tokens : public StorageTest {
 protected:
  int ConnectWithTokenSignedBy(EVP_PKEY* key) {
    // The gateway parses the token as JSON.
    const orvel_jwt_claims claims = {.kid = "a\"b",
                                     .aud = "back\\slash",
                                     .sub = service_->Account("login"),
                                     .iss = "line\nbreak",
                                     .rs = "rs",
                                     .scopes = {{"/", orvel_jwt_permission::kReadWrite, 1 << 30},
                                                {"/1", orvel_jwt_permission::kReadOnly, 0}},
                                     .key = key};
    NewClient({.token = orvel_jwt_generate(claims)});
    return Connect();
  }

  // `cures`: the gateway takes the token that the callback brings. `result` is the callback's.
  void InstallRenewer(bool cures = true, int result = 0) {
    renewer_ = {this, cures, result};
    const auto renew = [](orvel_client* client, void* data, int reason) {
      if (reason == KIV_ERR_NOT_FOUND) return 0;
      const auto& [test, cures, result] = *static_cast<Renewer*>(data);
      test->reasons_.push_back(reason);
      if (cures) test->service_->SetFaults("[]");
      remote_orvel_client_set_jwt(client, test->service_->Account("token"));
      return result;
    };
    ASSERT_EQ(remote_orvel_client_set_renew_auth_fn(client_, renew, nullptr, &renewer_), 0);
  }
  void RefuseTokens() const {
    service_->SetFaults(R"([{"request": "install_jwt", "code": "0x00988070"}])");
    service_->Tell("drop_connections");
  }

  static kiv_ssl_key_ptr HmacKey(const std::string& secret) {
    return kiv_ssl_key_ptr(EVP_PKEY_new_raw_private_key(
        EVP_PKEY_HMAC, nullptr, reinterpret_cast<const unsigned char*>(secret.data()),
        secret.size()));
  }

  struct Renewer {
    Tokens* test;
    bool cures;
    int result;
  };
  Renewer renewer_{};
  std::vector<int> reasons_;
};

IN_BOTH_VERSIONS(TokensInBoth, Tokens);

TEST_P(TokensInBoth, TheGatewayTakesThoseThatAreSignedWithItsKeys) {
  Start();
  kiv_ssl_key_ptr rsa;
  ASSERT_EQ(kiv_ssl_key_from_pem_file(service_->Tell("token_key").asString(), rsa), 0);
  EXPECT_EQ(ConnectWithTokenSignedBy(rsa.get()), 0);
  EXPECT_EQ(
      ConnectWithTokenSignedBy(HmacKey(service_->Description()["token_secret"].asString()).get()),
      0);
  EXPECT_EQ(ConnectWithTokenSignedBy(HmacKey("guess").get()), -KIV_ERR_NOT_PERMITTED);
}

TEST_P(TokensInBoth, GiveAccessToFilesAndStayOutOfTheLog) {
  Start();
  const std::string token = service_->Account("token");
  NewClient({.token = token});
  orvel_file* file = Open("/1/a");
  EXPECT_EQ(Append(file, "data"), 0);
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Stored("/1/a"), "data");
  EXPECT_THAT(List("/1"), testing::ElementsAre(testing::EndsWith("a")));
  EXPECT_THAT(ClientLog(), testing::Not(testing::HasSubstr(token)));
}

TEST_P(TokensInBoth, AreReplacedWhenTheyRunOutInTheMidstOfTheWork) {
  Start();
  NewClient({.token = "run.out.long-ago"});
  InstallRenewer();
  const std::string data = RandomBytes(12 * kMiB);
  orvel_file* file = Open("/1/a");
  EXPECT_THAT(reasons_, testing::ElementsAre(KIV_ERR_NOT_PERMITTED));
  ASSERT_EQ(Append(file, data.substr(0, 6 * kMiB)), 0);
  RefuseTokens();
  ASSERT_EQ(Append(file, data.substr(6 * kMiB)), 0);
  EXPECT_EQ(Close(file), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
  EXPECT_EQ(reasons_.size(), 2);
}

TEST_F(Tokens, ThatOneAddressRefusesWhileAnotherIsDeadAreToldAsRefused) {
  if (TestSupport::StandIn::RanInOwnNetwork()) return;
  Start(R"({"storage": [
      {"name": "vuz.test", "port": 44445, "address": "127.0.0.21"},
      {"name": "vuz.test", "port": 44445, "address": "::1", "state": "dead"}]})");
  NewClient({.host = "vuz.test", .token = "run.out.long-ago"});
  EXPECT_EQ(Connect(3000), -KIV_ERR_NOT_PERMITTED);
}

TEST_P(TokensInBoth, ThatAreRefusedForGoodEndTheWorkWithThatCause) {
  for (const bool has_renewer : {false, true}) {
    SCOPED_TRACE(has_renewer);
    Start();
    NewClient({.token = service_->Account("token")});
    if (has_renewer) InstallRenewer(/*cures=*/false);
    orvel_file* file = Open("/1/a");
    RefuseTokens();
    const Stopwatch watch;
    const int appended = Append(file, "data");
    EXPECT_EQ(appended ? appended : Sync(file), -KIV_ERR_NOT_PERMITTED);
    EXPECT_EQ(Close(file), -KIV_ERR_NOT_PERMITTED);
    EXPECT_THAT(List("/"), testing::ElementsAre(Failure(-KIV_ERR_NOT_PERMITTED)));
    EXPECT_LT(watch.Seconds(), 7);
  }
}

// It may be a login, which the service allows only so often.
TEST_P(TokensInBoth, AreNotAskedForByEachOfThoseWhoWorkAtOnce) {
  constexpr int kFiles = 8;
  for (const int given_up : {0, -KIV_ERR_IO}) {
    SCOPED_TRACE(given_up);
    Start();
    reasons_.clear();
    NewClient({.token = service_->Account("token")});
    InstallRenewer(/*cures=*/false, given_up);
    std::vector<std::future<int>> results;
    std::vector<orvel_file*> files;
    while (files.size() < kFiles) files.push_back(Open("/1/" + std::to_string(files.size())));
    RefuseTokens();
    for (orvel_file* file : files) {
      results.push_back(Meanwhile([this, file] {
        const int appended = Append(file, "data");
        return appended ? appended : Sync(file);
      }));
    }
    for (auto& result : results)
      EXPECT_EQ(result.get(), given_up ? given_up : -KIV_ERR_NOT_PERMITTED);
    // A second time by those who come late.
    EXPECT_LE(reasons_.size(), 2);
  }
}

}  // namespace
