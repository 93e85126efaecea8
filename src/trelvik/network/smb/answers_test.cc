#include "trelvik/network/smb/answers.h"

#include <gtest/gtest.h>

namespace LinuxEx {
namespace {

TEST(SmbAnswers, OnlyCompleteEscapesAreDecoded) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(A\x41B)", "AAB"},   {R"(\xc3\xA9)", "é"},      {R"(A\x4)", R"(A\x4)"},
      {R"(\xZZ)", R"(\xZZ)"}, {R"(\x4Z)", R"(\x4Z)"},    {R"(\\x41)", R"(\A)"},
      {R"(\x+9)", "\t"},      {R"(\x5cx41)", R"(\x41)"},
  };
  for (const auto& [field, decoded] : cases) EXPECT_EQ(DecodeString(field), decoded) << field;
}

TEST(SmbAnswers, AnAddressLineEndsWithAFlagOfOneCharacter) {
  const AddressLine plain = ParseAddressLine(R"(127.0.0.1 my\x20pc Büro m)").value();
  EXPECT_EQ(plain.Address, "127.0.0.1");
  EXPECT_EQ(plain.Name, u"my pc");
  EXPECT_EQ(plain.Workgroup, u"Büro");
  EXPECT_FALSE(plain.IsMaster);

  const AddressLine nameless = ParseAddressLine("127.0.0.1  WG M").value();
  EXPECT_EQ(nameless.Name, u"127.0.0.1");
  EXPECT_TRUE(nameless.IsMaster);

  for (const char* line : {"", "a n w", "a n w ", "a n w MM", "a n w M\r", "a n w x M"}) {
    EXPECT_FALSE(ParseAddressLine(line)) << line;
  }
}

TEST(SmbAnswers, HostAndShareLinesNeedTheirSpaces) {
  EXPECT_EQ(ParseHostLine("pc wg any thing").value().Workgroup, u"wg");
  EXPECT_FALSE(ParseHostLine("pc wg"));
  EXPECT_FALSE(ParseHostLine(" wg rest"));

  EXPECT_EQ(ParseShareLine("docs all our files").value().Description, u"all our files");
  EXPECT_EQ(ParseShareLine("docs ").value().Description, u"");
  EXPECT_FALSE(ParseShareLine("docs"));
}

}  // namespace
}  // namespace LinuxEx
