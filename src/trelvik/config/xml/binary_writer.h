#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "trelvik/config/xml/document.h"

namespace Xml {

// Writes one document as binary XML of version 1. The caller has checked its depth and its counts
// of attributes; failures are left in the file.
class binary_writer {
 public:
  explicit binary_writer(o_file& file) : file_(file) {}

  void unparse(const xml_parser::tag& root);

 private:
  void unparseTag(const xml_parser::tag& tag);
  void unparseText(Common::StringView text);
  void writeName(std::string_view name);
  void writeCounted(std::string_view bytes);
  void writeNumber(size_t number);
  void drain();

  o_file& file_;
  std::string out_;
  std::map<std::string_view, size_t> name_indexes_;  // the names are the document's
};

}  // namespace Xml
