// The messages that the peer sends (ingress requests): replies to ours, and requests of its own.
// Each passes the session's window once, and is then handled by a coroutine of its own.
#pragma once

#include <cstdint>
#include <memory>

#include "liborvel_client/session/request.h"

struct msr_ireq : msr_req {
  using msr_req::msr_req;

  bool counted = false;  // In nr_ireqs_submitted.
  uint64_t t_fetch = 0;
  uint64_t t_dispatch = 0;
};

using msr_ireq_ref = std::shared_ptr<msr_ireq>;

// The request must be completed, or handed to msr_ireq_submit: a reset waits for it.
msr_ireq_ref msr_ireq_alloc(msr_session& session, uint16_t fn_id, uint64_t iseq);

// Waits, under the link's context, until the request is admitted, and starts its handler; a
// duplicate is dropped. After 0 its frame counts as received.
int msr_ireq_submit(const msr_ireq_ref& req);

// Completes the request and replies: with `resp` for a result of 0, else with the error. The reply
// is dropped if the request's session has been reset.
void msr_ireq_complete(msr_ireq& req, int result);
void msr_ireq_complete_empty(msr_ireq& req);

// Gives the error a text for the peer. The first one stays.
[[gnu::format(printf, 2, 3)]] void msr_ireq_set_err_description(msr_ireq& req, const char* format,
                                                                ...);

// The client serves no requests: -KIV_ERR_NOT_SUPPORTED.
void handle_ireq_default(msr_ireq& req);
