#include "liborvel_client/v2/handle.h"

#include <openssl/crypto.h>

#include <utility>

#include "liborvel_client/connect/retry.h"

namespace {

int refuse(const msr_ereq& req, const std::string& reason) {
  kiv_ctx_log(req.ctx.get(), KIV_LOG_ERROR, "%s", reason.c_str());
  return -KIV_ERR_PROTOCOL;
}

int check_write_handle(const msr_ereq& req, const auto& response) {
  if (response.h != 0 && response.wgen != 0 && response.rgen != 0) return 0;
  return refuse(req, ".handle, .wgen, and .rgen must be non-zero");
}

// A handle keeps its file locked for as long as the session lives. So its close belongs to the
// session, and goes out whether or not the caller has time left.
msr_ereq_ref submit_close(msr_session& session, uint32_t reset_gen, uint64_t h) {
  msr_ereq_ref req = msr_ereq_alloc(session, session.ctx.get());
  req->reset_gen = reset_gen;
  req->frees_something = true;
  orvel_req_set_args(*req, orvel_req_close{h});
  msr_ereq_submit(req);
  return req;
}

// A request for a handle. One that comes when nobody waits for it any more is closed, unless there
// is a `writer` that is not cancelled: the close would take the file from it.
template <class Response>
msr_ereq_ref request_handle(msr_session& session, const kiv_context_ref& writer = {}) {
  msr_ereq_ref req = msr_ereq_alloc(session);
  req->on_late_response = [&session, writer](const msr_reqpayload& payload) {
    if (writer && !kiv_context_is_canceled(writer.get())) return;
    Response response;
    if (msr_decode(payload.hdr.view(), response) == 0 && response.h != 0)
      submit_close(session, session.reset_gen, response.h);
  };
  return req;
}

}  // namespace

v2_handle::v2_handle(orvel_file& file, std::string path) : file_(file), path_(std::move(path)) {}

v2_handle::~v2_handle() { OPENSSL_cleanse(wtoken_.data(), sizeof wtoken_); }

void v2_handle::adopt(const msr_ereq& req, const auto& response, uint64_t size) {
  h = response.h;
  rgen = response.rgen;
  // Not the present session: that may be a new one already.
  reset_gen_ = *req.reset_gen;
  ++opening_;
  is_stale_ = false;
  file_.info = {.type = orvel_file_type::kRegular,
                .mtime_ns = response.mtime_ns,
                .size = size,
                .ondisk_size = response.ondisk_size};
}

int v2_handle::orvel_v2_file_open_read() {
  const msr_ereq_ref req = request_handle<orvel_resp_open_read>(file_.client.session);
  orvel_resp_open_read response;
  if (const int error = v2_call(req, orvel_req_open_read{.path = path_}, response)) return error;
  if (response.h == 0 || response.rgen == 0)
    return refuse(*req, ".handle and .rgen must be non-zero");
  adopt(*req, response, response.size);
  file_.append_offset = response.size;
  return 0;
}

int v2_handle::open_for_writing(const auto& message) {
  const msr_ereq_ref req = request_handle<orvel_resp_open_write>(file_.client.session);
  orvel_resp_open_write response;
  if (const int error = v2_call(req, message, response)) return error;
  if (const int error = check_write_handle(*req, response)) return error;
  if (response.size > INT64_MAX) return refuse(*req, "the file is larger than any can be");
  adopt(*req, response, response.size);
  wgen = response.wgen;
  wtoken_ = response.wtoken;
  file_.append_offset = response.size;
  return 0;
}

int v2_handle::orvel_v2_file_open_write(int open_flags) {
  orvel_req_open_write message{{.path = path_}};
  if (open_flags & kOrvelOpenCreate) message.flags |= message.kCreate;
  if (open_flags & kOrvelOpenTruncate) message.flags |= message.kTruncate;
  if (open_flags & kOrvelOpenOptionalFeature) message.flags |= message.kOptionalFeature;
  return open_for_writing(message);
}

int v2_handle::orvel_v2_open_replica_and_stat(const orvel_req_open_replica& replica) {
  return open_for_writing(replica);
}

int v2_handle::orvel_v2_file_claim_write_opened(const kiv_context_ref& writer) {
  const msr_ereq_ref req =
      request_handle<orvel_resp_claim_write_opened>(file_.client.session, writer);
  const orvel_req_claim_write_opened message = {
      .last_sync_offset = file_.info.size, .wtoken = wtoken_, .path = path_};
  orvel_resp_claim_write_opened response;
  if (const int error = v2_call(req, message, response)) return error;
  if (const int error = check_write_handle(*req, response)) return error;
  if (response.rgen < rgen)
    return refuse(*req, kiv_format("rgen decreased from %ju to %ju", rgen, response.rgen));
  if (response.rgen > rgen)
    kiv_ctx_log(req->ctx.get(), KIV_LOG_WARNING, "rgen increased from %ju to %ju", rgen,
                response.rgen);
  const uint64_t size = response.last_sync_offset;
  if (size < file_.info.size) {
    return refuse(*req, kiv_format("resp.last_sync_offset < req.last_sync_offset (%#jx and %#jx)",
                                   size, file_.info.size));
  }
  if (size > file_.append_offset) {
    return refuse(*req, kiv_format("resp.last_sync_offset > f->append_offset (%#jx and %#jx)", size,
                                   file_.append_offset));
  }
  adopt(*req, response, size);
  wgen = response.wgen;
  return 0;
}

int v2_handle::orvel_v2_file_close() {
  bool is_refused_for_now = false;
  const int result = close_once(is_refused_for_now);
  if (!is_retryable_io_error(result)) return result;
  if (is_refused_for_now) {
    // The file stays locked until the gateway takes the close, or loses the session.
    const scoped_deadline deadline(file_.client.session.settings.close_grace_ms);
    const int repeated = orvel_retry([&](int) { return close_once(is_refused_for_now); },
                                     [&](int attempt, int error) {
                                       return is_refused_for_now ? orvel_sleep_before_retry(
                                                                       file_.client, attempt, error)
                                                                 : error;
                                     });
    if (repeated == 0) return 0;
  }
  kiv_co_log(KIV_LOG_WARNING, "got a retryable IO error upon close; assuming that it succeeded");
  return 0;
}

int v2_handle::close_once(bool& is_refused_for_now) {
  if (reset_gen_ != file_.client.session.reset_gen) return 0;
  const msr_ereq_ref req = submit_close(file_.client.session, reset_gen_, h);
  const int gave_up = msr_ereq_wait_reply(*req);
  const int result = req->complete ? v2_finish_request(*req) : gave_up;
  v2_log_refusal(*req);
  is_refused_for_now =
      req->answered && (result == -KIV_ERR_GATEWAY || result == -KIV_ERR_UNAVAILABLE ||
                        result == -KIV_ERR_RESOURCE_LIMIT);
  v2_ignored_response response;
  return result == 0 ? v2_read_response(*req, response) : result;
}

bool v2_handle::needs_reopen() const {
  return is_stale_ || reset_gen_ != file_.client.session.reset_gen;
}

msr_ereq_ref v2_handle::request(kiv_context* parent) const {
  msr_ereq_ref req = msr_ereq_alloc(file_.client.session, parent);
  req->reset_gen = reset_gen_;
  return req;
}
