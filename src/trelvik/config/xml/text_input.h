#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

class i_file;

namespace Xml {

struct Position {
  uint32_t Line = 1;
  uint32_t Column = 0;  // in bytes, from 0; a tab moves to the next multiple of 8
};

// The bytes of a text document, with a short look ahead. It keeps one block of the file at a time.
class TextInput {
 public:
  static constexpr int kEnd = -1;

  explicit TextInput(i_file& source) : source_(source) {}

  // The byte that stands `ahead` bytes after the cursor, or kEnd. A failed read ends the input.
  int Peek(size_t ahead = 0) {
    if (cursor_ + ahead >= buffer_.size() && !Fill(ahead + 1)) return kEnd;
    return static_cast<unsigned char>(buffer_[cursor_ + ahead]);
  }

  bool LooksAt(std::string_view text);

  // Moves over bytes that have been peeked at.
  void Advance(size_t count = 1);

  // Moves over `text` if it stands at the cursor.
  bool Skip(std::string_view text);

  Position position() const { return position_; }

 private:
  // Reads until `wanted` bytes follow the cursor; false when the file ends before.
  bool Fill(size_t wanted);

  i_file& source_;
  std::string buffer_;
  size_t cursor_ = 0;
  bool started_ = false;
  bool end_reached_ = false;
  Position position_;
};

}  // namespace Xml
