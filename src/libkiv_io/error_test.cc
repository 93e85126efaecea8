#include "libkiv_io/error.h"

#include <gtest/gtest.h>

#include <set>

namespace {

static_assert(!std::is_convertible_v<kiv_sys_result, int> &&
              !std::is_convertible_v<int, kiv_sys_result>);

TEST(Error, ErrnoValuesBecomeTheNumbersThatCallersCompareWith) {
  const std::pair<int, std::vector<int>> cases[] = {
      {0, {0}},
      {1, {ENOMEM}},
      {4, {ECONNREFUSED, EHOSTUNREACH, ENETUNREACH, ENETDOWN, EADDRNOTAVAIL}},
      {5, {ENOSPC, EDQUOT}},
      {6, {EIO, EBUSY, 399, 405}},
      {8, {ENOENT}},
      {10, {ECONNRESET, EPIPE, ECONNABORTED, ENOTCONN}},
      {13, {ETIMEDOUT}},
      {19, {ECANCELED}},
      {25, {EISDIR}},
      {26, {ENOTEMPTY}},
      {29, {EINVAL}},
      {33, {EMFILE, ENFILE}},
      {35, {EAGAIN}},
      {36, {EROFS}},
      {37, {EACCES, EPERM}},
      {38, {ENOTSUP, ENOSYS}},
      {70, {EEXIST}},
      {72, {ESTALE}},
      {400, {400}},
      {404, {404}},
  };
  for (const auto& [number, errno_values] : cases) {
    for (const int value : errno_values)
      EXPECT_EQ(kiv_sys_result::failure(value).to_err(), -number) << value;
  }
}

TEST(Error, EveryNumberInUseHasATextOfItsOwn) {
  std::set<std::string> texts{kiv_strerror(12345)};
  for (const int number :
       {0,  1,  2,  3,  4,  5,  6,  8,  9,  10, 11, 12, 13,  14,  15,  19,  21,  22,
        29, 30, 33, 36, 37, 38, 60, 70, 72, 78, 79, 80, 300, 400, 401, 402, 403, 404}) {
    EXPECT_TRUE(texts.insert(kiv_strerror(-number)).second) << number;
  }
  EXPECT_STREQ(kiv_errname(8), "KIV_ERR_NOT_FOUND");
  EXPECT_EQ(kiv_errname(12345), nullptr);
  EXPECT_STREQ(kiv_sys_result::failure(KIV_ERR_SSL).text(), kiv_strerror(KIV_ERR_SSL));
  const char* kept = KIV_CONNECTION_RESET.text();
  EXPECT_STRNE(KIV_TRY_AGAIN.text(), kept);
  EXPECT_STREQ(kept, "Connection reset by peer");
  char text[26];
  EXPECT_EQ(kiv_sys_strerror_r(ENOENT, text, 25), -1);
  EXPECT_EQ(kiv_sys_strerror_r(ENOENT, text, 26), 0);
  EXPECT_STREQ(text, "No such file or directory");
}

}  // namespace
