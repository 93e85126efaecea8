#include "trelvik/config/xml/text_writer.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <string>

#include "trelvik/config/xml/characters.h"
#include "trelvik/file/file.h"

namespace Xml {
namespace {

constexpr std::string_view kDeclaration = R"(<?xml version="1.0" encoding="UTF-8" ?>)";
constexpr std::string_view kLineBreak = "\r\n";
constexpr UChar32 kZeroWidthSpace = 0x200B;
constexpr UChar32 kReplacementCharacter = 0xFFFD;

// A surrogate without its partner counts as a code point.
std::u32string CodePoints(Common::StringView text) {
  std::u32string code_points;
  for (size_t i = 0; i < text.size();) {
    char32_t c = 0;
    U16_NEXT(text, i, text.size(), c);
    code_points += c;
  }
  return code_points;
}

// Appends the UTF-8 form; a line feed becomes a line break.
void EncodeChar(std::string& out, char32_t c) {
  if (c == '\n') {
    out += kLineBreak;
    return;
  }
  char bytes[U8_MAX_LENGTH];
  size_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, c);
  out.append(bytes, length);
}

enum class Place { kAttribute, kContent };

// Writes a reference for whatever the reader would drop, join or refuse.
void EncodeString(std::string& out, Common::StringView text, Place place) {
  const std::u32string code_points = CodePoints(text);
  bool after_space = true;
  for (const char32_t& c : code_points) {
    after_space = c == ' ' && !after_space && &c != &code_points.back();
    if (after_space) {
      out += ' ';
    } else if (c <= ' ' || !IsLiteral(c)) {
      out += "&#" + std::to_string(c) + ';';
    } else if (c == '"' && place == Place::kAttribute) {
      out += "&quot;";
    } else if (c == '&') {
      out += "&amp;";
    } else if (c == '<') {
      out += "&lt;";
    } else {
      EncodeChar(out, c);
    }
  }
}

// Text of several lines stays readable as a CDATA section, if one can hold it.
bool SuitsCData(Common::StringView text) {
  if (text.find(u'\n') == text.npos || text.find(u"]]>") != text.npos) return false;
  const std::u32string code_points = CodePoints(text);
  return std::all_of(code_points.begin(), code_points.end(),
                     [](char32_t c) { return IsLiteral(c) && c != '\r'; });
}

void EncodeContent(std::string& out, Common::StringView text) {
  if (!SuitsCData(text)) return EncodeString(out, text, Place::kContent);
  out += "<![CDATA[";
  for (const char32_t c : CodePoints(text)) EncodeChar(out, c);
  out += "]]>";
}

void EncodeComment(std::string& out, Common::StringView text) {
  out += "<!-- ";
  for (const char32_t c : CodePoints(text)) {
    if (c == '-' && out.back() == '-') EncodeChar(out, kZeroWidthSpace);
    EncodeChar(out, IsLiteral(c) ? c : kReplacementCharacter);
  }
  out += " -->";
}

class TextWriter {
 public:
  TextWriter(o_file& file, bool indented) : file_(file), indented_(indented) {}

  void WriteDocument(const xml_parser::tag& root, uint32_t flags) {
    if (flags & xml_parser::kByteOrderMark) out_ += kByteOrderMark;
    if (!(flags & xml_parser::kNoDeclaration)) out_.append(kDeclaration).append(kLineBreak);
    WriteTag(root, 0);
    out_ += kLineBreak;
    Drain();
  }

 private:
  void WriteTag(const xml_parser::tag& tag, size_t depth) {
    if (tag.Name == xml_parser::tag::CommentTagName) return EncodeComment(out_, tag.Text.front());

    WriteStartTag(tag);
    const bool on_one_line = tag.Children.empty() && (depth > 0 || !indented_);
    if (on_one_line && tag.Text.front().empty()) {
      out_ += indented_ ? " />" : "/>";
      return;
    }
    out_ += '>';
    if (on_one_line) {
      EncodeContent(out_, tag.Text.front());
    } else {
      WriteContent(tag, depth);
    }
    out_ += "</" + tag.Name + '>';
  }

  void WriteStartTag(const xml_parser::tag& tag) {
    out_ += '<' + tag.Name;
    for (const auto& [name, attribute] : tag.Attributes) {
      out_ += ' ' + name + "=\"";
      EncodeString(out_, attribute.Value, Place::kAttribute);
      out_ += '"';
    }
  }

  void WriteContent(const xml_parser::tag& tag, size_t depth) {
    for (size_t i = 0; i < tag.Children.size(); ++i) {
      // A space beside a child is written as a line break, which reads back as that space.
      Common::StringView text = tag.Text[i];
      const bool spaced = text.ends_with(u' ');
      if (spaced) text.remove_suffix(1);
      WriteSegment(text, /*after_child=*/i > 0, depth + 1);
      if (spaced || indented_) BreakLine(depth + 1);
      Drain();
      WriteTag(*tag.Children[i], depth + 1);
    }
    WriteSegment(tag.Text.back(), /*after_child=*/!tag.Children.empty(), depth + 1);
    if (indented_) BreakLine(depth);
  }

  void WriteSegment(Common::StringView text, bool after_child, size_t depth) {
    if (text.empty()) return;
    const bool spaced = after_child && text.size() > 1 && text.starts_with(u' ');
    if (spaced) text.remove_prefix(1);
    if (spaced || indented_) BreakLine(depth);
    EncodeContent(out_, text);
  }

  void BreakLine(size_t depth) { out_.append(kLineBreak).append(indented_ ? depth : 0, '\t'); }

  void Drain() {
    file_.Write(out_.data(), out_.size());
    out_.clear();
  }

  o_file& file_;
  const bool indented_;
  std::string out_;
};

}  // namespace

void WriteText(const xml_parser::tag& root, o_file& file, uint32_t flags) {
  TextWriter(file, (flags & xml_parser::kIndent) != 0).WriteDocument(root, flags);
}

}  // namespace Xml
