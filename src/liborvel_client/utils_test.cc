#include "liborvel_client/utils.h"

#include <gmock/gmock.h>

#include "libkiv_io/error.h"

TEST(ZeroMemory, NoByteIsOverlooked) {
  EXPECT_TRUE(orvel_is_zero_mem(nullptr, 0));
  EXPECT_FALSE(orvel_is_zero_mem("aaaa", 4));
  for (size_t at = 0; at < 19; ++at) {
    char bytes[19] = {};
    bytes[at] = 1;
    EXPECT_FALSE(orvel_is_zero_mem(bytes, sizeof bytes));
    EXPECT_TRUE(orvel_is_zero_mem(bytes, at));
  }
}

TEST(DigestText, IsSixtyFourDigitsWithColonsAnywhere) {
  const std::string zeros(60, '0');
  unsigned char digest[kOrvelDigestSize];
  for (const std::string& bad : {zeros + "123", zeros + "12345", zeros + "123g"}) {
    EXPECT_EQ(orvel_cert_digest_hex2bin(bad, digest, sizeof digest), -KIV_ERR_INVALID_PARAMS)
        << bad;
  }
  EXPECT_EQ(orvel_cert_digest_hex2bin(zeros + "12", digest, 31), -KIV_ERR_INVALID_PARAMS);

  ASSERT_EQ(orvel_cert_digest_hex2bin(":a::B" + zeros + "1:f:", digest, sizeof digest), 0);
  std::string text;
  ASSERT_EQ(orvel_cert_digest_bin2hex(digest, sizeof digest, &text), 0);
  EXPECT_THAT(text, testing::MatchesRegex("AB(:00){30}:1F"));
}
