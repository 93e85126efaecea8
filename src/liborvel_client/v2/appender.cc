#include "liborvel_client/v2/appender.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "liborvel_client/memory/budget.h"
#include "liborvel_client/v2/file.h"
#include "liborvel_client/v2/links.h"

namespace {

// What a write is cancelled with when the gateway has confirmed its bytes before it has answered
// it.
constexpr int kConfirmed = -KIV_ERR_EXISTS;

// Hands out the bytes of some pieces as one stream.
class gatherer {
 public:
  explicit gatherer(std::span<const iovec> pieces) : pieces_(pieces) {}

  msr_bytes take(size_t size) {
    msr_bytes bytes = msr_alloc_bytes(size);
    for (size_t filled = 0; filled < size;) {
      const iovec& piece = pieces_.front();
      const size_t count = std::min(piece.iov_len - used_, size - filled);
      std::copy_n(static_cast<const char*>(piece.iov_base) + used_, count, bytes.data() + filled);
      filled += count;
      used_ += count;
      if (used_ < piece.iov_len) continue;
      pieces_ = pieces_.subspan(1);
      used_ = 0;
    }
    return bytes;
  }

 private:
  std::span<const iovec> pieces_;
  size_t used_ = 0;  // Of the first piece.
};

}  // namespace

v2_appender::v2_appender(v2_file& file)
    : file_(file),
      context_(kiv_context_alloc(file.client.session.ctx.get())),
      memory_(orvel_get_global_memory_limiter(),
              [this] { return orvel_v2_file_start_reclaim_memory(); }),
      submitted_(file.append_offset) {}

v2_appender::~v2_appender() { KIV_ASSERT(error_ && kiv_co_is_done(write_wait_co_)); }

void v2_appender::orvel_v2_appender_fini() {
  if (!error_) __appender_mark_failed(-KIV_ERR_CANCELED);
  memory_.kill();
  kiv_co_join(write_wait_co_);
}

// Writing.

int v2_appender::orvel_v2_file_pwrite(std::span<const iovec> pieces) {
  if (error_) return error_;
  const int size = get_iov_size(pieces);
  gatherer source(pieces);
  for (int left = size; left > 0;) {
    const size_t count = std::min<size_t>(left, orvel_get_write_size());
    int error = wait_can_write(count);
    if (!error) error = pwrite_bqs(source.take(count));
    if (error) return appender_mark_failed(error);
    left -= static_cast<int>(count);
  }
  return size;
}

int v2_appender::wait_can_write(size_t size) {
  // A limit below one write lets one through at a time.
  const int error = memory_.wait_account(std::min(size, orvel_get_global_memory_limiter().limit()));
  return error ? error : error_;
}

int v2_appender::pwrite_bqs(msr_bytes data) {
  const size_t size = data.size();
  writes_.push_back({file_.append_offset, std::move(data)});
  file_.append_offset += size;
  memory_.account(size);
  if (const int error = file_.wait_reopened()) return error;

  const uint64_t unconfirmed = file_.append_offset - file_.info.size;
  const uint32_t limit = file_.client.unconfirmed_queue_size;
  if (unconfirmed > limit / 2) memory_.suggest_reclaim();
  if (const int error = unconfirmed > limit ? orvel_v2_file_sync(0) : 0) return error;
  inject_session_reset(file_.client, "pwrite_bqs");
  return 0;
}

int v2_appender::reopen_write() {
  if (file_.handle.needs_reopen()) {
    appender_cancel_submissions(-KIV_ERR_SESSION_LOST, "appender_cancel_submissions");
    const uint64_t confirmed = file_.info.size;
    if (const int error = file_.handle.orvel_v2_file_claim_write_opened(context_)) return error;
    submitted_ = file_.info.size;
    file_.client.metrics.bytes_confirmed += submitted_ - confirmed;
    write_queue_shrink(submitted_);
  }
  return write_reqs_resubmit();
}

int v2_appender::write_reqs_resubmit() {
  while (!error_ && !file_.handle.needs_reopen()) {
    submitted_ = std::max(submitted_, file_.info.size);
    if (submitted_ == file_.append_offset) return 0;
    if (const int error = write_req_submit(*write_at(submitted_))) return error;
  }
  return error_ ? error_ : -KIV_ERR_SESSION_LOST;
}

// Takes a copy, because the queue may shrink while this waits.
int v2_appender::write_req_submit(write_req write) {
  const v2_handle& handle = file_.handle;
  const msr_ereq_ref req = handle.request(context_.get());
  const orvel_req_pwrite message = {.h = handle.h,
                                    .wgen = handle.wgen,
                                    .offset = write.offset,
                                    .size = static_cast<uint32_t>(write.data.size())};
  if (orvel_is_zero_mem(write.data.data(), write.data.size())) {
    orvel_req_set_args(*req, orvel_req_pwrite_zeroes{message});
  } else {
    orvel_req_set_args(*req, message);
    req->args.aligned = write.data;
  }
  // Listed first, so that a failure ends the wait for room too.
  in_flight_.push_back({req, write.end()});
  if (const int error = msr_ereq_submit(req)) {
    // The caller's being out of time is no news about the file.
    if (!in_flight_.empty() && in_flight_.back().request == req) in_flight_.pop_back();
    kiv_co_waitqueue_wakeup_all(answers_wq_);
    kiv_ctx_log(req->ctx.get(), KIV_LOG_WARNING, "failed to submit: %i (%s)", error,
                kiv_strerror(error));
    return error == kConfirmed ? 0 : v2_finish_request(*req);
  }
  submitted_ = write.end();
  if (kiv_co_is_done(write_wait_co_)) {
    write_wait_co_ = kiv_co_create(context_.get(), [this] { return write_reqs_wait_co(); });
    kiv_co_set_name(*write_wait_co_, "%s.write_reqs_wait_co", file_.tag());
  }
  return 0;
}

int v2_appender::write_reqs_wait_co() {
  while (!in_flight_.empty()) {
    const msr_ereq_ref req = in_flight_.front().request;
    if (const int canceled = kiv_co_event_wait_cancelable(req->completed).to_err())
      msr_ereq_cancel(*req, canceled, "write_reqs_wait_co");
    const int result = v2_finish_request(*req);
    // It may have been called off meanwhile, and others submitted.
    if (in_flight_.empty() || in_flight_.front().request != req) continue;
    in_flight_.pop_front();
    take_answer(*req, result);
    kiv_co_waitqueue_wakeup_all(answers_wq_);
  }
  return 0;
}

void v2_appender::take_answer(const msr_ereq& req, int result) {
  if (result == kConfirmed) {
    kiv_ctx_log(req.ctx.get(), KIV_LOG_INFO, "request confirmed before the response is received");
    return;
  }
  orvel_resp_pwrite response;
  if (result == 0) result = v2_read_response(req, response);
  if (result == 0) result = advance_last_sync_offset(response.last_sync_offset);
  const bool is_refused = req.answered && result != -KIV_ERR_SESSION_LOST;
  if (result == 0 || is_refused) refusal_ = result;
  if (result == 0) return;

  if (result == -KIV_ERR_SESSION_LOST) {
    kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "session lost");
  } else {
    kiv_ctx_log(req.ctx.get(), KIV_LOG_ERROR, "failed: %i (%s)", result, kiv_strerror(result));
  }
  if (is_retryable_io_error(result)) {
    if (is_refused) file_.client.session.troubles.note({orvel_step::gateway, kiv_strerror(result)});
    // The writes behind this one cannot land either. The next claim tells where to go on.
    file_.handle.mark_needs_reopen(file_.handle.opening());
    appender_cancel_submissions(-KIV_ERR_SESSION_LOST, "appender_cancel_submissions");
  } else {
    appender_mark_failed(result);
  }
}

// Syncing.

int v2_appender::orvel_v2_file_sync(uint32_t flags) {
  const int error = file_.with_handle([&] { return orvel_v2_file_sync_once(flags); });
  return error ? appender_mark_failed(error) : error_;
}

int v2_appender::orvel_v2_file_sync_once(uint32_t flags) {
  v2_handle& handle = file_.handle;
  const unsigned opening = handle.opening();
  const orvel_req_sync message = {
      .h = handle.h,
      .wgen = handle.wgen,
      .offset = submitted_,
      .flags = static_cast<uint16_t>(file_.client.caps.snapshots ? flags & kOrvelSyncSnapshot : 0)};
  orvel_resp_sync response;
  const msr_ereq_ref req = syncs_.emplace_back(handle.request());
  int result = handle.call(req, message, response);
  std::erase(syncs_, req);

  if (result == 0 && response.last_sync_offset < message.offset) {
    kiv_ctx_log(req->ctx.get(), KIV_LOG_ERROR,
                "server did not sync to the offset requested: resp.last_sync_offset < req.offset "
                "(%#jx and %#jx)",
                response.last_sync_offset, message.offset);
    result = -KIV_ERR_PROTOCOL;
  }
  // A sync fails when a write before it has, and it is the write's answer that tells why.
  if (result != 0 && req->answered) wait_for_answers(message.offset);
  if (result == 0) inject_session_reset(file_.client, "sync");
  if (error_) return error_;
  if (handle.needs_reopen() || handle.opening() != opening) {
    kiv_ctx_log(req->ctx.get(), KIV_LOG_WARNING, "file needs reopen");
    return refusal_ ? refusal_ : -KIV_ERR_SESSION_LOST;
  }
  return result != 0 ? result : advance_last_sync_offset(response.last_sync_offset);
}

void v2_appender::wait_for_answers(uint64_t offset) {
  while (!in_flight_.empty() && in_flight_.front().end <= offset) {
    if (kiv_co_io_wait_cancelable_wq(answers_wq_).failed()) return;
  }
}

kiv_co_ref v2_appender::orvel_v2_file_start_reclaim_memory() {
  kiv_co_ref reclaim = kiv_co_create(context_.get(), [this] {
    // A sync that has failed for good leaves the data in doubt, whoever has asked for it.
    const int error = orvel_v2_file_sync(0);
    if (error && !file_.is_closing) {
      kiv_co_log(KIV_LOG_ERROR, "%s: failed to sync to reclaim memory: %i (%s)", file_.tag(), error,
                 kiv_strerror(error));
    }
    memory_.reclaim_done();
    return 0;
  });
  kiv_co_set_name(*reclaim, "%s.reclaim", file_.tag());
  return reclaim;
}

// The queue.

int v2_appender::advance_last_sync_offset(uint64_t offset) {
  if (offset > file_.append_offset) {
    kiv_co_log(KIV_LOG_ERROR, "%s: resp.last_sync_offset > f->append_offset (%#jx and %#jx)",
               file_.tag(), offset, file_.append_offset);
    return -KIV_ERR_PROTOCOL;
  }
  if (offset <= file_.info.size) return 0;
  // A write is confirmed as a whole or not at all.
  if (offset < file_.append_offset) offset = write_at(offset)->offset;
  file_.client.metrics.bytes_confirmed += offset - file_.info.size;
  file_.info.size = offset;
  cancel_confirmed_requests(offset);
  write_queue_shrink(offset);
  return 0;
}

void v2_appender::cancel_confirmed_requests(uint64_t offset) {
  for (const submission& write : in_flight_) {
    if (write.end > offset) break;
    msr_ereq_cancel(*write.request, kConfirmed, "write_queue_shrink");
  }
}

// Frees all below `offset`. A write that has it inside begins there from now on.
void v2_appender::write_queue_shrink(uint64_t offset) {
  while (!writes_.empty() && writes_.front().offset < offset) {
    write_req& first = writes_.front();
    const size_t size = std::min(first.end(), offset) - first.offset;
    kiv_co_log(KIV_LOG_DEBUG, "%s: write_queue: freeing synced write: %#jx:%zu", file_.tag(),
               first.offset, size);
    memory_.deaccount(size);
    first = {first.offset + size, first.data.without_first(size)};
    if (first.data.size() == 0) writes_.pop_front();
  }
  if (writes_.empty()) refusal_ = 0;
}

std::deque<v2_appender::write_req>::const_iterator v2_appender::write_at(uint64_t offset) const {
  const auto found =
      std::upper_bound(writes_.begin(), writes_.end(), offset,
                       [](uint64_t at, const write_req& write) { return at < write.end(); });
  KIV_ASSERT(found != writes_.end() && found->offset <= offset);
  return found;
}

void v2_appender::pread_from_appender(uint64_t offset, std::span<std::byte> buffer) const {
  while (!buffer.empty()) {
    const write_req& write = *write_at(offset);
    const size_t count = write.data.view().copy(reinterpret_cast<char*>(buffer.data()),
                                                buffer.size(), offset - write.offset);
    offset += count;
    buffer = buffer.subspan(count);
  }
}

// Failing.

void v2_appender::appender_cancel_submissions(int error, const char* reason) {
  for (const submission& write : std::exchange(in_flight_, {}))
    msr_ereq_cancel(*write.request, error, reason);
  // The gateway might wait for ever for the writes that they ask for.
  for (const msr_ereq_ref& sync : syncs_) msr_ereq_cancel(*sync, error, reason);
  kiv_co_waitqueue_wakeup_all(answers_wq_);
}

int v2_appender::appender_mark_failed(int error) {
  if (error_) return error_;
  // The caller's time has run out; what the gateway kept saying until then is the cause.
  if (refusal_ && (error == -KIV_ERR_SESSION_LOST || error == -KIV_ERR_TIMEOUT)) error = refusal_;
  kiv_co_log(KIV_LOG_WARNING,
             "%s: an error %i (%s) happened during the append operation, appender marked as failed",
             file_.tag(), error, kiv_strerror(error));
  __appender_mark_failed(error);
  return error;
}

void v2_appender::__appender_mark_failed(int error) {
  error_ = error;
  appender_cancel_submissions(-KIV_ERR_CANCELED, "appender_mark_failed");
  kiv_context_cancel(context_.get());
  write_queue_shrink(UINT64_MAX);
}
