#include "trelvik/core/host/environment.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace Common {
namespace {

TEST(Environment, VariablesCrossAsUtf8) {
  EXPECT_EQ(GetEnvVariable(u"TRELVIK_TEST_UNSET"), u"");

  setenv("TRELVIK_TEST_VALUE", "a\xFF\xFE", 1);
  EXPECT_EQ(GetEnvVariable(u"TRELVIK_TEST_VALUE"), u"");

  SetEnvVariable(u"TRELVIK_TEST_VALUE", u"é€");
  EXPECT_STREQ(getenv("TRELVIK_TEST_VALUE"), "é€");
  EXPECT_EQ(GetEnvVariable(u"TRELVIK_TEST_VALUE"), u"é€");
}

}  // namespace
}  // namespace Common
