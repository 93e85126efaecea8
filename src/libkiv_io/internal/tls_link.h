#pragma once

#include <openssl/ssl.h>

#include <array>
#include <memory>
#include <string>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/internal/io_vector.h"
#include "libkiv_io/internal/tls_transport.h"

namespace kiv {

// The plain side of a TLS link: the coroutine file that `kiv_ssl_socket` makes.
class TlsLink final : public VectoredFile {
 public:
  TlsLink(SSL_CTX& settings, kiv_co_file_ptr file);
  ~TlsLink() override { transport_->abandon(); }

  kiv_sys_result handshake();
  kiv_sys_result sync(unsigned) override { return KIV_OK; }
  kiv_sys_result close() override;

  SSL* ssl() const { return ssl_.get(); }
  const std::string& error_text() const { return error_text_; }
  // Ends the link for good with this TLS number.
  kiv_sys_result fail(kiv_err number, std::string text);
  // The same with the number and the text that OpenSSL's queue of errors gives.
  kiv_sys_result fail_from_openssl();

 private:
  static constexpr std::size_t kRecordSize = SSL3_RT_MAX_PLAIN_LENGTH;

  // What a call of OpenSSL came to.
  enum class Step { done, wants_input, peer_closed, failed };

  kiv_sys_result read_into(std::span<const iovec> buffers, std::uint64_t offset,
                           unsigned flags) override;
  kiv_sys_result write_from(std::span<const iovec> buffers, std::uint64_t offset,
                            unsigned flags) override;

  template <class Call>
  Step call_openssl(Call call);
  kiv_sys_result read_some(void* buffer, std::size_t size);
  kiv_sys_result send(std::span<const iovec> buffers);
  kiv_sys_result encrypt(const void* data, std::size_t size);
  Step set_aside_input();
  kiv_sys_result continue_handshake(Step step);
  kiv_sys_result explain_send_failure(kiv_sys_result failure);
  kiv_sys_result noted(kiv_sys_result result);

  std::shared_ptr<TlsTransport> transport_;
  std::unique_ptr<SSL, decltype(&SSL_free)> ssl_;
  kiv_sys_result failure_;  // Of TLS itself; final.
  std::string error_text_;
  bufqueue set_aside_;  // Plain input that the writer had to get out of its way.
  std::array<std::byte, kRecordSize> record_;  // Where the writer joins small buffers.
};

}  // namespace kiv
