#pragma once

#include <openssl/ssl.h>

#include <concepts>
#include <cstddef>
#include <memory>
#include <stdexcept>

// The client has gone, or has said what this peer doesn't understand.
struct Hangup : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// A TLS link to one client, for the thread that serves it. Whatever fails throws a `Hangup`.
class Link {
 public:
  // Takes the connected socket over, and shakes hands.
  Link(SSL_CTX* settings, int socket);
  ~Link();
  Link(const Link&) = delete;
  Link& operator=(const Link&) = delete;

  void Read(void* data, size_t size);
  // Goes out with the next `Read` at the latest, or with the end of this link.
  void Write(const void* data, size_t size);

  // The next bytes as a little-endian number.
  template <std::unsigned_integral Integer>
  Integer Read() {
    Integer value;
    Read(&value, sizeof value);
    return value;
  }

 private:
  const std::unique_ptr<SSL, decltype(&SSL_free)> ssl_;
};
