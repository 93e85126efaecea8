#include "liborvel_client/connect/retry.h"

#include <set>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/testing/identities.h"

CO_TEST(RetryPauses, FollowTheErrorAndSpreadByAccount) {
  const struct {
    bool zeph;
    int attempt;
    int error;
    uint32_t about_ms;
  } kCases[] = {{false, 1, -KIV_ERR_NET, 100},        {false, 3, -KIV_ERR_SSL, 500},
                {false, 99, -KIV_ERR_GATEWAY, 10000}, {false, 1, -KIV_ERR_LOCKED, 500},
                {false, 9, -KIV_ERR_LOCKED, 10000},   {false, 4, -KIV_ERR_RESOLVE, 40000},
                {true, 9, -KIV_ERR_LOCKED, 1000}};
  test_client client;
  for (const auto& each : kCases) {
    client->zeph_peer = each.zeph;
    std::set<uint32_t> pauses;
    for (client->retry_seed = 0; client->retry_seed < 200; ++client->retry_seed) {
      pauses.insert(orvel_retry_pause_ms(*client, each.attempt, each.error));
    }
    EXPECT_GE(*pauses.begin(), each.about_ms * 3 / 4);
    EXPECT_LE(*pauses.rbegin(), each.about_ms * 3 / 2);
    EXPECT_GT(pauses.size(), 30);
  }
}

CO_TEST(RetryClasses, ARefusalIsRetriedOnlyIfARenewalCanCureIt) {
  test_client client;
  EXPECT_TRUE(is_retryable_error(*client, -KIV_ERR_SSL));
  EXPECT_FALSE(is_retryable_error(*client, -KIV_ERR_SSL_CERT_REVOKED));
  client->renewal.renew = [](orvel_client*, void*, int) { return 0; };
  EXPECT_TRUE(is_retryable_error(*client, -KIV_ERR_SSL_CERT_REVOKED));
  EXPECT_FALSE(is_retryable_error(*client, -KIV_ERR_SSL_SERVER_CERT));
  client->trust.pin.emplace();
  EXPECT_TRUE(is_retryable_error(*client, -KIV_ERR_SSL_SERVER_CERT));
}
