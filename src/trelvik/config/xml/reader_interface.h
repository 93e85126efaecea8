#pragma once

#include <string>

#include "trelvik/core/text/string.h"

class i_file;

namespace Xml {

// Receives the parts of a binary document in their order. Every element that starts also ends, even
// in a damaged document, where what is reported after the damage means nothing.
class xml_reader_interface {
 public:
  virtual ~xml_reader_interface() = default;

  // Reads a document of either version from a file that stands behind the magic. False for another
  // version and when the file is in error: kFileEof for one cut short, kFileCorrupted for other
  // damage.
  bool doParse(i_file& file);

  virtual void onDocumentStart() {}
  virtual void onDocumentEnd() {}
  virtual void onElementStart(std::string /*name*/) {}
  virtual void onElementEnd() {}
  virtual void onAttributeFound(std::string /*name*/, Common::String /*value*/) {}
  virtual void onTextFound(Common::String /*text*/) {}
  virtual void onBinaryFound(std::string /*bytes*/) {}
};

}  // namespace Xml
