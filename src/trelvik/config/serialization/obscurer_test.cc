#include "trelvik/config/serialization/obscurer.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/support/command.h"
#include "trelvik/config/serialization/processors.h"
#include "trelvik/core/text/base64.h"

namespace {

using Serialization::CreateBlowfishObscurer;

constexpr char kKeyVariable[] = "TARVION_OBSCURE_KEY";

// The openssl program takes keys of 16 bytes: 15 characters and their zero.
TEST(Obscurer, AgreesWithOpenSslOnTheKeyFromTheEnvironment) {
  setenv(kKeyVariable, "0123456789abcde", 1);
  const auto obscurer = CreateBlowfishObscurer();
  unsetenv(kKeyVariable);
  const auto expected = TestSupport::RunCommand(
      "printf '5A3C96E1B07pä€' | iconv -f UTF-8 -t UTF-16LE | openssl enc -bf-cfb -a -A "
      "-provider legacy -provider default -K 30313233343536373839616263646500 -iv "
      "3031323334353637");
  ASSERT_EQ(expected.status, 0);
  EXPECT_EQ(Common::Narrow(obscurer->ObscureString(u"pä€")), expected.output.substr(0, 40));
}

TEST(Obscurer, TheDefaultKeyStillReadsStoredTexts) {
  unsetenv(kKeyVariable);
  const auto& obscurer = Serialization::GlobalObscurationProcessor().DefaultObscurer();
  // Made with another marker, by an independent implementation of the cipher.
  EXPECT_EQ(obscurer.UnobscureString(u"cyurAUvQ65DMjmtjgHQ+OjCivFRtatj3xJx7CufHUb7KEg=="),
            u"secret");
}

TEST(Obscurer, RestoresTextsAndBlocks) {
  const auto obscurer = CreateBlowfishObscurer();
  for (const Common::String& text : {Common::String(), Common::String{0, 0xD800, u'x'}}) {
    EXPECT_EQ(obscurer->UnobscureString(obscurer->ObscureString(text)), text);
  }
  for (const auto& block : {std::vector<uint8_t>(), std::vector<uint8_t>(13, 7)}) {
    EXPECT_EQ(obscurer->ObscureBlob(block).size(), block.size());
    EXPECT_EQ(obscurer->UnobscureBlob(obscurer->ObscureBlob(block)), block);
  }
}

TEST(Obscurer, WhatCannotBeRestoredGivesTheEmptyText) {
  const auto obscurer = CreateBlowfishObscurer();
  const Common::String sound = obscurer->ObscureString(u"abc");
  const Common::String cases[] = {u"",
                                  u" \r\n",
                                  u"QUJD",
                                  u"*" + sound,
                                  sound.substr(0, sound.find(u'=')),
                                  Common::Widen(Base64::Encode(std::string(25, 'x')))};
  for (const Common::String& obscured : cases) {
    EXPECT_EQ(obscurer->UnobscureString(obscured), u"") << Common::Narrow(obscured);
  }
  EXPECT_EQ(obscurer->UnobscureString(u" " + sound + u"\r\n"), u"abc");
}

}  // namespace
