// The message session: what a client shares across its connections to one gateway.
//
// Under version 1 that is little more than the set of connections. Under version 2 each side
// numbers its messages through all links, so that a lost link loses nothing and repeats nothing.
// Only a reset does: it fails all requests with -KIV_ERR_SESSION_LOST and begins the numbers anew.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "libkiv_io/list.h"
#include "libkiv_io/timer.h"
#include "libkiv_io/waits.h"
#include "liborvel_client/session/connection.h"
#include "liborvel_client/session/fault_injection.h"
#include "liborvel_client/session/fifocond.h"
#include "liborvel_client/session/seqwnd.h"
#include "liborvel_client/session/stat.h"
#include "liborvel_client/session/troubles.h"

struct msr_req;

// Only tests change these.
struct msr_settings {
  uint32_t frame_deadline_ms = 1'200'000;  // An idle link gets a heartbeat after a quarter of it.
  uint32_t link_timeout_ms = 30'000;       // Until a connection whose packets are lost is given up.
  uint32_t lock_lease_ms = 60'000;         // What a lock lasts under version 1.
  uint32_t lock_renewal_ms = 10'000;       // So an outage of most of that time costs none.
  uint32_t lock_attempt_ms = 10'000;       // The first at such a renewal; later ones get longer.
  uint32_t close_grace_ms = 20'000;        // For each step of a close behind the caller's deadline.
  uint32_t deadlock_wd_ms = 600'000;
  uint32_t ereq_ttl_ms = 600'000;
  uint32_t ack_delay_ms = 10;
  uint32_t max_frame = 0x400400;  // Also the most that the unsent requests hold together.
  uint32_t writer_batch_size = 1 << 20;
  uint32_t nr_ereqs_unsent_limit = 16;
  uint32_t nr_ireqs_submitted_limit = 256;

  // Pauses to pretend, of which the loop's clock knows nothing: a sleep of the machine and, hidden
  // from the host's clock too, one of the virtual machine. The latter may be negative, as when
  // somebody sets the wall clock back.
  int64_t slept_ms = 0;
  int64_t paused_ms = 0;
};

struct msr_session {
  // In a coroutine. It must be aborted and finalised before it goes.
  msr_session();

  const unsigned did;         // The session's number in the log.
  const kiv_context_ref ctx;  // Above everything that runs for the session.
  std::string host;           // "host[:port]"
  msr_settings settings;
  bool closing = false;
  bool resetting = false;
  uint32_t reset_gen = 0;  // The number of resets that have begun.
  int refusal = 0;  // What requests fail with for want of a link, in place of waiting for it.

  // The two parties; zero until the first connection, and after a reset.
  msr_id session_id{};
  msr_id zeph_id{};

  // Each bound connection is on one of the lists, and counted until it is finalised. Only version 1
  // takes connections out of the first for a while.
  cd_list conns_idle;
  cd_list conns_active;
  cd_list conns_aborted;
  unsigned nr_conns = 0;
  unsigned nr_connecting = 0;  // Connections that are still being made.
  kiv_co_waitqueue conns_wq;   // Woken whenever any of the above changes.
  // How many in a row have ended within a second, and brought no answer.
  unsigned nr_fruitless_conns = 0;
  // What the last connection had carried that broke while requests were unanswered.
  uint64_t last_break_after = UINT64_MAX;
  // What to ask for at most while links are short: longer answers have not got across.
  size_t longest_answer = SIZE_MAX;
  size_t answers_awaited = 0;  // The bytes that the reads in flight ask for.
  kiv_timer look_timer;        // Runs out every now and then while there are connections.
  kiv_timer deadlock_timer;

  cd_list v1_reqs;  // The requests of version 1 that are in no batch.

  // The peer's messages.
  msr_seqwnd iseqwnd;
  std::multimap<uint64_t, msr_req*> reqs_by_iseq;  // Those not yet complete, and our replies.
  unsigned nr_ireqs = 0;
  unsigned nr_ireqs_submitted = 0;
  kiv_co_mutex ireq_mutex;
  kiv_co_fifocond ireq_cond{ireq_mutex};  // Signalled when the two counts fall.
  kiv_co_sem ireq_sem{4};                 // The handlers that may run at once.

  // Ours, by their numbers.
  uint64_t next_eseq = 0;
  uint8_t peer_iseqwnd = 0;
  std::map<uint64_t, msr_ereq_ref> ereqs_unsent;   // For a link to take.
  std::map<uint64_t, msr_ereq_ref> ereqs_by_eseq;  // A reply may still come, wanted or not.
  kiv_co_mutex ereq_mutex;
  kiv_co_fifocond ereq_cond{ereq_mutex};  // Signalled when there is room in the first.

  // Is told of each response: the request's function, and the microseconds at the peer and
  // elsewhere.
  std::function<void(uint16_t fn_id, uint64_t peer_us, uint64_t rest_us)> account_latency_cb;
  const char* (*fn_name)(uint16_t fn_id) = nullptr;  // For the two sets of statistics.
  std::unique_ptr<msr_stat> stat;
  std::unique_ptr<msr_stat> istat;  // A client, which serves no requests, has none.
  uint64_t bytes_sent = 0;          // Until the statistics take them.
  uint64_t bytes_received = 0;      // Until the statistics take them.

  mutable msr_troubles troubles;  // Like a log, it is also written by those who only look.

  msr_injection injection;
  kiv_co_ref inject_abort_co;
  void* tracer = nullptr;
};

void msr_session_set_host(msr_session& session, const std::string& host);

// Ids that are set change only through a reset.
void msr_session_set_party_ids(msr_session& session, const msr_id& session_id,
                               const msr_id& zeph_id);

// Makes `conn` an idle connection of the session, which owns it until msr_conn_fini.
msr_conn& msr_session_bind_conn(msr_session& session, std::unique_ptr<msr_conn> conn);

// These look at the connections that are not aborted.
bool msr_session_has_conns(const msr_session& session);
msr_conn* msr_session_lookup_conn(const msr_session& session, const msr_id& conn_id);
void msr_session_wake_writers(msr_session& session);
// Whether a connection can be trusted to carry `bytes`: the last one that broke had, or a present
// one has. What a link does not get across must be sent again on the next.
bool msr_session_can_carry(const msr_session& session, uint64_t bytes);
void msr_session_abort_conns(msr_session& session);

// Call when a reader or a writer gets stuck or free. Links that all wait for each other are
// aborted.
void msr_session_update_watchdog(msr_session& session);

// Waits, cancellably, until no reset runs and there is a link. -KIV_ERR_CANCELED if the session is
// closing; the refusal if there is one.
int msr_session_wait_reset(msr_session& session);

// Unless there is a link: fails all requests with `error`, and new ones too until there is one or
// the session is reset.
void msr_session_refuse_requests(msr_session& session, int error);

// Ends all links, fails all requests and forgets the parties; or waits for the reset that does.
// Does not wait for the peer. Not for the coroutines of a link or of a handler, which it waits for.
void msr_session_reset(msr_session& session);

// Ends the session for good: cancels its context and aborts its connections.
void msr_session_abort(msr_session& session);

// Waits until nothing runs for an aborted session any more. Requests that are left fail with
// -KIV_ERR_NET_ABORT.
void msr_session_fini(msr_session& session);
