#pragma once

#include <openssl/crypto.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "libkiv_io/file.h"
#include "liborvel_client/session/connection.h"

// The bytes that pairs of hexadecimal digits stand for; spaces are ignored.
inline std::string from_hex(std::string hex) {
  std::erase(hex, ' ');
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) {
    bytes += static_cast<char>(OPENSSL_hexchar2int(hex[i]) << 4 | OPENSSL_hexchar2int(hex[i + 1]));
  }
  return bytes;
}

// A stream that delivers `input` and then ends, and keeps what is written to it.
struct scripted_peer : kiv_co_file {
  explicit scripted_peer(std::string its_input = {})
      : kiv_co_file(-1), input(std::move(its_input)) {}

  kiv_sys_result read(void* buffer, size_t size, uint64_t, unsigned flags) override {
    if (flags & KIV_IO_PARTIAL) size = std::min(size, piece_size);
    const size_t count = input.copy(static_cast<char*>(buffer), size);
    input.erase(0, count);
    return kiv_sys_result::counted(count);
  }
  kiv_sys_result write(const void* data, size_t size, uint64_t, unsigned) override {
    output.append(static_cast<const char*>(data), size);
    return kiv_sys_result::counted(size);
  }
  kiv_sys_result sync(unsigned) override { return KIV_OK; }
  kiv_sys_result close() override { return KIV_OK; }

  std::string input;
  std::string output;
  size_t piece_size = SIZE_MAX;  // The most that a partial read gets.
};

// A connection to such a stream.
struct scripted_conn : msr_conn {
  explicit scripted_conn(std::string input = {})
      : msr_conn(std::make_unique<scripted_peer>(std::move(input)), /*is_tls=*/false) {}
  scripted_peer& peer() const { return static_cast<scripted_peer&>(*file); }
};
