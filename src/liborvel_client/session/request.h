// The messages of a session, and the life of those that this side sends (egress requests).
//
//     const msr_ereq_ref req = msr_ereq_alloc(session);
//     req->fn_id = …; req->args = …;
//     if (msr_ereq_submit(req) == 0 && msr_ereq_wait_reply(*req) == 0) use(req->err, req->resp);
//
// A submitted request has a number, and the peer must get every number: it is sent again on each
// new link until it is acknowledged. Once nobody wants it sent any more, a `nop` goes in its place.
// So a request can be cancelled at any time and at once, whatever the links are doing.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "libkiv_io/poisoned.h"
#include "liborvel_client/session/frame.h"
#include "liborvel_client/session/session.h"

struct msr_req : poisoned_when_freed {
  explicit msr_req(msr_session& its_session);
  msr_req(const msr_req&) = delete;
  ~msr_req();

  msr_session& session;
  bool svc = false;  // A message of the session itself, which gets no reply.
  uint16_t fn_id = 0;
  uint64_t seq = 0;
  msr_id conn_id{};  // The link that it came on, or last went on.
  msr_reqpayload args;

  // The outcome.
  bool complete = false;
  int err = 0;
  std::string err_desc;
  msr_reqpayload resp;

  // The session that it belongs to (msr_session::reset_gen). An egress request that has none takes
  // the one that it is submitted in; one that has is never sent into another.
  std::optional<uint32_t> reset_gen;

  uint64_t t_alloc;  // In microseconds, like the other times.
  uint64_t t_submit = 0;
  std::optional<std::multimap<uint64_t, msr_req*>::iterator> iseq_node;
};

// Lists an ingress request, or the reply to one, under that request's number, and takes it off.
void msr_req_set_iseq(msr_req& req, uint64_t iseq);
void msr_req_clear_iseq(msr_req& req);

struct msr_ereq : msr_req {
  using msr_req::msr_req;

  kiv_context_ref ctx;            // Cancelling it, or one above it, cancels the request.
  kiv_context* parent = nullptr;  // Of `ctx`, which keeps it alive.
  uint64_t ttl_us = 0;            // From the submission on.
  bool pinned = false;            // Goes on the link `conn_id` for as long as that lives.
  // For a small request that frees something at the peer. It does not wait for room in the queue,
  // and when the client is refused, that ends only the wait for its reply.
  bool frees_something = false;
  // How long the answer may get, if the caller could also ask for less at a time. The peer sends an
  // answer again until it has got across, so one that is too long for the links ends the session.
  size_t divisible_answer = 0;
  unsigned links_too_short = 0;  // That broke one after the other before they had carried so much.
  // Gets the response that comes after the request was given up. It must not wait for the peer.
  std::function<void(const msr_reqpayload&)> on_late_response;

  bool submitted = false;
  bool acked = false;      // The peer has it.
  bool answered = false;   // Its outcome is what the peer has said.
  bool timed_out = false;  // Its own time has run out, not that of a context above.

  uint64_t t_expiry = 0;
  uint64_t t_send = 0;
  kiv_context_ref waiting_for_room;  // What its submitter waits under.
  kiv_co_event completed;
};

// A request below the calling coroutine's context, or below `parent`, with the session's time
// limit.
msr_ereq_ref msr_ereq_alloc(msr_session& session, kiv_context* parent = kiv_co_ctx());

// Waits, under the caller's context and in the order of arrival, for room in the session's queue,
// and queues the request. On failure it is complete, with that result: -KIV_ERR_SESSION_LOST if the
// session was reset, -KIV_ERR_NET_ABORT if it is closing, -KIV_ERR_INVALID_PARAMS for a payload
// that no frame can carry.
int msr_ereq_submit(const msr_ereq_ref& req);

// Waits, cancellably, until the request is complete; its own result is in `err`.
int msr_ereq_wait_reply(msr_ereq& req);

// Completes the request with `error` unless it is complete. Never waits. Returns its result.
int msr_ereq_cancel(msr_ereq& req, int error, const char* reason);

// For the links.

void msr_ereq_complete_resp(msr_ereq& req, msr_reqpayload response);
void msr_ereq_complete_err(msr_ereq& req, int error, std::string description);

// Takes the request that a reply names off the list; none if no such reply is due. One that is
// complete has been given up.
msr_ereq_ref msr_ereq_lookup(msr_session& session, uint64_t eseq);

// What is left of the request's time.
uint64_t msr_req_get_ttl_us(const msr_ereq& req);
