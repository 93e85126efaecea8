#include "liborvel_client/errors.h"

#include <gtest/gtest.h>

TEST(GatewayCodes, HaveANameAndAMeaning) {
  const struct {
    uint32_t code;
    int meaning;
    const char* name;
  } kCases[] = {
      {0, 0, "success"},
      {0x00980000, KIV_ERR_IO, "ERROR_UNKNOWN"},
      {0x00980028, KIV_ERR_NOT_FOUND, "ERROR_MDS_DB_NOT_FOUND"},
      {0x009800A2, KIV_ERR_IO, "ERROR_MDS_NOT_EXISTS"},
      {0x009800A4, KIV_ERR_GATEWAY, "ERROR_TRANSACTION_NOT_APPLIED"},
      {0x00980902, KIV_ERR_GATEWAY, "unknown ORVELSTORAGE_ERROR_CODE"},
      {0x00980070, KIV_ERR_GATEWAY, "unknown ORVELSTORAGE_ERROR_CODE"},
      {0x00988070, KIV_ERR_NOT_PERMITTED, "ERROR_FRONTEND_NOT_PERMITTED"},
      {0x00988028, KIV_ERR_IO, "unknown ORVELSTORAGE_FATAL_ERROR_CODE"},
      {0x00990028, KIV_ERR_IO, "not a VUZ error"},
  };
  for (const auto& each : kCases) {
    EXPECT_EQ(orvel_err_vuz2kiv(each.code), each.meaning) << std::hex << each.code;
    EXPECT_STREQ(get_gw_error_string(each.code), each.name);
  }
}
