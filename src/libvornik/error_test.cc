#include "libvornik/error.h"

#include <gtest/gtest.h>

namespace {

TEST(ArchiveErrors, RuntimeNumbersComeBackAsTheirGroup) {
  const struct {
    int number, code, back;
    bool is_io;
  } cases[] = {{0, 0, 0, false},       {1, -5005, 6, true},   {8, -5022, 8, true},
               {10, -5017, 4, true},   {14, -5016, 13, true}, {19, -5012, 19, false},
               {22, -5015, 22, true},  {38, -5005, 6, true},  {300, -5006, 5, true},
               {403, -5002, 37, true}, {404, -5005, 6, true}};
  for (const auto& c : cases) {
    EXPECT_EQ(ar_kiv_error(c.number), c.code) << c.number;
    EXPECT_EQ(ar_error_to_kiv(c.code), c.back) << c.number;
    EXPECT_EQ(ar_error_is_io(c.code), c.is_io) << c.number;
  }
}

TEST(ArchiveErrors, NumbersOutsideTheFamilyHaveATextButNoWayBack) {
  EXPECT_STREQ(ar_strerror(-5098), "Space allocation failed");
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
