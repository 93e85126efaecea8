#include "libkiv_io/internal/tls_transport.h"

#include <openssl/bio.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "libkiv_io/bug.h"

namespace kiv {
namespace {

constexpr std::size_t kInputBufferSize = 128 * 1024;

TlsTransport& transport_of(BIO* bio) { return *static_cast<TlsTransport*>(BIO_get_data(bio)); }

}  // namespace

TlsTransport::TlsTransport(kiv_co_file_ptr file)
    : file_(std::move(file)), input_buffer_(new char[kInputBufferSize]) {}

BIO* TlsTransport::make_bio() {
  static BIO_METHOD* const method = [] {
    BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "kiv transport");
    KIV_ASSERT(made);
    BIO_meth_set_read_ex(made, bio_read);
    BIO_meth_set_write_ex(made, bio_write);
    BIO_meth_set_ctrl(
        made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
    return made;
  }();
  BIO* bio = BIO_new(method);
  KIV_ASSERT(bio);
  BIO_set_data(bio, this);
  BIO_set_init(bio, 1);
  return bio;
}

int TlsTransport::bio_read(BIO* bio, char* buffer, std::size_t size, std::size_t* count) {
  std::span<const char>& input = transport_of(bio).input_;
  BIO_clear_retry_flags(bio);
  *count = std::min(size, input.size());
  if (*count == 0) {
    BIO_set_retry_read(bio);
    return 0;
  }
  std::memcpy(buffer, input.data(), *count);
  input = input.subspan(*count);
  return 1;
}

int TlsTransport::bio_write(BIO* bio, const char* data, std::size_t size, std::size_t* count) {
  transport_of(bio).output_.append(data, size);
  *count = size;
  return 1;
}

kiv_sys_result TlsTransport::receive() {
  const std::uint64_t seen = receptions_;
  if (const kiv_sys_result locked = kiv_co_mutex_lock_cancelable(receiving_); locked.failed())
    return locked;
  const std::lock_guard lock(receiving_, std::adopt_lock);
  // The other coroutine has received meanwhile, maybe just what this one is waiting for.
  if (receptions_ != seen || !input_.empty()) return kiv_sys_result::counted(1);
  if (receive_failure_.failed()) return receive_failure_;

  const kiv_sys_result result =
      kiv_co_file_read_ex(*file_, input_buffer_.get(), kInputBufferSize, KIV_IO_PARTIAL);
  // The caller's own deadline or cancellation loses no input; a later read may go on.
  if (result.failed() && result != kiv_co_ctx_state()) receive_failure_ = result;
  if (result.count() > 0) ++receptions_;
  input_ = {input_buffer_.get(), result.count()};
  return result;
}

kiv_sys_result TlsTransport::flush() {
  if (const kiv_sys_result locked = kiv_co_mutex_lock_cancelable(sending_); locked.failed()) {
    if (send_failure_.ok()) send_failure_ = locked;
    return send_failure_;
  }
  const std::lock_guard lock(sending_, std::adopt_lock);
  while (send_failure_.ok() && !output_.empty()) {
    in_flight_.swap(output_);
    const kiv_sys_result result =
        kiv_co_file_write_ex(*file_, in_flight_.data(), in_flight_.size());
    if (result.count() < in_flight_.size())
      send_failure_ = result.failed() ? result : KIV_CONNECTION_RESET;
    in_flight_.clear();
  }
  output_.clear();
  return send_failure_;
}

void TlsTransport::flush_in_background() {
  if (output_.empty() || !kiv_co_is_done(background_)) return;
  if (!background_context_) background_context_ = kiv_context_alloc(nullptr);
  // A failure is kept for the next write to report.
  background_ = kiv_co_create(background_context_.get(),
                              [self = shared_from_this()] { return self->flush().to_err(); });
}

kiv_sys_result TlsTransport::close() {
  abandon();
  kiv_co_join(background_);
  if (receive_failure_.ok()) {
    // A deadline that passes at the first wait, whatever the state of the caller's context.
    const kiv_co_ctx_scope scope(nullptr);
    kiv_co_ctx_set_timeout_(0);
    static_cast<void>(flush());  // Only a farewell is left, which the peer may not wait for.
  }
  return kiv_co_file_close(std::move(file_));
}

void TlsTransport::abandon() { kiv_context_cancel(background_context_.get()); }

}  // namespace kiv
