#include "trelvik/config/xml/text_input.h"

#include "trelvik/config/xml/binary_format.h"
#include "trelvik/file/file.h"

namespace Xml {
namespace {

constexpr size_t kBlockSize = 32768;
constexpr uint32_t kTabWidth = 8;

}  // namespace

bool TextInput::LooksAt(std::string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    if (Peek(i) != static_cast<unsigned char>(text[i])) return false;
  }
  return true;
}

void TextInput::Advance(size_t count) {
  for (; count > 0; --count) {
    const char byte = buffer_[cursor_++];
    if (byte == '\n') {
      position_ = {position_.Line + 1, 0};
    } else {
      position_.Column += byte == '\t' ? kTabWidth - position_.Column % kTabWidth : 1;
    }
  }
}

bool TextInput::Skip(std::string_view text) {
  if (!LooksAt(text)) return false;
  Advance(text.size());
  return true;
}

bool TextInput::Fill(size_t wanted) {
  buffer_.erase(0, cursor_);
  cursor_ = 0;
  while (buffer_.size() < wanted && !end_reached_) {
    // The first read stops where the binary reader would take the file over.
    const size_t size = started_ ? kBlockSize : kBinaryMagic.size();
    const size_t kept = buffer_.size();
    size_t done = 0;
    buffer_.resize(kept + size);
    source_.Read(buffer_.data() + kept, size, done);
    buffer_.resize(kept + done);
    started_ = true;
    end_reached_ = done == 0;
  }
  return buffer_.size() >= wanted;
}

}  // namespace Xml
