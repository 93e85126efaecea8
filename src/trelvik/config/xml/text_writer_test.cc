#include <gtest/gtest.h>

#include "trelvik/config/testing/xml_text.h"

namespace {

using namespace TestSupport;

constexpr uint32_t kCompact = xml_parser::kNoDeclaration;
constexpr uint32_t kIndented = xml_parser::kNoDeclaration | xml_parser::kIndent;

TEST(XmlTextWriter, LaysDocumentsOut) {
  const std::tuple<const char*, uint32_t, const char*> cases[] = {
      {"<r/>", xml_parser::kByteOrderMark,
       "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\r\n<r/>\r\n"},
      {"<r/>", kIndented, "<r>\r\n</r>\r\n"},
      {"<a y='2' x='1'><b/><c>t</c></a>", kCompact, "<a x=\"1\" y=\"2\"><b/><c>t</c></a>\r\n"},
      {"<a><b><d/></b><c>t</c></a>", kIndented,
       "<a>\r\n\t<b>\r\n\t\t<d />\r\n\t</b>\r\n\t<c>t</c>\r\n</a>\r\n"},
      {"<a>x <b/> y<c/> <d/>z</a>", kCompact, "<a>x\r\n<b/>\r\ny<c/>\r\n<d/>z</a>\r\n"},
      {"<a>x<b/> y</a>", kIndented, "<a>\r\n\tx\r\n\t<b />\r\n\ty\r\n</a>\r\n"},
  };
  for (const auto& [source, flags, expected] : cases) {
    EXPECT_EQ(WriteXml(ReadXml(source).Document, flags), expected);
  }
  EXPECT_EQ(WriteXml(xml_parser(), 0), "");
}

TEST(XmlTextWriter, EscapesWhatTheReaderWouldChange) {
  const std::tuple<Common::String, std::string, std::string> cases[] = {
      {u"  a b ", "&#32; a b&#32;", "&#32; a b&#32;"},
      {u"\"&<>'\t", "&quot;&amp;&lt;>'&#9;", "\"&amp;&lt;>'&#9;"},
      {u"1\n <2", "1&#10; &lt;2", "<![CDATA[1\r\n <2]]>"},
      {u"\n]]>", "&#10;]]>", "&#10;]]>"},
      {u"\r\n", "&#13;&#10;", "&#13;&#10;"},
      {{0xD800, 0xFFFF, 0xD83D, 0xDE00}, "&#55296;&#65535;😀", "&#55296;&#65535;😀"},
  };
  for (const auto& [text, in_attribute, in_content] : cases) {
    xml_parser document = NestedDocument(1);
    document.Root->setString("v", text);
    document.Root->Text[0] = text;
    EXPECT_EQ(WriteXml(document, kCompact),
              "<a v=\"" + in_attribute + "\">" + in_content + "</a>\r\n");
  }
}

TEST(XmlTextWriter, ACommentCannotEndEarly) {
  xml_parser document = NestedDocument(1);
  auto& comment = document.Root->appendTag(std::string(xml_parser::tag::CommentTagName));
  comment.Text[0] = u"a-->b\n<\uFFFF";
  comment.setString("not", u"written");
  EXPECT_EQ(WriteXml(document, kCompact), "<a><!-- a-\u200B->b\r\n<\uFFFD --></a>\r\n");
}

}  // namespace
