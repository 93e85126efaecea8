// Any bytes are read as XML without harm, as they are and behind the magic of binary XML. What was
// read survives the binary form exactly; what was text can be written and read as text again.

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "trelvik/config/xml/document.h"
#include "trelvik/file/memory_file.h"

namespace {

bool ReadFromStart(ri_file& file, xml_parser& document) {
  file.Rewind();
  uint32_t line = 0, column = 0;
  return document.read(&file, line, column) && document.Root;
}

bool Read(std::string_view magic, std::string_view bytes, xml_parser& document) {
  const auto file = CreateMemoryFile();
  file->Write(magic.data(), magic.size());
  file->Write(bytes.data(), bytes.size());
  return ReadFromStart(*file, document);
}

bool Same(const xml_parser::tag& a, const xml_parser::tag& b) {
  const auto same_attribute = [](const auto& x, const auto& y) {
    return x.first == y.first && x.second.Value == y.second.Value;
  };
  const auto same_child = [](const auto& x, const auto& y) { return Same(*x, *y); };
  return a.Name == b.Name && a.Text == b.Text &&
         std::equal(a.Attributes.begin(), a.Attributes.end(), b.Attributes.begin(),
                    b.Attributes.end(), same_attribute) &&
         std::equal(a.Children.begin(), a.Children.end(), b.Children.begin(), b.Children.end(),
                    same_child);
}

void CheckRoundTrip(const xml_parser& document, uint32_t flags) {
  const auto file = CreateMemoryFile();
  document.write(file.get(), flags);
  if (file->HasError()) return;  // too many attributes
  xml_parser copy;
  if (!ReadFromStart(*file, copy)) std::abort();
  if (flags == xml_parser::kBinary && !Same(*document.Root, *copy.Root)) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  xml_parser document;
  if (Read("BXML", bytes, document)) CheckRoundTrip(document, xml_parser::kBinary);
  if (!bytes.starts_with("BXML") && Read("", bytes, document)) {
    for (const uint32_t flags : {0u, xml_parser::kIndent, xml_parser::kBinary}) {
      CheckRoundTrip(document, flags);
    }
  }
  return 0;
}
