#pragma once

#include <openssl/crypto.h>

#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

// A text that is wiped when it goes. It never grows, so it leaves no old copies behind.
class secret_text {
 public:
  secret_text() = default;
  // The pieces, joined.
  explicit secret_text(std::initializer_list<std::string_view> pieces) {
    size_t size = 0;
    for (const std::string_view piece : pieces) size += piece.size();
    bytes_.reserve(size);
    for (const std::string_view piece : pieces)
      bytes_.insert(bytes_.end(), piece.begin(), piece.end());
  }
  // `size` zeros, to be filled through `data`.
  explicit secret_text(size_t size) : bytes_(size) {}

  secret_text(const secret_text&) = default;
  secret_text& operator=(secret_text other) {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~secret_text() {
    if (!bytes_.empty()) OPENSSL_cleanse(bytes_.data(), bytes_.size());
  }

  char* data() { return bytes_.data(); }
  std::string_view view() const { return {bytes_.data(), bytes_.size()}; }

 private:
  std::vector<char> bytes_;
};
