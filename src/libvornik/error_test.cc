#include "libvornik/error.h"

#include <gtest/gtest.h>

#include "libkiv_io/error.h"

namespace {

TEST(ArchiveErrors, KeepTheirNumbers) {
  const std::pair<ar_err, int> cases[] = {
      {AR_ERR_NOT_FOUND, -5001},
      {AR_ERR_ACCESS, -5002},
      {AR_ERR_CORRUPTED, -5003},
      {AR_ERR_NOT_SUPPORTED, -5004},
      {AR_ERR_IO, -5005},
      {AR_ERR_NO_SPACE, -5006},
      {AR_ERR_READ_ONLY, -5007},
      {AR_ERR_OUT_OF_RANGE, -5008},
      {AR_ERR_NO_MEMORY, -5009},
      {AR_ERR_TOO_MANY_FILES, -5010},
      {AR_ERR_HOLE, -5011},
      {AR_ERR_CANCELED, -5012},
      {AR_ERR_SIMULATED_FAULT, -5013},
      {AR_ERR_PASSWORD_REQUIRED, -5014},
      {AR_ERR_LOCKED, -5015},
      {AR_ERR_NET_TIMEOUT, -5016},
      {AR_ERR_NET_FAILED, -5017},
      {AR_ERR_NOT_CURRENT_SLICE, -5018},
      {AR_ERR_CHANGED, -5019},
      {AR_ERR_VERSION, -5020},
      {AR_ERR_EXISTS, -5021},
      {AR_ERR_FILE_NOT_FOUND, -5022},
      {AR_ERR_SPACE_ALLOC, -5098},
      {AR_ERR_INVALID_PARAMS, -5099},
      {AR_ERR_INTERNAL, -5100},
  };
  for (const auto& [code, number] : cases) EXPECT_EQ(code, number);
}

TEST(ArchiveErrors, RuntimeNumbersComeBackAsTheirGroup) {
  const struct {
    int number, code, back;
    bool is_io;
  } cases[] = {{0, 0, 0, false},
               {KIV_ERR_NO_MEMORY, AR_ERR_IO, KIV_ERR_IO, true},
               {KIV_ERR_NOT_FOUND, AR_ERR_FILE_NOT_FOUND, KIV_ERR_NOT_FOUND, true},
               {KIV_ERR_NET_ABORT, AR_ERR_NET_FAILED, KIV_ERR_NET, true},
               {KIV_ERR_WRITE_TIMEOUT, AR_ERR_NET_TIMEOUT, KIV_ERR_TIMEOUT, true},
               {KIV_ERR_CANCELED, AR_ERR_CANCELED, KIV_ERR_CANCELED, false},
               {KIV_ERR_LOCKED, AR_ERR_LOCKED, KIV_ERR_LOCKED, true},
               {KIV_ERR_NOT_SUPPORTED, AR_ERR_IO, KIV_ERR_IO, true},
               {KIV_ERR_QUOTA, AR_ERR_NO_SPACE, KIV_ERR_NO_SPACE, true},
               {KIV_ERR_SSL_CERT_UNTRUSTED, AR_ERR_ACCESS, KIV_ERR_NOT_PERMITTED, true},
               {KIV_ERR_SSL_SERVER_CERT, AR_ERR_IO, KIV_ERR_IO, true}};
  for (const auto& c : cases) {
    EXPECT_EQ(ar_kiv_error(c.number), c.code) << c.number;
    EXPECT_EQ(ar_error_to_kiv(c.code), c.back) << c.number;
    EXPECT_EQ(ar_error_is_io(c.code), c.is_io) << c.number;
  }
}

TEST(ArchiveErrors, NumbersOutsideTheFamilyHaveATextButNoWayBack) {
  EXPECT_STREQ(ar_strerror(AR_ERR_SPACE_ALLOC), "Space allocation failed");
  for (const int code : {1, -5023, -5097, -5101}) EXPECT_STREQ(ar_strerror(code), "Unknown error");
  EXPECT_DEATH(ar_error_to_kiv(AR_ERR_HOLE), "ar_error_to_kiv");
}

TEST(ArchiveErrors, TheFirstErrorWinsUnlessAnotherIsMovedIn) {
  ar_error kept;
  for (const int code : {-4, -5}) {
    ar_error next{.code = code, .path = "/1/a"};
    ar_error_test_and_set(&kept, &next);
    EXPECT_EQ(kept.code, -4);
    EXPECT_EQ(next.code, 0);
  }
  ar_error last{.code = -6};
  ar_error_move(&kept, &last);
  EXPECT_EQ(kept.code, -6);
  EXPECT_EQ(kept.path, "");
}

}  // namespace
