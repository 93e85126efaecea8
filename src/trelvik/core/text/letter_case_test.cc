#include "trelvik/core/text/letter_case.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>

namespace Common {
namespace {

TEST(LetterCase, UsesTheFullMappingWhateverTheLocale) {
  UErrorCode status = U_ZERO_ERROR;
  icu::Locale::setDefault("tr", status);
  String text = u"straße οδος i";
  EXPECT_TRUE(ConvertToUpperCase(text));
  EXPECT_EQ(text, u"STRASSE ΟΔΟΣ I");
  EXPECT_TRUE(ConvertToLowerCase(text));
  EXPECT_EQ(text, u"strasse οδος i");
}

}  // namespace
}  // namespace Common
