#include "trelvik/config/xml/document.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <iterator>

#include "trelvik/config/xml/binary_format.h"
#include "trelvik/config/xml/binary_reader.h"
#include "trelvik/config/xml/binary_writer.h"
#include "trelvik/config/xml/scanner.h"
#include "trelvik/config/xml/text_reader.h"
#include "trelvik/config/xml/text_writer.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_error.h"

namespace {

bool FitsFormat(const xml_parser::tag& tag, size_t depth, size_t max_attributes) {
  if (depth > xml_parser::kMaxDepth || tag.Attributes.size() > max_attributes) return false;
  return std::all_of(tag.Children.begin(), tag.Children.end(), [&](const auto& child) {
    return FitsFormat(*child, depth + 1, max_attributes);
  });
}

}  // namespace

bool xml_parser::read(i_file* file, uint32_t& line, uint32_t& column) {
  Root.reset();
  Xml::xml_scanner scanner(*file);
  const bool complete = scanner.token() == Xml::Token::kBinaryMarker
                            ? Xml::binary_reader(*this).parse(*file)
                            : Xml::ParseDocument(*this, scanner);
  line = scanner.position().Line;
  column = scanner.position().Column + 1;
  return complete && !file->HasError();
}

void xml_parser::write(o_file* file, uint32_t flags) const {
  if (!Root || file->HasError()) return;
  const bool binary = (flags & kBinary) != 0;
  if (!FitsFormat(*Root, 1, binary ? Xml::kMaxBinaryAttributes : SIZE_MAX)) {
    file->last_error = FileError(LINE_TAG, kFileWriteError);
    return;
  }
  if (binary) {
    Xml::binary_writer(*file).unparse(*Root);
  } else {
    Xml::WriteText(*Root, *file, flags);
  }
  file->Flush();
}

int xml_parser::tag::attribute::getInt() const {
  const long number = std::strtol(Common::Narrow(Value).c_str(), nullptr, 10);
  return static_cast<int>(std::clamp<long>(number, INT_MIN, INT_MAX));
}

// A program can build a tree of any depth, so it is taken apart without recursion.
xml_parser::tag::~tag() {
  while (!Children.empty()) {
    const std::unique_ptr<tag> last = std::move(Children.back());
    Children.pop_back();
    std::move(last->Children.begin(), last->Children.end(), std::back_inserter(Children));
    last->Children.clear();
  }
}

xml_parser::tag* xml_parser::tag::findTag(std::string_view name) const {
  for (const auto& child : Children) {
    if (child->Name == name) return child.get();
  }
  return nullptr;
}

Common::String xml_parser::tag::getString(std::string_view name,
                                          Common::StringView fallback) const {
  const auto found = Attributes.find(name);
  return found != Attributes.end() ? found->second.Value : Common::String(fallback);
}

std::string xml_parser::tag::getCString(std::string_view name, std::string_view fallback) const {
  const auto found = Attributes.find(name);
  return found != Attributes.end() ? Common::Narrow(found->second.Value) : std::string(fallback);
}

int xml_parser::tag::getInt(std::string_view name, int fallback) const {
  const auto found = Attributes.find(name);
  return found != Attributes.end() ? found->second.getInt() : fallback;
}

void xml_parser::tag::setString(std::string_view name, Common::String value) {
  Attributes.insert_or_assign(std::string(name), std::move(value));
}

xml_parser::tag& xml_parser::tag::insertTag(std::vector<Common::String>::const_iterator position,
                                            std::unique_ptr<tag> child) {
  const ptrdiff_t child_index = std::max<ptrdiff_t>(position - Text.cbegin() - 1, 0);
  child->Parent = this;
  Text.emplace(position);
  return **Children.insert(Children.begin() + child_index, std::move(child));
}

xml_parser::tag& xml_parser::tag::appendTag(std::string name) {
  return insertTag(Text.end(), std::make_unique<tag>(std::move(name)));
}

std::unique_ptr<xml_parser::tag> xml_parser::tag::removeTag(const tag* child) {
  const auto found = std::find_if(Children.begin(), Children.end(),
                                  [&](const auto& candidate) { return candidate.get() == child; });
  if (found == Children.end()) return nullptr;

  // The space that set the child off must neither double nor end up at either end of the content.
  const auto before = Text.begin() + (found - Children.begin());
  const auto after = std::next(before);
  const bool nothing_follows = after->empty() && std::next(after) == Text.end();
  if (before->ends_with(u' ') && (after->starts_with(u' ') || nothing_follows)) {
    before->pop_back();
  } else if (before->empty() && before == Text.begin() && after->starts_with(u' ')) {
    after->erase(0, 1);
  }
  *before += *after;
  Text.erase(after);

  std::unique_ptr<tag> detached = std::move(*found);
  Children.erase(found);
  return detached;
}
