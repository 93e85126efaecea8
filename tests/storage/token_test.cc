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

  static kiv_ssl_key_ptr HmacKey(const std::string& secret) {
    return kiv_ssl_key_ptr(EVP_PKEY_new_raw_private_key(
        EVP_PKEY_HMAC, nullptr, reinterpret_cast<const unsigned char*>(secret.data()),
        secret.size()));
  }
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

}  // namespace
