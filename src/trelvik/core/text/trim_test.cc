#include "trelvik/core/text/trim.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

TEST(Trim, RemovesAsciiWhiteSpaceFromTheEndsOnly) {
  EXPECT_EQ(Trim(" \t\n\v\f\ra b\r\n"), "a b");
  EXPECT_EQ(Trim(u" \t\r\n"), u"");
  EXPECT_EQ(Trim(u"\u00A0a\u0120"), u"\u00A0a\u0120");

  Common::String left = u" a ";
  Common::String right = left;
  Detail::LeftTrim(left);
  Detail::RightTrim(right);
  EXPECT_EQ(left, u"a ");
  EXPECT_EQ(right, u" a");
}

}  // namespace
}  // namespace Core
