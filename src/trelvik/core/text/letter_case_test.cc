#include "trelvik/core/text/letter_case.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(LetterCase, UsesTheFullMapping) {
  String text = u"straße οδος";
  EXPECT_TRUE(ConvertToUpperCase(text));
  EXPECT_EQ(text, u"STRASSE ΟΔΟΣ");
  EXPECT_TRUE(ConvertToLowerCase(text));
  EXPECT_EQ(text, u"strasse οδος");
}

}  // namespace
}  // namespace Common
