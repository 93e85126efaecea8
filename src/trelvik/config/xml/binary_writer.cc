#include "trelvik/config/xml/binary_writer.h"

#include "trelvik/config/xml/binary_format.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file.h"

namespace Xml {
namespace {

constexpr char kUnreadHeaderByte = 1;

// ConvertToUtf8 stops at a zero unit, which a text of the tree may hold.
std::string WholeTextToUtf8(Common::StringView text) {
  std::string bytes = Common::ConvertToUtf8(text);
  for (size_t zero = text.find(u'\0'); zero != text.npos; zero = text.find(u'\0', zero + 1)) {
    bytes += '\0' + Common::ConvertToUtf8(text.substr(zero + 1));
  }
  return bytes;
}

}  // namespace

void binary_writer::unparse(const xml_parser::tag& root) {
  out_ = kBinaryMagic;
  out_ += {kOldBinaryVersion, kUnreadHeaderByte};
  unparseTag(root);
}

void binary_writer::unparseTag(const xml_parser::tag& tag) {
  writeName(tag.Name);
  out_ += static_cast<char>(tag.Attributes.size());
  for (const auto& [name, attribute] : tag.Attributes) {
    writeName(name);
    unparseText(attribute.Value);
  }

  SAFE_ASSERT(tag.Text.size() == tag.Children.size() + 1);
  writeNumber(tag.Text.size());
  for (size_t i = 0; i < tag.Text.size(); ++i) {
    unparseText(tag.Text[i]);
    if (i < tag.Children.size()) unparseTag(*tag.Children[i]);
  }
  drain();
}

void binary_writer::unparseText(Common::StringView text) { writeCounted(WholeTextToUtf8(text)); }

void binary_writer::writeName(std::string_view name) {
  const auto [entry, first_use] = name_indexes_.emplace(name, name_indexes_.size());
  writeNumber(entry->second);
  if (first_use) writeCounted(name);
}

void binary_writer::writeCounted(std::string_view bytes) {
  writeNumber(bytes.size());
  out_ += bytes;
}

void binary_writer::writeNumber(size_t number) {
  for (; number > kNumberGroupMask; number >>= kNumberGroupBits) {
    out_ += static_cast<char>(number | kNumberContinues);
  }
  out_ += static_cast<char>(number);
}

void binary_writer::drain() {
  file_.Write(out_.data(), out_.size());
  out_.clear();
}

}  // namespace Xml
