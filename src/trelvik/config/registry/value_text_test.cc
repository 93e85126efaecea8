#include "trelvik/config/registry/value_text.h"

#include <gtest/gtest.h>

#include "trelvik/core/testing/error_codes.h"

namespace Common::Registry {
namespace {

using Lines = std::vector<String>;
using Bytes = std::vector<uint8_t>;

TEST(RegistryValueText, EachKindHasItsForm) {
  const std::pair<RegValueData, TypeAndData> cases[] = {
      {u"a \"b\"", {u"TString", u"\"a \"b\"\""}},
      {Lines{u"a", u"", u"c"}, {u"TMultiString", u"\"a\n\nc\""}},
      {UINT32_MAX, {u"Tdword", u"\"4294967295\""}},
      {UINT64_MAX, {u"Tqword", u"\"18446744073709551615\""}},
      {Bytes{0xFF, 0}, {u"TBinaryValue", u"\"/wA=\""}},
      {TypedBinaryValue{0x1A2B, {}}, {u"TTypedBinaryValue", u"\"00001A2B;\""}},
  };
  for (const auto& [value, stored] : cases) {
    EXPECT_EQ(Serialize(value).Type, stored.Type);
    EXPECT_EQ(Serialize(value).Data, stored.Data);
    RegValueData back;
    EXPECT_FALSE(Deserialize(stored, back));
    EXPECT_EQ(back, value) << Narrow(stored.Type);
  }
  EXPECT_EQ(Serialize(Lines()).Data, u"\"\"");
}

TEST(RegistryValueText, ReadsWhatOthersWrite) {
  const std::pair<TypeAndData, RegValueData> cases[] = {
      {{u"TString", u"bare"}, u"bare"},
      {{u"TString", u"one\"quote"}, u"one\"quote"},
      {{u"TString", u"x\"in\"y"}, u"in"},
      {{u"TMultiString", u""}, Lines{u""}},
      {{u"TMultiString", u"a\n"}, Lines{u"a"}},
      {{u"Tdword", u" +7"}, uint32_t{7}},
      {{u"Tdword", u"-1"}, UINT32_MAX},
      {{u"Tdword", u"2\u0131\u0100x"}, uint32_t{21}},
      {{u"TBinaryValue", u" QU\nI= "}, Bytes{'A', 'B'}},
      {{u"TTypedBinaryValue", u"     fF ;QQ=="}, TypedBinaryValue{0xFF, {'A'}}},
  };
  for (const auto& [stored, expected] : cases) {
    RegValueData value;
    EXPECT_FALSE(Deserialize(stored, value));
    EXPECT_EQ(value, expected) << Narrow(stored.Data);
  }
}

TEST(RegistryValueText, ARefusalLeavesTheValueAlone) {
  const TypeAndData cases[] = {
      {u"Tdword", u""},
      {u"Tdword", u"1 "},
      {u"Tdword", u"4294967296"},
      {u"Tqword", u"18446744073709551616"},
      {u"TBinaryValue", u"QQ"},
      {u"TTypedBinaryValue", u"0000001;"},
      {u"TTypedBinaryValue", u"000000001;"},
      {u"TTypedBinaryValue", u"0000000G;"},
      {u"TTypedBinaryValue", u"00000001;*"},
  };
  RegValueData value = u"kept";
  for (const TypeAndData& stored : cases) {
    EXPECT_EQ(Deserialize(stored, value).Code(), kRegFailedToReadValue) << Narrow(stored.Data);
  }
  EXPECT_EQ(Deserialize({u"tstring", u"x"}, value).Code(), kRegBadValueType);
  EXPECT_EQ(value, RegValueData(u"kept"));
}

}  // namespace
}  // namespace Common::Registry
