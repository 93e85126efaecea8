#include "trelvik/config/xml/binary_reader.h"

namespace Xml {

void binary_reader::onElementStart(std::string name) {
  if (open_ != nullptr) {
    open_ = &open_->appendTag(std::move(name));
    return;
  }
  document_.Root = std::make_unique<xml_parser::tag>(std::move(name));
  open_ = document_.Root.get();
}

void binary_reader::onElementEnd() { open_ = open_->Parent; }

void binary_reader::onAttributeFound(std::string name, Common::String value) {
  open_->Attributes.try_emplace(std::move(name), std::move(value));
}

void binary_reader::onTextFound(Common::String text) { open_->Text.back() = std::move(text); }

}  // namespace Xml
