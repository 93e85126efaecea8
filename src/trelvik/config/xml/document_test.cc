#include "trelvik/config/xml/document.h"

#include <gtest/gtest.h>

#include <climits>
#include <random>

#include "trelvik/config/testing/xml_text.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/memory_file.h"

namespace {

using namespace TestSupport;
using tag = xml_parser::tag;

TEST(XmlTag, ReadsAttributesInEachForm) {
  tag element("a");
  element.setString("n", u"7");
  element.setString("n", u" -42abc");
  element.setString("huge", u"4294967297");
  element.setString("word", u"\u00E9\u4E2D");
  EXPECT_EQ(element.getInt("n", 5), -42);
  EXPECT_EQ(element.getInt("huge", 5), INT_MAX);
  EXPECT_EQ(element.getInt("word", 5), 0);
  EXPECT_EQ(element.getInt("N", 5), 5);
  EXPECT_EQ(element.getCString("word"), "\xE9\x2D");
  EXPECT_EQ(element.getCString("absent", "x"), "x");
  EXPECT_EQ(element.getString("absent", u"x"), u"x");
}

TEST(XmlTag, FindsOnlyTheFirstDirectChild) {
  const auto read = ReadXml("<r><a><b/></a><c n='1'/><c n='2'/></r>");
  EXPECT_EQ(read.Document.Root->findTag("c")->getInt("n"), 1);
  EXPECT_EQ(read.Document.Root->findTag("b"), nullptr);
  EXPECT_EQ(read.Document.Root->findTag("C"), nullptr);
}

TEST(XmlTag, InsertsBesideASegment) {
  const char* const expected[] = {"r(|n()|p|a()|q)", "r(p|n()||a()|q)", "r(p|a()|q|n()|)"};
  for (int position = 0; position < 3; ++position) {
    const auto read = ReadXml("<r>p<a/>q</r>");
    tag& root = *read.Document.Root;
    const tag& child = root.insertTag(root.Text.begin() + position, std::make_unique<tag>("n"));
    EXPECT_EQ(child.Parent, &root);
    EXPECT_EQ(Outline(root), expected[position]);
  }
}

TEST(XmlTag, RemovalLeavesNoStraySpace) {
  const std::pair<const char*, const char*> cases[] = {
      {"<r>one <x/> two</r>", "r(one two)"},   {"<r><x/> two</r>", "r(two)"},
      {"<r>one <x/></r>", "r(one)"},           {"<r>one <x/><y/></r>", "r(one |y()|)"},
      {"<r><y/><x/> two</r>", "r(|y()| two)"}, {"<r>one<x/>two</r>", "r(onetwo)"}};
  for (const auto& [text, expected] : cases) {
    const auto read = ReadXml(text);
    tag& root = *read.Document.Root;
    EXPECT_EQ(root.removeTag(&root), nullptr);
    EXPECT_EQ(root.removeTag(root.findTag("x"))->Name, "x");
    EXPECT_EQ(Outline(root), expected);
  }
}

TEST(XmlDocument, AnyTextComesBackInEveryForm) {
  const Common::StringView awkward[] = {u" ", u" ", u"\n", u"\r", u"\t", u"]",         u"]]>",
                                        u"&", u"<", u"\"", u"'",  u"a",  u"\U0001F600"};
  const char16_t odd_units[] = {0, 0x1F, 0x7F, 0x85, 0xD800, 0xDC00, 0xFEFF, 0xFFFE, 0xFFFF};
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    Common::String text;
    for (size_t pieces = random() % 10; pieces > 0; --pieces) {
      const size_t kind = random() % 8;
      if (kind == 0) text += static_cast<char16_t>(random());
      if (kind == 1) text += odd_units[random() % std::size(odd_units)];
      if (kind > 1) text += awkward[random() % std::size(awkward)];
    }
    xml_parser document = NestedDocument(round % 2 + 1);
    tag& leaf = round % 2 ? *document.Root->Children[0] : *document.Root;
    leaf.setString("v", text);
    leaf.Text[0] = text;
    for (const uint32_t flags : {0u, xml_parser::kIndent, xml_parser::kBinary}) {
      const std::string written = WriteXml(document, flags);
      const auto read = ReadXml(written);
      ASSERT_TRUE(read.Complete) << written;
      const tag& back = round % 2 ? *read.Document.Root->Children.at(0) : *read.Document.Root;
      ASSERT_EQ(back.getString("v"), text) << written;
      ASSERT_EQ(back.Text[0], text) << written;
    }
  }
}

TEST(XmlDocument, NestingEndsAtTheLimitInWritingAndDestroying) {
  for (const uint32_t flags : {0u, xml_parser::kBinary}) {
    EXPECT_TRUE(ReadXml(WriteXml(NestedDocument(1000), flags)).Complete);
    for (const size_t depth : {1001, 300'000}) {
      const auto file = CreateMemoryFile();
      NestedDocument(depth).write(file.get(), flags);
      EXPECT_EQ(file->last_error.Code(), kFileWriteError);
      EXPECT_EQ(file->Size(), 0);
    }
  }
}

}  // namespace
