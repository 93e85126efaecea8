#include "libkiv_io/internal/tls_link.h"

#include <openssl/err.h>

#include <algorithm>

#include "libkiv_io/bug.h"

namespace kiv {
namespace {

// What is encrypted for one system call: enough to make that cheap, and still in the cache.
constexpr std::size_t kSendSize = 64 * 1024;

// More than the buffers of a connection hold, so only a peer that stalls a handshake reaches it.
constexpr std::size_t kMaxSetAside = 64 * 1024 * 1024;

// What a broken connection had received is there at once; this bounds the look at any other.
constexpr std::uint32_t kLastWordsMs = 100;

kiv_err classify(unsigned long error) {
  if (ERR_GET_LIB(error) != ERR_LIB_SSL) return KIV_ERR_SSL;
  if (ERR_GET_REASON(error) == SSL_R_CERTIFICATE_VERIFY_FAILED) return KIV_ERR_SSL_SERVER_CERT;
  switch (ERR_GET_REASON(error) - SSL_AD_REASON_OFFSET) {
    case SSL_AD_CERTIFICATE_REVOKED:
      return KIV_ERR_SSL_CERT_REVOKED;
    case SSL_AD_CERTIFICATE_EXPIRED:
      return KIV_ERR_SSL_CERT_EXPIRED;
    case SSL_AD_BAD_CERTIFICATE:
    case SSL_AD_UNSUPPORTED_CERTIFICATE:
    case SSL_AD_CERTIFICATE_UNKNOWN:
    case SSL_AD_UNKNOWN_CA:
    case SSL_AD_ACCESS_DENIED:
      return KIV_ERR_SSL_CERT_UNTRUSTED;
    default:
      return KIV_ERR_SSL;
  }
}

}  // namespace

TlsLink::TlsLink(SSL_CTX& settings, kiv_co_file_ptr file)
    : VectoredFile(file->descriptor()),
      transport_(std::make_shared<TlsTransport>(std::move(file))),
      ssl_(SSL_new(&settings), SSL_free) {
  KIV_ASSERT(ssl_);
  BIO* bio = transport_->make_bio();
  SSL_set_bio(ssl(), bio, bio);
  SSL_set_connect_state(ssl());
}

kiv_sys_result TlsLink::fail(kiv_err number, std::string text) {
  error_text_ = std::move(text);
  return failure_ = kiv_sys_result::failure(number);
}

kiv_sys_result TlsLink::fail_from_openssl() {
  const unsigned long error = ERR_peek_last_error();
  ERR_clear_error();
  const kiv_err number = classify(error);
  const char* reason = ERR_reason_error_string(error);
  std::string text = reason ? reason : kiv_strerror(number);
  if (number == KIV_ERR_SSL_SERVER_CERT) {
    text = text + ": " + X509_verify_cert_error_string(SSL_get_verify_result(ssl()));
  }
  return fail(number, std::move(text));
}

// Keeps the text of a failure that is not TLS's own.
kiv_sys_result TlsLink::noted(kiv_sys_result result) {
  if (result.failed() && failure_.ok()) error_text_ = result.text();
  return result;
}

// OpenSSL's queue of errors belongs to the thread, which all coroutines share: it is cleared before
// the call and read straight after it.
template <class Call>
TlsLink::Step TlsLink::call_openssl(Call call) {
  if (failure_.failed()) return Step::failed;
  ERR_clear_error();
  const int returned = call();
  if (returned > 0) return Step::done;
  const int error = SSL_get_error(ssl(), returned);
  if (error == SSL_ERROR_WANT_READ) return Step::wants_input;
  if (error == SSL_ERROR_ZERO_RETURN) return Step::peer_closed;
  static_cast<void>(fail_from_openssl());
  return Step::failed;
}

kiv_sys_result TlsLink::handshake() {
  for (;;) {
    const Step step = call_openssl([this] { return SSL_do_handshake(ssl()); });
    const kiv_sys_result result = continue_handshake(step);
    if (result.failed()) return noted(explain_send_failure(result));
    if (step == Step::done) return KIV_OK;
  }
}

// Sends what a step of a handshake has produced, be it an alert, and gets what it has asked for.
kiv_sys_result TlsLink::continue_handshake(Step step) {
  if (step == Step::wants_input) {
    // The reader may take the peer's answer while this coroutine sends, so look again first.
    if (transport_->unsent() > 0) return transport_->flush();
    const kiv_sys_result received = transport_->receive();
    return received == kiv_sys_result::counted(0) ? KIV_CONNECTION_RESET : received;
  }
  const kiv_sys_result sent = transport_->flush();
  if (step == Step::failed) return failure_;
  return step == Step::peer_closed ? KIV_CONNECTION_RESET : sent;
}

kiv_sys_result TlsLink::read_into(std::span<const iovec> buffers, std::uint64_t, unsigned flags) {
  if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return noted(state);
  return noted(transfer(buffers, flags, [this](std::span<iovec> rest, std::size_t) {
    return read_some(rest[0].iov_base, rest[0].iov_len);
  }));
}

kiv_sys_result TlsLink::read_some(void* buffer, std::size_t size) {
  while (bufqueue_empty(set_aside_)) {
    std::size_t count = 0;
    const Step step = call_openssl([&] { return SSL_read_ex(ssl(), buffer, size, &count); });
    transport_->flush_in_background();
    if (step == Step::failed) return failure_;
    if (step != Step::wants_input) return kiv_sys_result::counted(count);
    if (const kiv_sys_result received = transport_->receive(); received.count() == 0)
      return received;
  }
  return kiv_sys_result::counted(bufqueue_get_copy(set_aside_, buffer, size));
}

kiv_sys_result TlsLink::write_from(std::span<const iovec> buffers, std::uint64_t, unsigned) {
  if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return noted(state);
  const kiv_sys_result result = send(buffers);
  return result.ok() ? result : noted(explain_send_failure(result));
}

// Whole records are encrypted where they lie; what is smaller is joined with what follows it.
kiv_sys_result TlsLink::send(std::span<const iovec> buffers) {
  IoVector vector(buffers);
  while (!vector.finished()) {
    const iovec first = vector.next().front();
    const void* data = first.iov_base;
    std::size_t size = std::min(first.iov_len, kSendSize) / kRecordSize * kRecordSize;
    if (size > 0) {
      vector.advance(size);
    } else {
      data = record_.data();
      size = vector.gather(record_);
    }
    if (const kiv_sys_result result = encrypt(data, size); result.failed()) return result;
    if (transport_->unsent() < kSendSize && !vector.finished()) continue;
    if (const kiv_sys_result result = transport_->flush(); result.failed()) return result;
  }
  return kiv_sys_result::counted(vector.transferred());
}

kiv_sys_result TlsLink::encrypt(const void* data, std::size_t size) {
  for (;;) {
    Step step;
    if (SSL_in_init(ssl())) {
      // The peer has begun a new handshake and may go on sending data until it hears from us.
      // OpenSSL allows that only inside a read, so it is reading that leads the handshake on.
      step = set_aside_input();
      if (step == Step::wants_input && !SSL_in_init(ssl())) continue;
    } else {
      std::size_t count = 0;
      step = call_openssl([&] { return SSL_write_ex(ssl(), data, size, &count); });
      if (step == Step::done) return KIV_OK;
    }
    if (const kiv_sys_result result = continue_handshake(step); result.failed()) return result;
  }
}

// Reads one record for the reader to find later.
TlsLink::Step TlsLink::set_aside_input() {
  if (bufqueue_get_size(set_aside_) > kMaxSetAside) {
    static_cast<void>(fail(KIV_ERR_SSL, "the peer does not finish its handshake"));
  }
  std::array<std::byte, kRecordSize> plain;
  std::size_t count = 0;
  const Step step =
      call_openssl([&] { return SSL_read_ex(ssl(), plain.data(), plain.size(), &count); });
  bufqueue_put_copy(set_aside_, plain.data(), count);
  return step;
}

// A peer that refuses us sends an alert and closes. Our sending may run into the closed connection
// before anybody has read the alert, which tells much more.
kiv_sys_result TlsLink::explain_send_failure(kiv_sys_result failure) {
  if (failure.to_err() != -KIV_ERR_NET_ABORT) return failure;
  const kiv_co_ctx_scope scope;
  kiv_co_ctx_set_timeout_(kLastWordsMs);
  for (;;) {
    const Step step = set_aside_input();
    if (step == Step::failed) return failure_;
    if (step == Step::peer_closed) return failure;
    if (step == Step::wants_input && transport_->receive().count() == 0) return failure;
  }
}

kiv_sys_result TlsLink::close() {
  if (failure_.ok() && SSL_is_init_finished(ssl())) {
    SSL_shutdown(ssl());
    ERR_clear_error();
  }
  return transport_->close();
}

}  // namespace kiv
