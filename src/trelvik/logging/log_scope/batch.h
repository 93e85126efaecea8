#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

namespace Logging {

// The lines of consecutive events, back to back, to be taken in chunks of whole events.
class Batch {
 public:
  // True when text that was there already had to move to a larger buffer.
  bool Append(std::string_view event);

  // Takes events until they reach `limit` bytes, so the last one may pass it. The text is valid
  // until the next Append or Clear.
  std::string_view GetNextChunk(size_t limit);

  // The bytes that have not been taken.
  size_t Size() const { return text_.size() - taken_bytes_; }
  bool Empty() const { return Size() == 0; }

  size_t Capacity() const { return text_.capacity(); }
  // Keeps the memory.
  void Clear();

 private:
  std::vector<char> text_;
  std::vector<size_t> lengths_;
  size_t taken_bytes_ = 0;
  size_t taken_events_ = 0;
};

}  // namespace Logging
