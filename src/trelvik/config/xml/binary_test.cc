#include <gtest/gtest.h>

#include "trelvik/config/testing/xml_text.h"
#include "trelvik/file/file_error.h"

namespace {

using namespace std::string_literals;
using namespace TestSupport;

// Both are <r a="é">x<a/>z</r>. The second also repeats the attribute, and has a further child with
// binary data before it.
const std::string kOldVersion =
    "BXML\1\1"
    "\0\1r\1"
    "\1\1a\2é"
    "\2\1x"
    "\1\0\1\0"
    "\1z"s;
const std::string kNewVersion =
    "BXML\2\xFF"
    "\1\1r"
    "\2\1a\4é"
    "\2\2?"
    "\0"
    "\2x"
    "\2\0\0\0"
    "\5\xFF\xFE"
    "\2\0\0\0"
    "\2z"
    "\0"s;

std::string Repeat(const std::string& piece, size_t times) {
  std::string whole;
  while (times-- > 0) whole += piece;
  return whole;
}

TEST(BinaryXml, WritesTheOldVersion) {
  EXPECT_EQ(WriteXml(ReadXml("<r a='é'>x<a/>z</r>").Document, 0xF), kOldVersion);

  const std::string text(200, 't');
  EXPECT_EQ(WriteXml(ReadXml("<r>" + text + "</r>").Document, xml_parser::kBinary),
            "BXML\1\1\0\1r\0\1\xC8\1"s + text);
}

TEST(BinaryXml, RefusesMoreAttributesThanItCanCount) {
  xml_parser document = NestedDocument(2);
  xml_parser::tag& child = *document.Root->Children[0];
  for (int i = 0; i < 255; ++i) child.setString("n" + std::to_string(i), u"v");
  EXPECT_EQ(Outline(*ReadXml(WriteXml(document, xml_parser::kBinary)).Document.Root),
            Outline(*document.Root));
  child.setString("more", u"v");
  EXPECT_THROW(WriteXml(document, xml_parser::kBinary), Common::Error);
}

TEST(BinaryXml, ReadsBothVersions) {
  const std::pair<std::string, const char*> cases[] = {{kOldVersion, "r{a=é}(x|a()|z)"},
                                                       {kNewVersion, "r{a=é}(x|a()||a()|z)"}};
  for (const auto& [bytes, outline] : cases) {
    const auto read = ReadXml(bytes);
    ASSERT_TRUE(read.Complete);
    EXPECT_EQ(Outline(*read.Document.Root), outline);
  }

  const auto rootless = ReadXml("BXML\2\1\0"s);
  EXPECT_TRUE(rootless.Complete && !rootless.Document.Root);
  const auto unknown_version = ReadXml("BXML\3" + kOldVersion.substr(5));
  EXPECT_TRUE(!unknown_version.Complete && !unknown_version.Document.Root);
}

TEST(BinaryXml, ADocumentCutAnywhereEndsWithEndOfFile) {
  for (const std::string& bytes : {kOldVersion, kNewVersion}) {
    for (size_t size = 4; size < bytes.size(); ++size) {
      const auto read = ReadXml(bytes.substr(0, size));
      EXPECT_FALSE(read.Complete) << size;
      EXPECT_EQ(read.FileError, kFileEof) << size;
    }
  }
}

TEST(BinaryXml, HostileCountsAndLengthsCostNothing) {
  const std::string old_root = "BXML\1\1\0\1r\0"s;
  const std::string largest = "\xFF\xFF\xFF\xFF\x0F";
  const std::string long_name = "\x80\x80\x04" + std::string(65536, 'n');
  const std::tuple<const char*, std::string, Common::ErrorCode> cases[] = {
      {"no texts", old_root + "\0\0"s, kFileCorrupted},
      {"countless children", old_root + largest + '\0', kFileEof},
      {"endless text", old_root + '\1' + largest + "x", kFileEof},
      {"old nesting", old_root + "\2\0"s + Repeat("\0\0\2\0"s, 1000), kFileCorrupted},
      {"new nesting", "BXML\2\1\1\1r\0\0"s + Repeat("\1\0\0"s, 1000), kFileCorrupted},
      {"repeated name", "BXML\2\1\1" + long_name + "\0\0"s + Repeat("\1\0\0\0\0"s, 100'000) + '\0',
       kFileCorrupted},
  };
  for (const auto& [what, bytes, code] : cases) {
    const auto read = ReadXml(bytes);
    EXPECT_FALSE(read.Complete) << what;
    EXPECT_EQ(read.FileError, code) << what;
  }
}

}  // namespace
