#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "libkiv_io/file.h"
#include "libkiv_io/locks.h"

namespace kiv {

// The encrypted side of a TLS link. OpenSSL reads and writes only the two buffers here and so never
// waits; coroutines move the bytes between them and the file below, one at a time in each
// direction. That is what lets one coroutine read the link while another writes it.
//
// Once the file below has failed in a direction, it is not asked again in that direction.
class TlsTransport : public std::enable_shared_from_this<TlsTransport> {
 public:
  explicit TlsTransport(kiv_co_file_ptr file);

  // OpenSSL's end of the buffers. It must not be used after this object is gone.
  BIO* make_bio();

  // Call it when OpenSSL has asked for input, with no switch between. Counts more than 0 when it is
  // worth asking OpenSSL again, and 0 at the end of the stream.
  kiv_sys_result receive();

  std::size_t unsent() const { return output_.size(); }
  // Sends all output. Any failure is final, because it may have cut a record in two.
  kiv_sys_result flush();
  // Has a coroutine of its own do that. The reader must never wait for sending: the peer may be
  // waiting for it to read.
  void flush_in_background();

  // Sends what output the file takes without waiting, and closes it.
  kiv_sys_result close();
  // Ends the background work, so that the file is closed with the last reference.
  void abandon();

 private:
  static int bio_read(BIO* bio, char* buffer, std::size_t size, std::size_t* count);
  static int bio_write(BIO* bio, const char* data, std::size_t size, std::size_t* count);

  kiv_co_file_ptr file_;

  kiv_co_mutex receiving_;
  std::unique_ptr<char[]> input_buffer_;
  std::span<const char> input_;  // What OpenSSL has not taken yet.
  std::uint64_t receptions_ = 0;
  kiv_sys_result receive_failure_;

  kiv_co_mutex sending_;
  std::string output_;
  std::string in_flight_;  // Swapped out of `output_`, which may grow while this is sent.
  kiv_sys_result send_failure_;
  kiv_context_ref background_context_;
  kiv_co_ref background_;
};

}  // namespace kiv
