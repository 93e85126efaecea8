#include "liborvel_client/session/request.h"

#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

namespace {

unsigned requests_made = 0;

void complete(msr_ereq& req) {
  KIV_ASSERT(!req.complete);
  req.complete = true;
  req.args = {};
  if (!req.svc) msr_ereq_stat_update(req.session, req.fn_id, -req.err);
  kiv_context_cancel(req.waiting_for_room.get());
  kiv_co_event_signal(req.completed);
}

// From here on the request ends with its own time, and with any context above it.
void start_clock(const msr_ereq_ref& req) {
  const uint64_t ttl_ms = std::min<uint64_t>(req->ttl_us / 1000, KIV_NO_TIMEOUT);
  req->t_expiry = get_abs_time_fast_us() + ttl_ms * 1000;
  kiv_context_set_timeout(*req->ctx, ttl_ms);
  kiv_context_on_cancel(*req->ctx, [weak = std::weak_ptr(req)] {
    const msr_ereq_ref alive = weak.lock();
    if (!alive || alive->complete) return;
    alive->timed_out = !kiv_context_is_canceled(alive->parent);
    msr_ereq_cancel(*alive, kiv_context_state(alive->ctx.get()).to_err(), "request timed out");
  });
}

size_t size_ereqs_unsent(const msr_session& session) {
  size_t size = 0;
  for (const auto& [eseq, req] : session.ereqs_unsent) size += req->args.size();
  return size;
}

bool has_room(const msr_ereq& req) {
  const msr_session& session = req.session;
  return session.ereqs_unsent.size() < session.settings.nr_ereqs_unsent_limit &&
         size_ereqs_unsent(session) + req.args.size() <= session.settings.max_frame;
}

int refuse(msr_ereq& req, int error, const char* cause, const char* reason) {
  kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "msr_ereq_submit: %s", cause);
  return msr_ereq_cancel(req, error, reason);
}

// 0 while the request may still be queued.
int check_still_wanted(msr_ereq& req) {
  const msr_session& session = req.session;
  if (req.complete) {
    kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "msr_ereq_submit: req->err = %i (%s)", req.err,
                kiv_strerror(req.err));
    return req.err;
  }
  if (session.closing)
    return refuse(req, -KIV_ERR_NET_ABORT, "session is closing", "ereq_submit: session closed");
  if (session.resetting) {
    return refuse(req, -KIV_ERR_SESSION_LOST, "session is resetting",
                  "ereq_submit: session is resetting");
  }
  if (session.refusal && !req.svc && !req.frees_something)
    return refuse(req, session.refusal, "client is refused", "ereq_submit: client refused");
  if (req.reset_gen != session.reset_gen)
    return refuse(req, -KIV_ERR_SESSION_LOST, "session has been reset",
                  "ereq_submit: session reset");
  return 0;
}

int wait_for_room(msr_ereq& req, kiv_co_fifocond_waiter& waiter) {
  req.waiting_for_room = kiv_context_alloc(kiv_co_ctx());
  const kiv_co_ctx_scope scope(req.waiting_for_room.get());
  int error = check_still_wanted(req);
  while (!error) {
    const int failure = waiter.wait_cancelable().to_err();
    error = check_still_wanted(req);
    if (!error && failure) {
      kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING,
                  "msr_ereq_submit: failed to wait for resources: %i (%s); nr_ereqs_unsent = %zu, "
                  "size_ereqs_unsent %zu + req->args.size %zu > size_ereqs_unsent_limit %u",
                  failure, kiv_strerror(failure), req.session.ereqs_unsent.size(),
                  size_ereqs_unsent(req.session), req.args.size(), req.session.settings.max_frame);
      error = msr_ereq_cancel(req, failure, "ereq_submit: failed to wait for resources");
    }
    if (has_room(req)) break;
  }
  req.waiting_for_room.reset();
  return error;
}

bool fits_a_frame(const msr_ereq& req) {
  return req.args.size() <= req.session.settings.max_frame &&
         (req.args.aligned.size() == 0 || req.args.hdr.size() <= kMsrMaxCount);
}

}  // namespace

msr_req::msr_req(msr_session& its_session)
    : session(its_session), t_alloc(get_abs_time_fast_us()) {}

msr_req::~msr_req() { msr_req_clear_iseq(*this); }

void msr_req_set_iseq(msr_req& req, uint64_t iseq) {
  KIV_ASSERT(!req.iseq_node);
  req.iseq_node = req.session.reqs_by_iseq.emplace(iseq, &req);
}

void msr_req_clear_iseq(msr_req& req) {
  if (req.iseq_node) req.session.reqs_by_iseq.erase(*req.iseq_node);
  req.iseq_node.reset();
}

msr_ereq_ref msr_ereq_alloc(msr_session& session, kiv_context* parent) {
  msr_ereq_ref req(new msr_ereq(session));
  const char* above = kiv_context_id(parent);
  req->parent = parent;
  req->ctx =
      kiv_context_alloc(parent, kiv_format("%s%sr#%u", above, *above ? "." : "", ++requests_made));
  req->ttl_us = uint64_t{session.settings.ereq_ttl_ms} * 1000;
  return req;
}

int msr_ereq_submit(const msr_ereq_ref& req) {
  KIV_ASSERT(!req->submitted);
  msr_session& session = req->session;
  if (!fits_a_frame(*req))
    return refuse(*req, -KIV_ERR_INVALID_PARAMS, "too long", "ereq_submit: too long");
  if (!req->reset_gen) req->reset_gen = session.reset_gen;
  start_clock(req);
  msr_session_inject_fault(session, session.resetting ? "ereq_submit:1" : "ereq_submit:0");

  kiv_co_fifocond_waiter waiter(session.ereq_cond);
  msr_session_inject_fault_atomic(session, "ereq_submit:2");
  if (const int error =
          req->frees_something ? check_still_wanted(*req) : wait_for_room(*req, waiter))
    return error;

  req->submitted = true;
  req->t_submit = get_abs_time_fast_us();
  req->seq = session.next_eseq++;
  kiv_ctx_log(req->ctx.get(), KIV_LOG_TRACE, "submitted, .eseq = %ju, .size = %zu:%zu", req->seq,
              req->args.hdr.size(), req->args.aligned.size());
  session.ereqs_unsent.emplace(req->seq, req);
  if (!req->svc) session.ereqs_by_eseq.emplace(req->seq, req);
  msr_session_wake_writers(session);
  return 0;
}

int msr_ereq_wait_reply(msr_ereq& req) {
  int error = 0;
  do {
    if (!req.complete && req.session.refusal) return req.session.refusal;
    // Signalled before the end, it says that there may be a refusal.
    if (!req.complete) kiv_co_event_reset(req.completed);
    error = kiv_co_event_wait_cancelable(req.completed).to_err();
  } while (!error && !req.complete);
  return req.answered && req.complete ? 0 : error;
}

int msr_ereq_cancel(msr_ereq& req, int error, const char* reason) {
  if (req.complete) return req.err;
  kiv_ctx_log(req.ctx.get(), KIV_LOG_DETAIL, "cancelled(%s)", reason);
  msr_ereq_complete_err(req, error, reason);
  return error;
}

void msr_ereq_complete_resp(msr_ereq& req, msr_reqpayload response) {
  req.resp = std::move(response);
  complete(req);
}

void msr_ereq_complete_err(msr_ereq& req, int error, std::string description) {
  KIV_ASSERT(error < 0);
  req.err = error;
  req.err_desc = std::move(description);
  complete(req);
}

msr_ereq_ref msr_ereq_lookup(msr_session& session, uint64_t eseq) {
  const auto found = session.ereqs_by_eseq.find(eseq);
  // What has never left cannot have been carried out.
  if (found == session.ereqs_by_eseq.end() || found->second->t_send == 0) return nullptr;
  msr_ereq_ref req = std::move(session.ereqs_by_eseq.extract(found).mapped());
  req->answered = !req->complete;
  return req;
}

uint64_t msr_req_get_ttl_us(const msr_ereq& req) {
  return get_elapsed_time(req.t_expiry, get_abs_time_fast_us());
}
