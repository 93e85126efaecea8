// One request of protocol version 2, from its record to that of its response, and the rule by which
// requests are repeated.
//
//     orvel_resp_get_space_usage response;
//     const int result = v2_call_with_retries(client, orvel_req_get_space_usage{…}, response);
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/session/request.h"

// By function number; null where there is no such request.
extern const std::array<const char*, 114> orvel_zeph_v2request_names;
// "unknown" there.
const char* orvel_get_v2request_name(uint16_t fn_id);

// A failure that may pass.
bool is_retryable_io_error(int error);
// That, or another's lock.
bool is_retryable_or_locked(int error);

// Runs `attempt` until it succeeds, meets an error that is not `retryable`, or the caller's
// deadline.
int v2_with_retries(const orvel_client& client, const std::function<int()>& attempt,
                    const std::function<bool(int)>& retryable = is_retryable_io_error);

// Makes `request` what a new egress request asks, and logs it. -KIV_ERR_INVALID_PARAMS if the wire
// cannot carry it.
template <class Request>
int orvel_req_set_args(msr_ereq& req, const Request& request) {
  req.fn_id = Request::kFnId;
  const char* name = orvel_get_v2request_name(req.fn_id);
  if constexpr (requires { Request::kLogName; }) name = Request::kLogName;
  kiv_ctx_log(req.ctx.get(), KIV_LOG_INFO, "%s = {%s}; session ctx = %s; %p", name,
              request.describe().c_str(), kiv_context_id(req.session.ctx.get()), &req);
  return msr_encode(request, req.args.hdr);
}

// The same for the answer to a request of the peer.
int orvel_req_set_response(msr_req& req, const auto& response) {
  return msr_encode(response, req.resp.hdr);
}

// Waits for a link, sends the request and waits for its reply. Returns the reply's error, or that
// of getting it; the request is complete then.
int v2_exchange(const msr_ereq_ref& req);

// Logs the reply if it is an error.
void v2_log_refusal(const msr_ereq& req);

// The result of a complete request. One that was given up for lack of time is
// -KIV_ERR_SESSION_LOST, since it may have been carried out. If that was its own time and not the
// caller's, the session is reset.
int v2_finish_request(msr_ereq& req);

// The two together.
int communicate(const msr_ereq_ref& req);

// Responses that have no fields: one that is not looked at, and one that is all bytes.
struct v2_ignored_response {};
struct v2_bytes_response : msr_reqpayload {};

// Decodes and logs the response to a request that has succeeded.
int v2_read_response(const msr_ereq& req, v2_ignored_response& response);
int v2_read_response(const msr_ereq& req, v2_bytes_response& response);
int v2_read_response(const msr_ereq& req, auto& response) {
  if (const int error = msr_decode(req.resp.hdr.view(), response)) {
    kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "p_resp() failed: %i (%s)", error,
                kiv_strerror(error));
    return error;
  }
  kiv_ctx_log(req.ctx.get(), KIV_LOG_INFO, "resp = {%s}", response.describe().c_str());
  return 0;
}

// All of the above, once, with a request that the caller has allocated and can look at afterwards.
template <class Response = v2_ignored_response>
int v2_call(const msr_ereq_ref& req, const auto& request, Response&& response = {}) {
  if (const int error = orvel_req_set_args(*req, request)) return error;
  if (const int error = communicate(req)) return error;
  return v2_read_response(*req, response);
}

template <class Response = v2_ignored_response>
int v2_call_once(orvel_client& client, const auto& request, Response&& response = {}) {
  return v2_call(msr_ereq_alloc(client.session), request, response);
}

template <class Response = v2_ignored_response>
int v2_call_with_retries(orvel_client& client, const auto& request, Response&& response = {},
                         bool (*retryable)(int) = is_retryable_io_error) {
  return v2_with_retries(
      client, [&] { return v2_call_once(client, request, response); }, retryable);
}
