#include "trelvik/config/xml/reader_interface.h"

#include <algorithm>
#include <map>
#include <memory>

#include "trelvik/config/xml/binary_format.h"
#include "trelvik/config/xml/document.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_error.h"

namespace Xml {
namespace {

constexpr size_t kBinaryBlockSize = 65536;

// One byte repeats a name of any length, so a small file could fill the memory with copies.
constexpr uint64_t kFreeNameBytes = 16 << 20;
constexpr uint64_t kNameBytesPerFileByte = 256;

// ConvertFromUtf8 stops at a zero byte, which a text may hold.
Common::String WholeTextFromUtf8(std::string_view bytes) {
  Common::String text = Common::ConvertFromUtf8(bytes);
  for (size_t zero = bytes.find('\0'); zero != bytes.npos; zero = bytes.find('\0', zero + 1)) {
    text += u'\0' + Common::ConvertFromUtf8(bytes.substr(zero + 1));
  }
  return text;
}

// What both versions share. Once the file is in error, every read gives 0 or nothing.
class xml_reader_core {
 public:
  xml_reader_core(i_file& file, xml_reader_interface& callbacks)
      : callbacks_(callbacks), file_(file) {}
  virtual ~xml_reader_core() = default;

  // Reads and reports one element, the root having depth 1. False when there was none.
  virtual bool readTag(size_t depth) = 0;

 protected:
  bool good() const { return !file_.HasError(); }

  void reportDamage(Common::LineTag tag) {
    if (good()) file_.last_error = FileError(tag, kFileCorrupted);
  }

  // Reads the name that `index` stands for and reports the start of its element.
  bool startElement(uint32_t index, size_t depth) {
    std::string name = readName(index);
    if (depth > xml_parser::kMaxDepth) reportDamage(LINE_TAG);
    if (!good()) return false;
    callbacks_.onElementStart(std::move(name));
    return true;
  }

  std::string readName(uint32_t index) {
    const auto [entry, first_use] = names_.try_emplace(index);
    if (first_use) entry->second = readBinary(readNumber());
    name_bytes_ += entry->second.size();
    if (name_bytes_ > kFreeNameBytes + kNameBytesPerFileByte * file_bytes_) reportDamage(LINE_TAG);
    return entry->second;
  }

  Common::String readText(size_t length) { return WholeTextFromUtf8(readBinary(length)); }

  // The length is believed only as far as the file bears it out.
  std::string readBinary(size_t length) {
    std::string bytes;
    while (bytes.size() < length && hasBytes()) {
      const size_t piece = std::min(length - bytes.size(), block_.size() - cursor_);
      bytes.append(block_, cursor_, piece);
      cursor_ += piece;
    }
    return good() ? bytes : std::string();
  }

  uint8_t readByte() { return hasBytes() ? static_cast<uint8_t>(block_[cursor_++]) : 0; }

  uint32_t readNumber() {
    uint32_t number = 0;
    for (unsigned shift = 0;; shift = (shift + kNumberGroupBits) % UINT32_WIDTH) {
      const uint32_t byte = readByte();
      number += (byte & kNumberGroupMask) << shift;
      if (!(byte & kNumberContinues)) return good() ? number : 0;
    }
  }

  xml_reader_interface& callbacks_;

 private:
  // Whether a byte follows in the block, or else in the file, whose end is an error here.
  bool hasBytes() {
    if (cursor_ < block_.size()) return good();
    size_t done = 0;
    block_.resize(kBinaryBlockSize);
    if (good()) file_.Read(block_.data(), block_.size(), done);
    block_.resize(done);
    cursor_ = 0;
    file_bytes_ += done;
    if (done == 0 && good()) file_.last_error = FileError(LINE_TAG, kFileEof);
    return good();
  }

  i_file& file_;
  std::string block_;
  size_t cursor_ = 0;
  std::map<uint32_t, std::string> names_;
  uint64_t file_bytes_ = 0;
  uint64_t name_bytes_ = 0;
};

// Version 1: lists are counted.
class xml_reader_binary_old final : public xml_reader_core {
 public:
  using xml_reader_core::xml_reader_core;

  bool readTag(size_t depth) override {
    if (!startElement(readNumber(), depth)) return false;
    for (unsigned count = readByte(); count > 0 && good(); --count) {
      std::string name = readName(readNumber());
      callbacks_.onAttributeFound(std::move(name), readText(readNumber()));
    }

    uint32_t text_count = readNumber();
    if (text_count == 0) reportDamage(LINE_TAG);
    do {
      callbacks_.onTextFound(readText(readNumber()));
    } while (--text_count > 0 && readTag(depth + 1));
    callbacks_.onElementEnd();
    return true;
  }
};

// Version 2: lists end with the name index 0, and a length's lowest bit marks binary data.
class xml_reader_binary_new final : public xml_reader_core {
 public:
  using xml_reader_core::xml_reader_core;

  bool readTag(size_t depth) override {
    const uint32_t index = readNumber();
    if (index == kEndOfList || !startElement(index, depth)) return false;
    readAttributes();
    do {
      readTextOrBinary();
    } while (readTag(depth + 1));
    callbacks_.onElementEnd();
    return true;
  }

 private:
  static constexpr uint32_t kEndOfList = 0;

  void readAttributes() {
    for (uint32_t index = readNumber(); index != kEndOfList; index = readNumber()) {
      std::string name = readName(index);
      // A value is text, whatever the lowest bit of its length says.
      callbacks_.onAttributeFound(std::move(name), readText(readNumber() >> 1));
    }
  }

  void readTextOrBinary() {
    const uint32_t length = readNumber();
    if (length & 1) {
      callbacks_.onBinaryFound(readBinary(length >> 1));
    } else {
      callbacks_.onTextFound(readText(length >> 1));
    }
  }
};

}  // namespace

bool xml_reader_interface::doParse(i_file& file) {
  struct {
    uint8_t Version = 0;
    uint8_t Unread = 0;
  } header;
  file.Read(&header, sizeof header);

  std::unique_ptr<xml_reader_core> reader;
  if (header.Version == kOldBinaryVersion) {
    reader = std::make_unique<xml_reader_binary_old>(file, *this);
  } else if (header.Version == kNewBinaryVersion) {
    reader = std::make_unique<xml_reader_binary_new>(file, *this);
  } else {
    return false;
  }
  onDocumentStart();
  reader->readTag(1);
  onDocumentEnd();
  return !file.HasError();
}

}  // namespace Xml
