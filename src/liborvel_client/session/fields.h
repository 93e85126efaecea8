// The fields that frames and their payloads are made of (docs/storage-protocol-2.md): big-endian
// integers, and strings whose length counts a final NUL.
//
// A writer and a reader take the same calls, so that one function describes a message for both
// directions:
//
//     static void fields(auto& io, auto& m) { io(m.flags); io.texts(m.old_path, m.new_path); }
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/error.h"
#include "liborvel_client/identity/secret_text.h"
#include "liborvel_client/session/bytes.h"

// The most that a writer puts into a 16-bit length or count.
inline constexpr size_t kMsrMaxCount = 32767;

// Writes fields one after the other. Without a place to write to, it only measures and checks them.
class msr_writer {
 public:
  explicit msr_writer(char* place = nullptr) : place_(place) {}

  size_t size() const { return size_; }
  // False once a field had a value that the wire cannot carry.
  bool ok() const { return ok_; }
  void require(bool condition) { ok_ = ok_ && condition; }

  void operator()(std::unsigned_integral auto... values) { (number(values, sizeof values), ...); }
  void number(uint64_t value, size_t width);
  void bytes(const void* data, size_t size);
  void filler(size_t size);
  void flags(uint16_t value, uint16_t allowed) {
    KIV_ASSERT((value & ~allowed) == 0);
    (*this)(value);
  }

  // A string is its length and, often some fields later, its characters.
  void length(std::string_view text);
  void characters(std::string_view text);
  void length(const secret_text& text) { length(text.view()); }
  void characters(const secret_text& text) { characters(text.view()); }
  void texts(const auto&... values) {
    (length(values), ...);
    (characters(values), ...);
  }
  // With a length of 32 bits.
  void long_text(std::string_view text);
  // All that is left of the payload.
  void rest(std::string_view data) { bytes(data.data(), data.size()); }

  // Likewise a list is its count and its elements, each of which `describe` is given.
  uint16_t count(const auto& list) {
    require(list.size() <= kMsrMaxCount);
    (*this)(static_cast<uint16_t>(list.size()));
    return list.size();
  }
  void elements(const auto& list, size_t /*count*/, const auto& describe) {
    for (const auto& element : list) describe(element);
  }
  // A list without a count, which ends with the payload.
  void last_elements(const auto& list, const auto& describe) {
    require(list.size() <= kMsrMaxCount);
    elements(list, list.size(), describe);
  }

 private:
  char* const place_;
  size_t size_ = 0;
  bool ok_ = true;
};

// Reads fields from a payload. After its first failure it reads nothing more.
class msr_reader {
 public:
  explicit msr_reader(std::string_view payload) : rest_(payload) {}

  bool ok() const { return ok_; }
  bool is_at_end() const { return rest_.empty(); }
  void require(bool condition) { ok_ = ok_ && condition; }

  void operator()(std::unsigned_integral auto&... values) { (number(values, sizeof values), ...); }
  template <std::unsigned_integral Number>
  void number(Number& value, size_t width) {
    value = static_cast<Number>(take_number(width));
  }
  void bytes(void* buffer, size_t size) { take(size).copy(static_cast<char*>(buffer), size); }
  void filler(size_t size) { take(size); }
  void flags(uint16_t& value, uint16_t /*allowed*/) { (*this)(value); }

  void length(const auto& /*text*/) { lengths_.push_back(take_number(sizeof(uint16_t))); }
  void characters(std::string& text) { text = take_next_text(); }
  void characters(secret_text& text) { text = secret_text({take_next_text()}); }
  void texts(auto&... values) {
    (length(values), ...);
    (characters(values), ...);
  }
  void long_text(std::string& text) { text = take_text(take_number(sizeof(uint32_t))); }
  void rest(std::string& data) { data = take(rest_.size()); }

  uint16_t count(const auto& /*list*/) { return take_number(sizeof(uint16_t)); }
  // The list grows with what is read, not with what the count promises.
  void elements(auto& list, size_t count, const auto& describe) {
    for (list.clear(); ok_ && list.size() < count;) describe(list.emplace_back());
  }
  void last_elements(auto& list, const auto& describe) {
    for (list.clear(); ok_ && !is_at_end();) describe(list.emplace_back());
  }

 private:
  std::string_view take(size_t size);
  uint64_t take_number(size_t width);
  std::string_view take_text(size_t size);
  std::string_view take_next_text();

  std::string_view rest_;
  std::vector<uint16_t> lengths_;  // Of the strings whose characters are still to come.
  bool ok_ = true;
};

// -KIV_ERR_INVALID_PARAMS for a message that the wire cannot carry.
template <class Message>
int msr_encode(const Message& message, msr_bytes& payload) {
  msr_writer measure;
  Message::fields(measure, message);
  if (!measure.ok()) return -KIV_ERR_INVALID_PARAMS;
  payload = msr_alloc_bytes(measure.size());
  msr_writer writer(payload.data());
  Message::fields(writer, message);
  return 0;
}

// For a message that always fits.
msr_bytes msr_encoded(const auto& message) {
  msr_bytes payload;
  KIV_ASSERT(msr_encode(message, payload) == 0);
  return payload;
}

// -KIV_ERR_PROTOCOL unless the payload is exactly one such message; the record's content is of no
// use then.
template <class Message>
int msr_decode(std::string_view payload, Message& message) {
  msr_reader reader(payload);
  Message::fields(reader, message);
  return reader.ok() && reader.is_at_end() ? 0 : -KIV_ERR_PROTOCOL;
}
