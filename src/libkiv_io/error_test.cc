#include "libkiv_io/error.h"

#include <gtest/gtest.h>

#include <set>

namespace {

static_assert(!std::is_convertible_v<kiv_sys_result, int> &&
              !std::is_convertible_v<int, kiv_sys_result>);

TEST(Error, ErrnoValuesBecomeTheNumbersThatCallersCompareWith) {
  const std::pair<int, std::vector<int>> cases[] = {
      {KIV_ERR_OK, {0}},
      {KIV_ERR_NO_MEMORY, {ENOMEM}},
      {KIV_ERR_NET, {ECONNREFUSED, EHOSTUNREACH, ENETUNREACH, ENETDOWN, EADDRNOTAVAIL}},
      {KIV_ERR_NO_SPACE, {ENOSPC, EDQUOT}},
      {KIV_ERR_IO, {EIO, EBUSY, 399, 405}},
      {KIV_ERR_NOT_FOUND, {ENOENT}},
      {KIV_ERR_NET_ABORT, {ECONNRESET, EPIPE, ECONNABORTED, ENOTCONN}},
      {KIV_ERR_TIMEOUT, {ETIMEDOUT}},
      {KIV_ERR_CANCELED, {ECANCELED}},
      {KIV_ERR_IS_DIR, {EISDIR}},
      {KIV_ERR_NOT_EMPTY, {ENOTEMPTY}},
      {KIV_ERR_INVALID, {EINVAL}},
      {KIV_ERR_RESOURCE_LIMIT, {EMFILE, ENFILE}},
      {KIV_ERR_TRY_AGAIN, {EAGAIN}},
      {KIV_ERR_READ_ONLY, {EROFS}},
      {KIV_ERR_NOT_PERMITTED, {EACCES, EPERM}},
      {KIV_ERR_NOT_SUPPORTED, {ENOTSUP, ENOSYS}},
      {KIV_ERR_EXISTS, {EEXIST}},
      {KIV_ERR_STALE, {ESTALE}},
      {KIV_ERR_SSL, {KIV_ERR_SSL}},
      {KIV_ERR_SSL_SERVER_CERT, {KIV_ERR_SSL_SERVER_CERT}},
  };
  for (const auto& [number, errno_values] : cases) {
    for (const int value : errno_values)
      EXPECT_EQ(kiv_sys_result::failure(value).to_err(), -number) << value;
  }
}

TEST(Error, EveryNumberKeepsItsNameAndHasATextOfItsOwn) {
  const std::pair<int, const char*> numbers[] = {
      {0, "KIV_ERR_OK"},
      {1, "KIV_ERR_NO_MEMORY"},
      {2, "KIV_ERR_PROTOCOL"},
      {3, "KIV_ERR_AUTH"},
      {4, "KIV_ERR_NET"},
      {5, "KIV_ERR_NO_SPACE"},
      {6, "KIV_ERR_IO"},
      {8, "KIV_ERR_NOT_FOUND"},
      {9, "KIV_ERR_GATEWAY"},
      {10, "KIV_ERR_NET_ABORT"},
      {11, "KIV_ERR_CONNECT_TIMEOUT"},
      {12, "KIV_ERR_AUTH_TIMEOUT"},
      {13, "KIV_ERR_TIMEOUT"},
      {14, "KIV_ERR_WRITE_TIMEOUT"},
      {15, "KIV_ERR_RESOLVE"},
      {19, "KIV_ERR_CANCELED"},
      {21, "KIV_ERR_WRONG_LOCK_ID"},
      {22, "KIV_ERR_LOCKED"},
      {23, "KIV_ERR_MOVED"},
      {25, "KIV_ERR_IS_DIR"},
      {26, "KIV_ERR_NOT_EMPTY"},
      {27, "KIV_ERR_HOLE"},
      {29, "KIV_ERR_INVALID"},
      {30, "KIV_ERR_INVALID_PARAMS"},
      {33, "KIV_ERR_RESOURCE_LIMIT"},
      {34, "KIV_ERR_SERVER"},
      {35, "KIV_ERR_TRY_AGAIN"},
      {36, "KIV_ERR_READ_ONLY"},
      {37, "KIV_ERR_NOT_PERMITTED"},
      {38, "KIV_ERR_NOT_SUPPORTED"},
      {40, "KIV_ERR_UNAVAILABLE"},
      {60, "KIV_ERR_SESSION_LOST"},
      {70, "KIV_ERR_EXISTS"},
      {72, "KIV_ERR_STALE"},
      {78, "KIV_ERR_ADDRESS_CHANGED"},
      {79, "KIV_ERR_WRONG_END_POINT"},
      {80, "KIV_ERR_NO_LEASE"},
      {300, "KIV_ERR_QUOTA"},
      {400, "KIV_ERR_SSL"},
      {401, "KIV_ERR_SSL_CERT_REVOKED"},
      {402, "KIV_ERR_SSL_CERT_EXPIRED"},
      {403, "KIV_ERR_SSL_CERT_UNTRUSTED"},
      {404, "KIV_ERR_SSL_SERVER_CERT"},
  };
  std::set<std::string> texts{kiv_strerror(12345)};
  for (const auto& [number, name] : numbers) {
    EXPECT_STREQ(kiv_errname(-number), name) << number;
    EXPECT_TRUE(texts.insert(kiv_strerror(-number)).second) << number;
  }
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
