#include "liborvel_client/session/ingress.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

namespace {

// Replies to our requests.

void account_latency(const msr_ereq& req, const msr_reply_prefix& peer) {
  const uint64_t now = get_abs_time_fast_us();
  const uint64_t submit = get_elapsed_time(req.t_submit, req.t_alloc);
  const uint64_t send = get_elapsed_time(req.t_send, req.t_submit);
  const uint64_t complete = get_elapsed_time(now, req.t_send);
  kiv_ctx_log(req.ctx.get(), KIV_LOG_DEBUG,
              "lat = {.submit = %ju, .send = %ju, .ifetch = %ju, .isubmit = %ju, .idispatch = %ju, "
              ".icomplete = %ju, .complete = %ju}",
              submit, send, peer.fetch, peer.submit, peer.dispatch, peer.complete, complete);
  msr_session& session = req.session;
  msr_stat_observe(msr_ereq_stat_get(session, req.fn_id),
                   {submit, send, peer.fetch, peer.submit, peer.dispatch, peer.complete, complete});
  if (session.account_latency_cb) {
    const uint64_t at_peer = peer.submit + peer.dispatch + peer.complete;
    session.account_latency_cb(req.fn_id, at_peer, get_elapsed_time(now, req.t_alloc + at_peer));
  }
}

// The link that `reply` came on is worth replacing at once when it breaks.
void mark_fruitful(const msr_ireq& reply) {
  reply.session.nr_fruitless_conns = 0;
  if (msr_conn* conn = msr_session_lookup_conn(reply.session, reply.conn_id))
    conn->brought_answer = true;
}

msr_ereq_ref find_answered(const msr_ireq& reply, uint64_t eseq) {
  msr_ereq_ref req = msr_ereq_lookup(reply.session, eseq);
  if (req) mark_fruitful(reply);
  return req;
}

int handle_set_response(msr_ireq& reply) {
  const msr_bytes& hdr = reply.args.hdr;
  msr_reply_prefix prefix;
  if (msr_decode(hdr.view().substr(0, prefix.kSize), prefix) != 0) {
    kiv_co_log(KIV_LOG_ERROR, "set_response is too short: %zu bytes", hdr.size());
    return -KIV_ERR_PROTOCOL;
  }
  kiv_co_log(KIV_LOG_TRACE, "set_response = {.seq = %ju, .size = %zu:%zu}", prefix.seq, hdr.size(),
             reply.args.aligned.size());
  const msr_ereq_ref req = find_answered(reply, prefix.seq);
  if (!req) {
    kiv_co_log(KIV_LOG_TRACE, "duplicate set_response on ereq %ju", prefix.seq);
    return 0;
  }
  msr_reqpayload response = {hdr.without_first(prefix.kSize), reply.args.aligned};
  if (!req->complete) {
    account_latency(*req, prefix);
    msr_ereq_complete_resp(*req, std::move(response));
  } else if (req->on_late_response) {
    req->on_late_response(response);
  }
  return 0;
}

int handle_set_error(msr_ireq& reply) {
  msr_set_error message;
  if (const int error = msr_onwire_req_parse_set_error(reply.args.hdr.view(), message)) {
    kiv_co_log(KIV_LOG_ERROR, "malformed set_error packet: %i (%s)", error, kiv_strerror(error));
    return error;
  }
  const auto error = static_cast<int32_t>(message.err);
  // The text goes into the log.
  std::ranges::replace_if(
      message.text, [](unsigned char c) { return c < ' ' || c == 0x7F; }, '?');
  kiv_co_log(KIV_LOG_TRACE, "set_error = {.seq = %ju, .err = %i (%s)}", message.seq, error,
             message.text.c_str());
  const msr_ereq_ref req = find_answered(reply, message.seq);
  if (!req || req->complete) return 0;
  // The lowest number has no positive counterpart, which every caller counts on.
  const bool is_error = error < 0 && error != INT32_MIN;
  msr_ereq_complete_err(*req, is_error ? error : -KIV_ERR_PROTOCOL, std::move(message.text));
  return 0;
}

int serve(msr_ireq& req) {
  if (req.fn_id == kMsrNop) return 0;
  if (req.fn_id == kMsrSetResponse) return handle_set_response(req);
  if (req.fn_id == kMsrSetError) return handle_set_error(req);
  kiv_co_log(KIV_LOG_ERROR, "invalid service fn_id %u", req.fn_id);
  return -KIV_ERR_PROTOCOL;
}

void handle_service_message(msr_ireq& req) {
  const int error = serve(req);
  if (!error) return msr_ireq_complete_empty(req);
  // First, since the reply may have to wait for room. It then takes the next link.
  if (msr_conn* conn = msr_session_lookup_conn(req.session, req.conn_id)) msr_conn_abort(*conn);
  msr_ireq_complete(req, error);
}

// Admission.

void ireq_co(msr_ireq& req, bool has_slot) {
  msr_session& session = req.session;
  const msr_injection& injection = session.injection;
  if (!has_slot) kiv_co_sem_get(session.ireq_sem);
  msr_inject_latency(session, "ireq_co", injection.lat_ireq_co, injection.lat_ireq_max_ms);
  msr_session_inject_fault(session, "ireq_co");
  req.t_dispatch = get_abs_time_fast_us();
  req.svc ? handle_service_message(req) : handle_ireq_default(req);
  KIV_ASSERT(req.complete);
  kiv_co_sem_put(session.ireq_sem);
}

bool is_of_present_session(const msr_ireq& req) {
  const msr_session& session = req.session;
  return !session.closing && !session.resetting && req.reset_gen == session.reset_gen;
}

int check_session(const msr_ireq& req) {
  if (is_of_present_session(req)) return 0;
  kiv_co_log(KIV_LOG_ERROR, "msr_ireq_submit: session %s",
             req.session.closing ? "closed" : "reset");
  return -KIV_ERR_NET_ABORT;
}

int count_as_submitted(msr_ireq& req) {
  msr_session& session = req.session;
  const uint32_t limit = session.settings.nr_ireqs_submitted_limit;
  kiv_co_fifocond_waiter waiter(session.ireq_cond);
  if (session.nr_ireqs_submitted >= limit) {
    kiv_co_log(KIV_LOG_DEBUG,
               "msr_ireq_submit throttled: session hit nr_ireqs_submitted_limit (%u)", limit);
  }
  msr_session_inject_fault_atomic(session, "ireq_submit:1");
  do {
    if (const int error = waiter.wait_cancelable().to_err()) {
      kiv_co_log(KIV_LOG_ERROR,
                 "failed to wait for nr_ireqs_submitted to drop below the limit: %i (%s)", error,
                 kiv_strerror(error));
      return error;
    }
  } while (session.nr_ireqs_submitted >= limit);
  req.counted = true;
  ++session.nr_ireqs_submitted;
  return 0;
}

int enter_window(const msr_ireq& req) {
  msr_seqwnd& window = req.session.iseqwnd;
  const int result = msr_seqwnd_add(window, req.seq);
  if (result != -KIV_ERR_RESOURCE_LIMIT) return result;
  kiv_co_log(KIV_LOG_DEBUG, "msr_ireq_submit throttled: %ju is out of [%ju, %ju)", req.seq,
             window.base, window.base + window.size);
  msr_session_inject_fault(req.session, "ireq_submit:3");
  if (const int error = msr_seqwnd_wait_seq(window, req.seq); error && error != -KIV_ERR_EXISTS) {
    kiv_co_log(KIV_LOG_ERROR, "failed to wait for %ju to come into ->iseqwnd: %i (%s)", req.seq,
               error, kiv_strerror(error));
    return error;
  }
  kiv_co_log(KIV_LOG_DEBUG, "msr_ireq_submit unthrottled");
  return msr_seqwnd_add(window, req.seq);
}

// -KIV_ERR_EXISTS for a duplicate.
int admit(msr_ireq& req) {
  msr_session_inject_fault(req.session, "ireq_submit:0");
  if (const int error = count_as_submitted(req)) return error;
  msr_session_inject_fault(req.session, "ireq_submit:2");
  if (const int error = enter_window(req)) return error;
  return check_session(req);
}

// The peer sends a number again when it has lost the link of the first copy. Ending that link here
// too gets the reply sent on a live one.
void abort_conns_of_earlier_copies(const msr_ireq& duplicate) {
  msr_session& session = duplicate.session;
  for (auto [at, end] = session.reqs_by_iseq.equal_range(duplicate.seq); at != end; ++at) {
    msr_conn* conn = msr_session_lookup_conn(session, at->second->conn_id);
    if (conn && conn->conn_id != duplicate.conn_id) msr_conn_abort(*conn);
  }
}

// Our replies.

msr_reqpayload make_reply(const msr_ireq& req, const msr_reply_prefix& prefix) {
  if (req.err != 0)
    return {msr_encoded(msr_set_error{prefix, static_cast<uint32_t>(req.err), req.err_desc})};
  msr_bytes hdr = msr_alloc_bytes(prefix.kSize + req.resp.hdr.size());
  msr_writer writer(hdr.data());
  msr_reply_prefix::fields(writer, prefix);
  writer.rest(req.resp.hdr.view());
  return {hdr, req.resp.aligned};
}

void send_reply(const msr_ireq& req, const msr_reply_prefix& prefix) {
  msr_session& session = req.session;
  const msr_ereq_ref reply = msr_ereq_alloc(session, session.ctx.get());
  reply->svc = reply->pinned = true;
  reply->fn_id = req.err == 0 ? kMsrSetResponse : kMsrSetError;
  reply->conn_id = req.conn_id;
  reply->reset_gen = req.reset_gen;
  reply->args = make_reply(req, prefix);
  msr_req_set_iseq(*reply, req.seq);
  if (const int error = msr_ereq_submit(reply))
    kiv_co_log(KIV_LOG_ERROR, "failed to send the response: %i (%s)", error, kiv_strerror(error));
}

}  // namespace

msr_ireq_ref msr_ireq_alloc(msr_session& session, uint16_t fn_id, uint64_t iseq) {
  msr_ireq_ref req(new msr_ireq(session));
  req->fn_id = fn_id;
  req->seq = iseq;
  req->reset_gen = session.reset_gen;
  msr_req_set_iseq(*req, iseq);
  ++session.nr_ireqs;
  return req;
}

int msr_ireq_submit(const msr_ireq_ref& req) {
  msr_session& session = req->session;
  if (const int error = admit(*req)) {
    if (error == -KIV_ERR_EXISTS) {
      kiv_co_log(KIV_LOG_WARNING, "duplicate ireq %ju", req->seq);
      if (req->svc && req->fn_id != kMsrNop) mark_fruitful(*req);
      abort_conns_of_earlier_copies(*req);
    }
    msr_ireq_complete_empty(*req);
    return error == -KIV_ERR_EXISTS ? 0 : error;
  }
  req->t_submit = get_abs_time_fast_us();
  msr_session_inject_fault(session, "ireq_submit:4");
  // It has passed the window and will not pass again, so it is handled even if its link ends now.
  const int error = kiv_co_sem_get_cancelable(session.ireq_sem).to_err();
  if (!error) msr_session_inject_fault(session, "ireq_submit:5");
  const kiv_co_ref handler = kiv_co_create(session.ctx.get(), [req, error] {
    ireq_co(*req, /*has_slot=*/!error);
    return 0;
  });
  kiv_co_set_name(*handler, "%s.ireq_co", kiv_context_id(session.ctx.get()));
  return error;
}

void msr_ireq_complete(msr_ireq& req, int result) {
  KIV_ASSERT(!req.complete && result <= 0);
  req.err = result;
  const msr_reply_prefix prefix = {
      .seq = req.seq,
      .fetch = get_elapsed_time(req.t_fetch, req.t_alloc),
      .submit = get_elapsed_time(req.t_submit, req.t_fetch),
      .dispatch = get_elapsed_time(req.t_dispatch, req.t_submit),
      .complete = get_elapsed_time(get_abs_time_fast_us(), req.t_dispatch)};
  const msr_injection& injection = req.session.injection;
  msr_inject_latency(req.session, "msr_ireq_complete", injection.lat_ireq_complete,
                     injection.lat_ireq_max_ms);
  if (is_of_present_session(req)) send_reply(req, prefix);
  kiv_co_log(KIV_LOG_DEBUG, "lat = {.fetch = %ju, .submit = %ju, .dispatch = %ju, .complete = %ju}",
             prefix.fetch, prefix.submit, prefix.dispatch, prefix.complete);
  if (!req.svc)
    msr_stat_observe(msr_ireq_stat_get(req.session, req.fn_id),
                     {prefix.fetch, prefix.submit, prefix.dispatch, prefix.complete});
  msr_ireq_complete_empty(req);
}

void msr_ireq_complete_empty(msr_ireq& req) {
  KIV_ASSERT(!req.complete);
  msr_session& session = req.session;
  req.complete = true;
  msr_req_clear_iseq(req);
  if (!req.svc) msr_ireq_stat_update(session, req.fn_id, -req.err);
  const std::lock_guard lock(session.ireq_mutex);
  if (req.counted) --session.nr_ireqs_submitted;
  --session.nr_ireqs;
  kiv_co_fifocond_signal(session.ireq_cond);
}

void msr_ireq_set_err_description(msr_ireq& req, const char* format, ...) {
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  if (!req.err_desc.empty()) {
    kiv_co_log(KIV_LOG_ERROR, "a few err descs are detected, use the first (%s):(%s)",
               req.err_desc.c_str(), text.c_str());
    return;
  }
  kiv_co_log(KIV_LOG_ERROR, "error detected: %s", text.c_str());
  const msr_id& id = req.session.session_id;
  req.err_desc = kiv_format("s#%016jx%016jx,%s: %.1024s", id[0], id[1],
                            kiv_context_id(kiv_co_ctx()), text.c_str());
}

void handle_ireq_default(msr_ireq& req) {
  msr_ireq_set_err_description(req, "the client serves no request %u", req.fn_id);
  msr_ireq_complete(req, -KIV_ERR_NOT_SUPPORTED);
}
