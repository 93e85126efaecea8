#include <gtest/gtest.h>

#include "trelvik/config/testing/xml_text.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_error.h"

namespace {

using namespace std::string_literals;
using namespace TestSupport;

TEST(XmlTextReader, BuildsTheTree) {
  const std::pair<const char*, const char*> cases[] = {
      {"<a/>", "a()"},
      {"<a>  x \r\n\t y  </a  >", "a(x y)"},
      {"<a>x <b/> y</a>", "a(x |b()| y)"},
      {"<a> <b/> </a>", "a(|b()|)"},
      {"<_:a-1.b x = ' 1  2 'y=\"&#32;'\"/>", "_:a-1.b{x=1 2}{y= '}()"},
      {"<a>&amp;&apos;&gt;&lt;&quot; &#65;&#x1F600;&#x00e9;</a>", "a(&'><\" A😀é)"},
      {"<a>é中😀\x7F</a>", "a(é中😀\x7F)"},
      {"<a>x <![CDATA[ <x>\r\n\t& ]]]></a>", "a(x  <x>\n\t& ])"},
      {"<a>x <!-- a -- b --> y<?pi > ?>z</a>", "a(x yz)"},
      {"\xEF\xBB\xBF<?xml version='1.0'?>\n<!DOCTYPE a>\n<a/>\n<!-- c --> <!-- open", "a()"},
      {"<a xml:space='preserve'> x  <b xml:space='default'> </b></a>\n",
       "a{xml:space=preserve}( x  |b{xml:space=default}( )|)"},
      {"<a><b xml:space='preserve'/>  y  z </a>", "a(|b{xml:space=preserve}()|  y z)"},
  };
  for (const auto& [text, outline] : cases) {
    const auto read = ReadXml(text);
    ASSERT_TRUE(read.Complete) << text;
    EXPECT_EQ(Outline(*read.Document.Root), outline);
  }
}

TEST(XmlTextReader, TellsWhereADocumentIsMalformed) {
  const std::tuple<std::string, uint32_t, uint32_t> cases[] = {
      {"", 1, 1},
      {"text", 1, 1},
      {"\xEF\xBB\xBF"
       "BXML",
       1, 4},
      {"<1/>", 1, 1},
      {"<a>", 1, 4},
      {"<a></A>", 1, 4},
      {"<a></a x>", 1, 8},
      {"<a/><b/>", 1, 5},
      {"<a/>x", 1, 5},
      {"<a/>\0"s, 1, 5},
      {"<a x='1' x='2'/>", 1, 10},
      {"<a x=1/>", 1, 5},
      {"<a x/>", 1, 5},
      {"<a x='<'/>", 1, 7},
      {"<a>&foo;</a>", 1, 4},
      {"<a>&#;</a>", 1, 4},
      {"<a>&#1f;</a>", 1, 4},
      {"<a>&#x110000;</a>", 1, 4},
      {"<a>&#18446744073709551681;</a>", 1, 4},
      {"<a><!-- open", 1, 13},
      {"<!DOCTYPE a [", 1, 13},
      {"<a>\r\n\t\x01</a>", 2, 9},
      {"<a>é\xC0\xA9</a>", 1, 6},
      {"<a>x\xEF\xBF\xBF</a>", 1, 5},
      {"<a>x\xED\xA0\x80</a>", 1, 5},
      {"<a>x\xF4\x90\x80\x80</a>", 1, 5},
      {"<a>x\xE4\xB8", 1, 5},
  };
  for (const auto& [text, line, column] : cases) {
    const auto read = ReadXml(text);
    EXPECT_FALSE(read.Complete) << text;
    EXPECT_EQ(std::pair(read.Line, read.Column), std::pair(line, column)) << text;
  }
}

TEST(XmlTextReader, TokensSpanBlocks) {
  const std::string tail = "<name v='&#233;'>中<![CDATA[]]]></name></a>";
  for (size_t shift = 0; shift < tail.size(); ++shift) {
    const auto read = ReadXml("<a>" + std::string(32769 - shift, ' ') + tail);
    ASSERT_TRUE(read.Complete) << shift;
    EXPECT_EQ(Outline(*read.Document.Root), "a(|name{v=é}(中])|)");
  }
}

// Gives its text `repeats` times, and then fails.
class FailingSource : public i_file {
 public:
  FailingSource(std::string text, size_t repeats) : text_(text), size_(text.size() * repeats) {}

  void Read(void* buffer, size_t size, size_t& done) override {
    for (done = 0; done < size && Delivered < size_; ++done) {
      static_cast<char*>(buffer)[done] = text_[Delivered++ % text_.size()];
    }
    if (done == 0) last_error = FileError(LINE_TAG, kFileReadError);
  }

  size_t Delivered = 0;

 private:
  std::string text_;
  size_t size_;
};

TEST(XmlTextReader, AReadErrorFailsEvenAWellFormedDocument) {
  FailingSource source("<a/>", 1);
  uint32_t line = 0, column = 0;
  EXPECT_FALSE(xml_parser().read(&source, line, column));
}

TEST(XmlTextReader, AMillionNestedElementsAreRefusedWithinTheFirstBlock) {
  FailingSource source("<a>", 1'000'000);
  uint32_t line = 0, column = 0;
  EXPECT_FALSE(xml_parser().read(&source, line, column));
  EXPECT_EQ(column, 3 * 1000 + 1);
  EXPECT_LE(source.Delivered, 4 + 32768);
}

}  // namespace
