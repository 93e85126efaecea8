#include "liborvel_client/v2/call.h"

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/v2/messages.h"

namespace {

constexpr struct {
  uint16_t fn_id;
  const char* name;
} kRequests[] = {{0, "install_jwt"},
                 {10, "open_read"},
                 {11, "open_write"},
                 {12, "claim_write_opened"},
                 {13, "close"},
                 {20, "pread"},
                 {21, "pwrite"},
                 {22, "pwrite_zeroes"},
                 {23, "pwrite_hash"},
                 {24, "punch_holes"},
                 {25, "sync"},
                 {26, "advance_rgen"},
                 {27, "get_snapshots"},
                 {28, "read_punch_holes_jrnl"},
                 {30, "dirlist"},
                 {31, "get_info_file"},
                 {32, "get_file_stat"},
                 {33, "delete"},
                 {34, "rename"},
                 {35, "get_space_usage"},
                 {40, "account_auth_set"},
                 {41, "get_trust_secret"},
                 {42, "account_pull_configure_src"},
                 {43, "account_pull_configure_dst"},
                 {44, "account_pull_set_ondemand_only"},
                 {45, "file_pull_start"},
                 {46, "account_get_immutability"},
                 {47, "account_set_immutability"},
                 {48, "account_delete"},
                 {49, "account_pull_configure_dst_multisource"},
                 {50, "enable_replication"},
                 {51, "disable_replication"},
                 {52, "detach_replica"},
                 {53, "open_replica"},
                 {54, "pread_hash"},
                 {55, "switch_to_slave"},
                 {56, "join_to_slave"},
                 {57, "replica_advance_offset"},
                 {60, "report_metrics"},
                 {61, "sysinfo"},
                 {100, "proxy_session_open"},
                 {101, "proxy_session_close"},
                 {102, "proxy_pass"},
                 {110, "rp_account_prepare"},
                 {111, "rp_account_import"},
                 {112, "rp_account_move"},
                 {113, "rp_cluster_space_usage"}};

void log_failure(const msr_ereq& req, const char* step, int error) {
  kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "%s: %i (%s)", step, error, kiv_strerror(error));
}

}  // namespace

constexpr std::array<const char*, 114> orvel_zeph_v2request_names = [] {
  std::array<const char*, 114> names{};
  for (const auto& request : kRequests) names[request.fn_id] = request.name;
  return names;
}();

const char* orvel_get_v2request_name(uint16_t fn_id) {
  const auto& names = orvel_zeph_v2request_names;
  return fn_id < names.size() && names[fn_id] ? names[fn_id] : "unknown";
}

bool is_retryable_io_error(int error) {
  switch (-error) {
    case KIV_ERR_GATEWAY:
    case KIV_ERR_TIMEOUT:
    case KIV_ERR_RESOURCE_LIMIT:
    case KIV_ERR_UNAVAILABLE:
    case KIV_ERR_SESSION_LOST:
    case KIV_ERR_STALE:
    case KIV_ERR_NO_LEASE:
      return true;
    default:
      return false;
  }
}

bool is_retryable_or_locked(int error) {
  return is_retryable_io_error(error) || error == -KIV_ERR_LOCKED;
}

int v2_with_retries(const orvel_client& client, const std::function<int()>& attempt,
                    const std::function<bool(int)>& retryable) {
  return orvel_retry([&](int) { return attempt(); },
                     [&](int number, int error) {
                       return retryable(error) ? orvel_sleep_before_retry(client, number, error)
                                               : error;
                     });
}

int v2_exchange(const msr_ereq_ref& req) {
  msr_session& session = req->session;
  // A request for a session that is gone need not wait for a link to be refused.
  const bool is_in_vain = req->reset_gen && req->reset_gen != session.reset_gen;
  if (const int error = is_in_vain ? 0 : msr_session_wait_reset(session)) {
    log_failure(*req, "submit() failed to wait for connections", error);
    return msr_ereq_cancel(*req, error, "no connection");
  }
  if (const int error = msr_ereq_submit(req)) {
    log_failure(*req, "submit() failed", error);
  } else if (const int failure = msr_ereq_wait_reply(*req)) {
    log_failure(*req, "wait_reply() failed", failure);
    msr_ereq_cancel(*req, failure, "the caller has stopped waiting");
  }
  v2_log_refusal(*req);
  return req->err;
}

void v2_log_refusal(const msr_ereq& req) {
  if (!req.answered || req.err == 0) return;
  const bool is_hole = req.err == -KIV_ERR_HOLE && req.fn_id == orvel_req_pread::kFnId;
  kiv_ctx_log(req.ctx.get(), is_hole ? KIV_LOG_TRACE : KIV_LOG_ERROR,
              "resp = {.err = %i (%s), .err_desc = (%s)}", req.err, kiv_strerror(req.err),
              req.err_desc.c_str());
}

int communicate(const msr_ereq_ref& req) {
  v2_exchange(req);
  return v2_finish_request(*req);
}

int v2_finish_request(msr_ereq& req) {
  if (req.answered || req.err != -KIV_ERR_TIMEOUT || !(req.submitted || req.timed_out))
    return req.err;
  kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "request sent, but timed out%s",
              req.timed_out ? "; resetting the session" : "");
  if (req.timed_out && req.reset_gen == req.session.reset_gen) msr_session_reset(req.session);
  return -KIV_ERR_SESSION_LOST;
}

int v2_read_response(const msr_ereq& req, v2_ignored_response& /*response*/) {
  kiv_ctx_log(req.ctx.get(), KIV_LOG_INFO, "resp = {}");
  return 0;
}

int v2_read_response(const msr_ereq& req, v2_bytes_response& response) {
  response = {req.resp};
  kiv_ctx_log(req.ctx.get(), KIV_LOG_INFO, "resp = {.size = %zu}", response.size());
  return 0;
}
