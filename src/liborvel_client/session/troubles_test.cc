#include "liborvel_client/session/troubles.h"

#include <gtest/gtest.h>

#include <cerrno>

// A machine without IPv6 meets that at once in each round, and the true cause only at its end.
TEST(Troubles, AnAddressWithoutARouteDoesNotHideWhyTheOthersFail) {
  msr_troubles troubles;
  const auto fail = [&](int error) {
    troubles.note({.step = orvel_step::connecting, .connect_errno = error});
    return troubles.last({}).connect_errno;
  };
  EXPECT_EQ(fail(ENETUNREACH), ENETUNREACH);
  EXPECT_EQ(fail(ETIMEDOUT), ETIMEDOUT);
  EXPECT_EQ(fail(ENETUNREACH), ETIMEDOUT);
  troubles.note_connected();
  EXPECT_EQ(fail(ENETUNREACH), ENETUNREACH);
}
