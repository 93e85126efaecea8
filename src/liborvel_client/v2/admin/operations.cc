#include "liborvel_client/v2/admin/operations.h"

#include <memory>
#include <utility>

#include "liborvel_client/connect/establish.h"
#include "liborvel_client/v2/file.h"

namespace {

// A proxy session does not outlive the session that has opened it.
int proxy_session_fixup_error(int error) {
  return error == -KIV_ERR_SESSION_LOST ? -KIV_ERR_NO_LEASE : error;
}

}  // namespace

int orvel_admin_entry(orvel_client& client, const char* refusal) {
  if (const int error = orvel_srv_caps_wait_avail(client)) return error;
  return client.protocol->allow_administration(refusal);
}

int orvel_v2_account_auth_set(orvel_client& client, const orvel_req_account_auth_set& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_account_set_immutability(orvel_client& client,
                                      const orvel_req_account_set_immutability& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_account_delete(orvel_client& client, const orvel_req_account_delete& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_account_pull_configure_src(orvel_client& client,
                                        const orvel_req_account_pull_configure_src& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_account_pull_configure_dst(orvel_client& client,
                                        const orvel_req_account_pull_configure_dst& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_account_pull_configure_dst_multisource(
    orvel_client& client, const orvel_req_account_pull_configure_dst_multisource& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_disable_replication(orvel_client& client,
                                 const orvel_req_disable_replication& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_detach_replica_from_master(orvel_client& client,
                                        const orvel_req_detach_replica& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_file_switch_to_slave_replica(orvel_client& client,
                                          const orvel_req_switch_to_slave& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_sysinfo(orvel_client& client, const orvel_req_sysinfo& request) {
  return v2_call_with_retries(client, request);
}

int orvel_v2_enable_replication(orvel_client& client, const orvel_req_enable_replication& request) {
  return v2_call_with_retries(client, request, v2_ignored_response{}, is_retryable_or_locked);
}

int orvel_v2_file_join_to_slave_replica(orvel_client& client,
                                        const orvel_req_join_to_slave& request) {
  return v2_call_with_retries(client, request, v2_ignored_response{}, is_retryable_or_locked);
}

int orvel_v2_report_metrics(orvel_client& client, const orvel_req_report_metrics& request) {
  return v2_call_once(client, request);
}

int orvel_v2_get_trust_secret(orvel_client& client, const orvel_req_get_trust_secret& request,
                              std::string& secret) {
  orvel_resp_get_trust_secret response;
  const int result = v2_call_with_retries(client, request, response);
  if (result == 0) secret = response.secret.view();
  return result;
}

int orvel_v2_account_get_immutability(orvel_client& client,
                                      const orvel_req_account_get_immutability& request,
                                      uint32_t& lifetime_hr) {
  orvel_resp_account_get_immutability response;
  const int result = v2_call_with_retries(client, request, response);
  if (result == 0) lifetime_hr = response.snapshot_lifetime_hr;
  return result;
}

int orvel_v2_file_pull_start(orvel_client& client, const orvel_req_file_pull_start& request,
                             std::string& file_state) {
  orvel_resp_file_pull_start response;
  const int result = v2_call_with_retries(client, request, response);
  if (result == 0) file_state = std::move(response.file_state);
  return result;
}

// Open files.

int orvel_v2_file_open_replica(orvel_client& client, const orvel_req_open_replica& request,
                               orvel_file*& file) {
  auto replica = std::make_unique<v2_file>(
      client, request.path, client.account.url + "/" + request.path, /*for_writing=*/true);
  if (const int error = replica->orvel_open_replica_and_stat(request)) return error;
  file = replica.release();
  return 0;
}

int orvel_v2_file_pread_hash(orvel_file& file, orvel_req_pread_hash request, orvel_hash& hash) {
  auto& opened = static_cast<v2_file&>(file);
  orvel_resp_pread_hash response;
  const int result = opened.with_handle([&] {
    request.h = opened.handle.h;
    return opened.handle.call(opened.handle.request(), request, response);
  });
  if (result == 0) hash = response.hash;
  return result;
}

int orvel_v2_file_replica_advance_offset(orvel_file& file,
                                         orvel_req_replica_advance_offset request) {
  auto& opened = static_cast<v2_file&>(file);
  return opened.with_handle([&] {
    request.handle = opened.handle.h;
    return opened.handle.call(opened.handle.request(), request);
  });
}

// Proxy sessions.

int orvel_v2_proxy_session_open(orvel_client& client, const orvel_req_proxy_session_open& request) {
  return proxy_session_fixup_error(v2_call_once(client, request));
}

int orvel_v2_proxy_session_close(orvel_client& client,
                                 const orvel_req_proxy_session_close& request) {
  const int result = v2_call_once(client, request);
  if (result != 0) msr_session_reset(client.session);
  return result;
}

// The time limit is another party's, so its end is no reason to reset the session.
int orvel_v2_proxy_pass(orvel_client& client, const orvel_proxy_session_id& id,
                        orvel_proxy_request& inner) {
  const msr_ereq_ref req = msr_ereq_alloc(client.session);
  const orvel_req_proxy_pass request = {.sid = id,
                                        .fn_id = inner.fn_id,
                                        .hdr = inner.args.hdr,
                                        .aligned_size = inner.args.aligned.size()};
  orvel_req_set_args(*req, request);
  // A copy, because the frame may be in a link's writer for longer than the caller waits.
  req->args.aligned = msr_copy_bytes(inner.args.aligned);
  req->ttl_us = inner.ttl_us;
  if (const int error = v2_exchange(req)) return proxy_session_fixup_error(error);
  kiv_ctx_log(req->ctx.get(), KIV_LOG_INFO, "resp = {.size = %zu:%zu}", req->resp.hdr.size(),
              req->resp.aligned.size());
  inner.resp = {std::string(req->resp.hdr.view()), std::string(req->resp.aligned.view())};
  return 0;
}
