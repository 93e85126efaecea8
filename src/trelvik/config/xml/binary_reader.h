#pragma once

#include "trelvik/config/xml/document.h"
#include "trelvik/config/xml/reader_interface.h"

namespace Xml {

// Builds the tree of a binary document. Binary data has no place in it and is left out.
class binary_reader final : private xml_reader_interface {
 public:
  explicit binary_reader(xml_parser& document) : document_(document) {}

  // `file` stands behind the magic. The result is that of doParse.
  bool parse(i_file& file) { return doParse(file); }

 private:
  void onElementStart(std::string name) override;
  void onElementEnd() override;
  void onAttributeFound(std::string name, Common::String value) override;
  void onTextFound(Common::String text) override;

  xml_parser& document_;
  xml_parser::tag* open_ = nullptr;  // the innermost element that has not ended
};

}  // namespace Xml
