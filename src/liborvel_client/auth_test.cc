#include "liborvel_client/auth.h"

#include <mutex>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/testing/identities.h"

CO_TEST(Credentials, TheSubjectGivesTheAccount) {
  const struct {
    const char* name;
    const char* quota;
    const char* url;
    bool legacy, read_only, web;
  } kCases[] = {
      {"1234#user::", "@100", "orvel://vuz/1234#user::", false, false, false},
      {"1234#user", "", "orvel://vuz/1234#user", false, true, false},
      {"legacyname", "5", "orvel://vuz/legacyname", true, false, false},
      {"Web access client", "", "orvel://vuz", false, false, true},
      {"Front End Server", "", "orvel://vuz/zeph", false, false, true},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.name);
    test_client client;
    ASSERT_EQ(client.load(test_identity(each.name, each.quota)), 0);
    EXPECT_EQ(orvel_client_get_homedir_url(client), each.url);
    EXPECT_EQ(client->account.has_legacy_name, each.legacy);
    EXPECT_EQ(client->account.is_read_only, each.read_only);
    EXPECT_EQ(orvel_client_is_web(client), each.web);
  }
}

CO_TEST(Credentials, MalformedSubjectsAreRefused) {
  for (const char* name : {"", "1234#user::x", "1234#us:er", "#user", "1234#",
                           "1#45678901234567890123456789012345678901234567890x"}) {
    EXPECT_EQ(test_client().load(test_identity(name)), -KIV_ERR_INVALID_PARAMS) << name;
  }
  for (const char* quota : {"abc", "@", "100,0.5", "100,nan", "100,inf"}) {
    EXPECT_EQ(test_client().load(test_identity("1#a", quota)), -KIV_ERR_INVALID) << quota;
  }
}

TEST(Credentials, TheQuotaIsInMebibytesAndCannotOverflow) {
  const struct {
    const char* text;
    uint64_t mebibytes;
    double divider;
  } kCases[] = {{"@100", 100, 2},
                {"7,1.25", 7, 1.25},
                {"7,x", 7, 2},
                {"99999999999999999999", 8796093022207, 2}};
  for (const auto& each : kCases) {
    const test_identity identity("1#a", "");
    identity.add_field(NID_pkcs9_unstructuredAddress, each.text);
    orvel_quota quota;
    ASSERT_EQ(orvel_cert_quota(identity.certificate.get(), &quota), 0);
    EXPECT_EQ(quota.bytes, each.mebibytes << 20);
    EXPECT_EQ(quota.divider, each.divider);
  }
}

CO_TEST(Credentials, ARenewalCannotChangeTheAccount) {
  test_client client;
  ASSERT_EQ(client.load(test_identity("1#a")), 0);
  const std::lock_guard renewing(client->renewal.mutex);
  EXPECT_EQ(client.load(test_identity("1#b")), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(orvel_client_load_auth_from_pem_str(client, "no PEM"), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(orvel_client_get_homedir_url(client), "orvel://vuz/1#a");
  EXPECT_EQ(client.load(test_identity("1#a::")), 0);
}

CO_TEST(Credentials, ADerKeyNeedsAKnownType) {
  const test_identity identity("1#a");
  unsigned char* cert = nullptr;
  unsigned char* key = nullptr;
  const int cert_size = i2d_X509(identity.certificate.get(), &cert);
  const int key_size = i2d_PrivateKey(identity.key.get(), &key);
  test_client client;
  for (const int type : {0, 7})
    EXPECT_EQ(orvel_client_load_auth_from_der_blobs(client, cert, cert_size, key, key_size, type),
              -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(orvel_client_load_auth_from_der_blobs(client, cert, cert_size, key, key_size - 1, 6),
            -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(orvel_client_load_auth_from_der_blobs(client, cert, cert_size, key, key_size, 6), 0);
  OPENSSL_free(cert);
  OPENSSL_free(key);
}

CO_TEST(Credentials, TheCallbacksRunOffTheLoopAtOnceAndAtTheLastPut) {
  std::vector<int> calls;
  const auto renew = [](orvel_client*, void* data, int reason) {
    static_cast<std::vector<int>*>(data)->push_back(reason);
    return kiv_in_evloop() ? 0 : -KIV_ERR_NET;
  };
  const auto destroy = [](void* data) {
    static_cast<std::vector<int>*>(data)->push_back(kiv_in_evloop());
  };
  orvel_client* client = orvel_client_alloc();
  EXPECT_EQ(orvel_client_set_renew_auth_fn(client, renew, destroy, &calls, kiv_pool::io),
            -KIV_ERR_NET);
  EXPECT_EQ(orvel_client_put(orvel_client_get(client)), 0);
  EXPECT_THAT(calls, testing::ElementsAre(8));
  EXPECT_EQ(orvel_client_put(client), 1);
  EXPECT_THAT(calls, testing::ElementsAre(8, 0));
}
