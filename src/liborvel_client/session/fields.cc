#include "liborvel_client/session/fields.h"

#include <cstring>

void msr_writer::number(uint64_t value, size_t width) {
  for (size_t i = 0; place_ && i < width; ++i)
    place_[size_ + i] = static_cast<char>(value >> (8 * (width - 1 - i)));
  size_ += width;
}

void msr_writer::bytes(const void* data, size_t size) {
  if (place_ && size > 0) std::memcpy(place_ + size_, data, size);
  size_ += size;
}

void msr_writer::filler(size_t size) {
  if (place_) std::memset(place_ + size_, 0, size);
  size_ += size;
}

void msr_writer::length(std::string_view text) {
  require(text.size() < kMsrMaxCount);
  number(text.size() + 1, sizeof(uint16_t));
}

void msr_writer::characters(std::string_view text) {
  // The gateway would take what stands before a NUL for the whole.
  require(text.find('\0') == text.npos);
  bytes(text.data(), text.size());
  filler(1);
}

void msr_writer::long_text(std::string_view text) {
  require(text.size() < UINT32_MAX);
  number(text.size() + 1, sizeof(uint32_t));
  characters(text);
}

std::string_view msr_reader::take(size_t size) {
  require(size <= rest_.size());
  if (!ok_) return {};
  const std::string_view taken = rest_.substr(0, size);
  rest_.remove_prefix(size);
  return taken;
}

uint64_t msr_reader::take_number(size_t width) {
  uint64_t value = 0;
  for (const char byte : take(width)) value = value << 8 | static_cast<unsigned char>(byte);
  return value;
}

std::string_view msr_reader::take_text(size_t size) {
  const std::string_view text = take(size);
  require(text.ends_with('\0'));
  return text.substr(0, text.find('\0'));
}

std::string_view msr_reader::take_next_text() {
  const uint16_t size = lengths_.front();
  lengths_.erase(lengths_.begin());
  return take_text(size);
}
