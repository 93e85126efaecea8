#include "liborvel_client/v1/appender.h"

#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/errors.h"
#include "liborvel_client/memory/budget.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/append_requests.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/samples.h"

namespace {

constexpr uint32_t kUTxLimit = 2560 << 10;
constexpr uint32_t kUTxChunkSize = 64 << 10;

constexpr uint32_t kStartMs = 40000;
constexpr uint32_t kAppendSampleMs = 300000;
constexpr uint32_t kResendMs = 180000;

// On a slow link a request is ended before sending its data again would take longer than this.
constexpr uint64_t kOvertimeMs = 60000;

// The first sample and as many typical ones as fit into `limit`.
uint32_t window_for(const orvel_onwire_v1resp_append& terms, uint32_t limit) {
  const uint32_t rest = std::max(limit, terms.first_sample_size) - terms.first_sample_size;
  return terms.first_sample_size + rest - rest % terms.typical_sample_size;
}

bool is_overtime(const v1req& req, uint64_t elapsed_ms, uint64_t sample_size,
                 uint64_t unconfirmed) {
  const uint64_t estimate_ms = unconfirmed * elapsed_ms / sample_size;
  v1req_log(req, KIV_LOG_TRACE, "append_sample: elapsed: %ju, unconfirmed: %ju, timeout: %ju",
            elapsed_ms, unconfirmed, estimate_ms);
  if (estimate_ms < kOvertimeMs) return false;
  v1req_log(req, KIV_LOG_INFO, "force sync because of simple sent overtime %ju", estimate_ms);
  return true;
}

int send_in_time(v1req& req, const v1_sample_header& header, const v1_payload& payload = {}) {
  const scoped_deadline deadline(kAppendSampleMs);
  if (const int error = v1_send_sample(req, header, payload)) return error;
  v1req_log(req, KIV_LOG_DEBUG, "append %u (z: %u, l: %u)", header.size, header.is_zero,
            header.is_last);
  return 0;
}

// After a break the gateway holds what it has acknowledged, and perhaps some of the rest.
int check_server_size(v1req& req, uint64_t server_size, uint64_t confirmed, uint64_t unconfirmed) {
  if (server_size < confirmed) {
    v1req_log(req, KIV_LOG_ERROR, "file size has decreased while resending appended data");
    v1req_log(req, KIV_LOG_ERROR, "file size can't decrease if liborvel_client is the only user");
    return v1req_set_err(req, -KIV_ERR_INVALID);
  }
  if (server_size - confirmed > unconfirmed) {
    v1req_log(req, KIV_LOG_ERROR, "more data was appended to the file than this client has sent");
    v1req_log(req, KIV_LOG_ERROR,
              "extra data can't be appended if liborvel_client is the only user");
    return v1req_set_err(req, -KIV_ERR_INVALID);
  }
  return 0;
}

// Sends a last sample that lands at `position`, and takes its acknowledgement.
int resend_sample(v1req& req, uint64_t position, uint32_t size, const v1_payload& payload) {
  if (const int error = v1_send_sample(req, {.size = size, .is_last = true}, payload)) {
    v1req_log(req, KIV_LOG_WARNING,
              "failed to resend a sample of %u bytes to append at position %#jx: %i (%s)", size,
              position, error, kiv_strerror(error));
    return error;
  }
  v1req_log(req, KIV_LOG_INFO, "resent a sample of %u bytes to append at position %#jx", size,
            position);
  const int result = v1_recv_final_code(req);
  if (result == 0) {
    v1req_log(req, KIV_LOG_DEBUG, "successfully resent %u bytes at position %#jx", size, position);
  } else if (const uint32_t code = req.gateway_code) {
    v1req_log(req, KIV_LOG_WARNING,
              "failed to resend %u bytes at position %#jx, gw_error = %#x (%s)", size, position,
              code, get_gw_error_string(code));
  }
  return result;
}

}  // namespace

v1_appender::v1_appender(v1_file& file)
    : file_(file), context_(kiv_context_alloc(file.client.session.ctx.get())) {
  const auto notify = [this](const char* event, kiv_co_waitqueue& queue) {
    kiv_co_log(KIV_LOG_DEBUG, "%s: orvel_file %p ('%s') %s: have %u bytes in u_tx", file_.tag(),
               &file_, file_.path.c_str(), event, bufqueue_get_size(u_tx_));
    kiv_co_waitqueue_wakeup_all(queue);
  };
  u_tx_.limit = kUTxLimit;
  u_tx_.chunk_size = kUTxChunkSize;
  u_tx_.data_ready = [this, notify] { notify("data_ready", appender_wq_); };
  u_tx_.write_space = [this, notify] { notify("write_space", writers_wq_); };
  coroutine_ = kiv_co_create(context_.get(), [this] {
    appender_co();
    return 0;
  });
  kiv_co_set_name(*coroutine_, "orvel_file %p ('%s') appender", &file, file.path.c_str());
}

v1_appender::~v1_appender() {
  kiv_context_cancel(context_.get());
  kiv_co_join(coroutine_);
  KIV_ASSERT(kiv_co_waitqueue_empty(sync_wq_));
  clear_u_tx();
  orvel_mem_unconfirmed_sub(bufqueue_get_size(unconfirmed_));
}

int v1_appender::append(std::span<const iovec> pieces) {
  if (error_) return report_error();
  const int size = get_iov_size(pieces);
  if (size <= 0) return size;
  if (const int error = orvel_u_tx_write(pieces, size)) {
    kiv_co_log(KIV_LOG_ERROR, "%s: orvel_u_tx_write(%d) failed: %d %s", file_.tag(), size, error,
               kiv_strerror(error));
    kiv_co_log(KIV_LOG_ERROR, "%s: orvel_file_append: orvel_u_tx_write failed %d", file_.tag(),
               error);
    mark_failed(error);
    return report_error();
  }
  accepted_ += size;
  file_.append_offset += size;
  return size;
}

int v1_appender::orvel_u_tx_write(std::span<const iovec> pieces, uint32_t size) {
  const orvel_mem_admission admission(size, writers_wq_);
  while (!error_ && (!admission.is_admitted() || bufqueue_no_space(u_tx_))) {
    if (admission.is_admitted()) {
      kiv_co_log(KIV_LOG_TRACE, "%s: u_tx: waiting for u_tx free space", file_.tag());
    } else {
      kiv_co_log(KIV_LOG_WARNING, "%s: u_tx: waiting for u_tx writers", file_.tag());
    }
    if (const int error = kiv_co_io_wait_cancelable_wq(writers_wq_).to_err()) return error;
  }
  if (error_) return error_;
  for (const iovec& piece : pieces) bufqueue_put_copy(u_tx_, piece.iov_base, piece.iov_len);
  orvel_mem_u_tx_add(size);
  return 0;
}

int v1_appender::sync() {
  const uint64_t target = sync_target_ = accepted_;
  kiv_co_waitqueue_wakeup_all(appender_wq_);
  while (!error_ && acknowledged_ < target) {
    const int error = kiv_co_io_wait_cancelable_wq(sync_wq_).to_err();
    if (error && acknowledged_ < target) mark_failed(error);
  }
  return report_error();
}

int v1_appender::truncate() {
  if (const int error = sync()) return error;
  KIV_ASSERT(is_idle());
  const int error = orvel_with_retries(file_.client, KIV_NO_TIMEOUT,
                                       [this] { return communicate_truncate(file_); });
  if (error) {
    mark_failed(error);  // Nobody knows how long the file is now.
    return error;
  }
  file_.append_offset = file_.info.size = file_.info.ondisk_size = 0;
  return 0;
}

int v1_appender::report_error() {
  return error_ && file_.is_proxy ? std::exchange(error_, -KIV_ERR_NO_LEASE) : error_;
}

uint64_t v1_appender::size_in_memory() const {
  return uint64_t{bufqueue_get_size(unconfirmed_)} + bufqueue_get_size(u_tx_);
}

void v1_appender::copy_from_memory(uint64_t offset, std::span<std::byte> buffer) const {
  for (const bufqueue* queue : {&unconfirmed_, &u_tx_}) {
    const uint64_t skipped = std::min<uint64_t>(offset, bufqueue_get_size(*queue));
    buffer = buffer.subspan(bufqueue_copy_range(*queue, skipped, buffer.data(), buffer.size()));
    offset -= skipped;
  }
  KIV_ASSERT(buffer.empty());
}

void v1_appender::appender_co() {
  while (!kiv_co_ctx_is_canceled()) {
    if (bufqueue_empty(u_tx_)) {
      (void)kiv_co_io_wait_cancelable_wq(appender_wq_);
    } else if (const int error = run_request()) {
      mark_failed(error);
    } else {
      kiv_co_log(KIV_LOG_DEBUG, "%s: appender became inactive", file_.tag());
    }
  }
}

// Runs one append request. After 0 all that it has sent is acknowledged, if need be by others.
int v1_appender::run_request() {
  v1req_ptr req;
  if (const int error = start(req)) return error;
  int error = send_samples(*req);
  if (!error) error = orvel_file_get_ack(*req);
  if (!error) {
    acknowledge(sent_ - acknowledged_);
    return 0;
  }
  if (!is_append_restartable(*req, error)) return error;
  if (file_.is_proxy) return -KIV_ERR_NET;
  v1req_log(*req, KIV_LOG_INFO, "will restart the append of %u bytes at position %#jx",
            bufqueue_get_size(unconfirmed_), file_.info.size);
  req.reset();
  return resend_unconfirmed_data();
}

int v1_appender::start(v1req_ptr& req) {
  kiv_co_log(KIV_LOG_DEBUG, "%s: starting an append to the orvel_file %p ('%s')", file_.tag(),
             &file_, file_.path.c_str());
  orvel_onwire_v1resp_append terms;
  const int error = orvel_with_retries(file_.client, kStartMs, [&] {
    v1req_ptr attempt = v1req_alloc(file_.client, file_.log_tag);
    const int result = begin_append_file(file_, *attempt, terms);
    if (result == 0) req = std::move(attempt);
    return result;
  });
  if (error) return error;
  if (terms.offset != file_.info.size) {
    v1req_log(*req, KIV_LOG_ERROR, "size changed externally from %ju to %ju", file_.info.size,
              terms.offset);
    return v1req_set_err(*req, file_.is_proxy ? -KIV_ERR_NO_LEASE : -KIV_ERR_INVALID);
  }
  typical_sample_size_ = terms.typical_sample_size;
  window_ = window_for(terms, file_.client.unconfirmed_queue_size);
  set_next_sample_size(terms.first_sample_size);
  return 0;
}

// Sends samples as the data comes, up to a last one.
int v1_appender::send_samples(v1req& req) {
  const auto has_full_sample = [this] { return bufqueue_get_size(u_tx_) >= next_sample_size_; };
  while (!kiv_co_ctx_is_canceled()) {
    const bool memory_is_low = orvel_mem_is_low();
    if (memory_is_low && !bufqueue_empty(unconfirmed_)) return force_sync(req);
    const bool flush = memory_is_low || acknowledged_ < sync_target_;
    if (!flush && !has_full_sample() && !cork(req)) return force_sync(req);

    while (!error_ && (flush || has_full_sample())) {
      bool was_last = false;
      if (const int error = send_sample(req, flush, was_last); error || was_last) return error;
    }
  }
  return v1req_set_err(req, -KIV_ERR_CANCELED);
}

int v1_appender::send_sample(v1req& req, bool flush, bool& was_last) {
  const uint32_t size = std::min(bufqueue_get_size(u_tx_), next_sample_size_);
  // The bytes stay where they are when they change queues, and only this coroutine drops any from
  // the second.
  const v1_payload payload = v1_payload_of(u_tx_, 0, size);
  bufqueue_take(unconfirmed_, u_tx_, size);
  orvel_mem_unconfirmed_add(size);
  orvel_mem_u_tx_sub(size);
  sent_ += size;

  const bool fills_window = !file_.is_proxy && bufqueue_get_size(unconfirmed_) >= window_;
  was_last = fills_window || (flush && bufqueue_empty(u_tx_));
  const uint64_t started_ms = get_abs_time_fast_ms();
  if (const int error = send_in_time(req, {size, v1_is_all_zero(payload), was_last}, payload))
    return error;
  if (file_.is_proxy) drop_unconfirmed(size);
  set_next_sample_size(typical_sample_size_);
  if (was_last) return 0;

  const uint64_t elapsed_ms = get_elapsed_time(get_abs_time_fast_ms(), started_ms);
  was_last = is_overtime(req, elapsed_ms, size, bufqueue_get_size(unconfirmed_));
  return was_last ? send_in_time(req, {.is_zero = true, .is_last = true}) : 0;
}

int v1_appender::force_sync(v1req& req) {
  v1req_log(req, KIV_LOG_DEBUG, "forced the gw to sync by sending an empty sample");
  return send_in_time(req, {.is_last = true});
}

// Waits for something to do. False if the request is to be ended instead.
bool v1_appender::cork(const v1req& req) {
  v1req_log(req, KIV_LOG_DEBUG, "waiting for more data from the user");
  const orvel_corked_appender corked(appender_wq_);
  return kiv_co_io_wait_cancelable_wq(appender_wq_, orvel_get_cork_period_ms()) != KIV_TIMED_OUT &&
         !corked.must_flush();
}

int v1_appender::resend_unconfirmed_data() {
  uint64_t arrived = file_.info.size;
  int failed_rounds = 0;
  while (!bufqueue_empty(unconfirmed_)) {
    const uint64_t arrived_before = arrived;
    const int result = orvel_attempt(kResendMs, [&] { return resend_unconfirmed_chunk(arrived); });
    if (result == 0 || arrived > arrived_before) failed_rounds = 0;
    if (result == 0) continue;
    if (const int error = orvel_wait_to_retry(file_.client, ++failed_rounds, result)) return error;
  }
  return 0;
}

// Sends the first sample that the gateway lacks as a request of its own. If it lacks none the
// sample is empty, and gets the acknowledgement that was lost. Raises `arrived` to its file size.
int v1_appender::resend_unconfirmed_chunk(uint64_t& arrived) {
  const v1req_ptr req = v1req_alloc(file_.client, file_.log_tag);
  orvel_onwire_v1resp_append terms;
  if (const int error = begin_append_file(file_, *req, terms)) return error;
  const uint64_t confirmed = file_.info.size;
  const uint32_t unconfirmed = bufqueue_get_size(unconfirmed_);
  v1req_log(*req, KIV_LOG_INFO,
            "resending unconfirmed data from position %#jx, file size on the server is %#jx",
            confirmed, terms.offset);
  if (const int error = check_server_size(*req, terms.offset, confirmed, unconfirmed)) return error;
  arrived = std::max(arrived, terms.offset);

  const auto held = static_cast<uint32_t>(terms.offset - confirmed);
  const uint32_t size = std::min(unconfirmed - held, terms.first_sample_size);
  if (const int error =
          resend_sample(*req, terms.offset, size, v1_payload_of(unconfirmed_, held, size)))
    return error;
  acknowledge(held + size);
  return 0;
}

void v1_appender::set_next_sample_size(uint32_t size) {
  next_sample_size_ = size;
  // The writer must be able to fill a sample, or each would wait for the other.
  u_tx_.limit = std::max(kUTxLimit, size);
  if (!bufqueue_no_space(u_tx_)) kiv_co_waitqueue_wakeup_all(writers_wq_);
}

// Makes the first `size` unconfirmed bytes a part of the file.
void v1_appender::drop_unconfirmed(uint32_t size) {
  KIV_ASSERT(bufqueue_drain(unconfirmed_, size) == size);
  file_.info.size += size;
  file_.info.ondisk_size += size;
  orvel_mem_unconfirmed_sub(size);
}

void v1_appender::acknowledge(uint64_t size) {
  drop_unconfirmed(file_.is_proxy ? 0 : size);
  acknowledged_ += size;
  kiv_co_waitqueue_wakeup_all(sync_wq_);
}

void v1_appender::mark_failed(int error) {
  if (error_) return;
  kiv_co_log(KIV_LOG_WARNING,
             "%s: an error %i (%s) happened during the append operation, appender marked as failed",
             file_.tag(), error, kiv_strerror(error));
  error_ = error;
  clear_u_tx();
  kiv_context_cancel(context_.get());
  for (kiv_co_waitqueue* queue : {&sync_wq_, &appender_wq_, &writers_wq_})
    kiv_co_waitqueue_wakeup_all(*queue);
}

void v1_appender::clear_u_tx() {
  orvel_mem_u_tx_sub(bufqueue_drain(u_tx_, bufqueue_get_size(u_tx_)));
}
