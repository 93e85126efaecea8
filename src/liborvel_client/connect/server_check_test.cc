#include "liborvel_client/connect/server_check.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "liborvel_client/testing/identities.h"

TEST(PinnedCertificate, MayBeAQuarterOfAnHourOffInEveryTimeZone) {
  const struct {
    long from_s, until_s;
    int result;
  } kCases[] = {{-9000, -600, 0},
                {-9000, -1200, -KIV_ERR_SSL_SERVER_CERT},
                {600, 9000, 0},
                {1200, 9000, -KIV_ERR_SSL_SERVER_CERT}};
  setenv("TZ", "EAST-9", 1);
  tzset();
  for (const auto& each : kCases) {
    const test_identity gateway("vuz", "", each.from_s, each.until_s);
    orvel_trust::digest pin;
    X509_digest(gateway.certificate.get(), EVP_sha256(), pin.data(), nullptr);
    EXPECT_EQ(verify_server_cert(pin, gateway.certificate.get()), each.result)
        << each.from_s << " " << each.until_s;
  }
}
