// The fields that the handshake and the messages of protocol version 1 are made of
// (docs/storage-protocol.md).
//
// A writer and a reader take the same calls, so that one function describes a message for both
// directions:
//
//     static void fields(auto& io, auto& m) { io.file(m.file); io(m.lock_id, m.lock_level); }
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/error.h"
#include "liborvel_client/session/conn_io.h"

// The sizes of a receiver's buffers, which hold a terminator too.
inline constexpr uint32_t kV1NameCapacity = 512;
inline constexpr uint32_t kV1SuffixCapacity = 256;

// The longest string that the client's operations take from a gateway.
inline constexpr uint32_t kV1MaxStringSize = 1 << 20;

void bq_put_int(bufqueue& queue, std::unsigned_integral auto value) {
  bufqueue_put_copy(queue, &value, sizeof value);
}
void bq_put_string(bufqueue& queue, std::string_view text);

// Both are -KIV_ERR_PROTOCOL if the queue holds too little.
int bq_get_int(bufqueue& queue, std::unsigned_integral auto& value) {
  if (bufqueue_get_size(queue) < sizeof value) return -KIV_ERR_PROTOCOL;
  bufqueue_get_copy(queue, &value, sizeof value);
  return 0;
}
int bq_get_string(bufqueue& queue, std::string& text);

// Appends fields to a queue.
class v1_writer {
 public:
  explicit v1_writer(bufqueue& queue) : queue_(queue) {}

  // False once a string was longer than its receiver takes.
  bool ok() const { return ok_; }

  void operator()(std::unsigned_integral auto... values) { (bq_put_int(queue_, values), ...); }
  void text(std::string_view value, uint32_t capacity) {
    ok_ = ok_ && value.size() < capacity;
    bq_put_string(queue_, value);
  }
  void file(const auto& value) {
    text(value.name, kV1NameCapacity);
    text(value.suffix, kV1SuffixCapacity);
  }
  void filler(size_t size) {
    for (size_t i = 0; i < size; ++i) bq_put_int(queue_, uint8_t{0});
  }

  // A count, as wide as `max_count`, and then `describe` for each element.
  template <std::unsigned_integral Count, class Element>
  void list(const std::vector<Element>& elements, Count /*max_count*/, const auto& describe) {
    const auto count = static_cast<Count>(elements.size());
    bq_put_int(queue_, count);
    for (Count i = 0; i < count; ++i) describe(elements[i]);
  }

 private:
  bufqueue& queue_;
  bool ok_ = true;
};

// Reads fields from a connection. After its first failure it reads nothing more.
class v1_reader {
 public:
  enum class text_limit { kCapacity, kMaxStringSize };

  explicit v1_reader(msr_conn& conn, text_limit limit = text_limit::kCapacity)
      : conn_(conn), limit_(limit) {}

  int error() const { return error_; }

  void operator()(std::unsigned_integral auto&... values) { (bytes(&values, sizeof values), ...); }
  void bytes(void* buffer, size_t size);
  void text(std::string& value, uint32_t capacity);
  void file(auto& value) {
    text(value.name, kV1NameCapacity);
    text(value.suffix, kV1SuffixCapacity);
  }
  void filler(size_t size);

  template <std::unsigned_integral Count, class Element>
  void list(std::vector<Element>& elements, Count max_count, const auto& describe) {
    Count count = 0;
    (*this)(count);
    if (!error_ && count > max_count) error_ = -KIV_ERR_PROTOCOL;
    elements.clear();
    while (!error_ && elements.size() < count) describe(elements.emplace_back());
  }

 private:
  msr_conn& conn_;
  const text_limit limit_;
  int error_ = 0;
};
