#include "liborvel_client/session/session.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "liborvel_client/session/request.h"

namespace {

unsigned sessions_made = 0;

// The first connection that is not aborted and that `matches`.
msr_conn* find_conn(const msr_session& session, const auto& matches) {
  for (const cd_list* list : {&session.conns_active, &session.conns_idle}) {
    for (msr_conn& conn : cd_list_items(list, &msr_conn::link)) {
      if (matches(conn)) return &conn;
    }
  }
  return nullptr;
}

bool are_all_blocked(const msr_session& session, bool msr_conn::*is_blocked) {
  return msr_session_has_conns(session) &&
         !find_conn(session, [&](const msr_conn& conn) { return !(conn.*is_blocked); });
}

void look_again_soon(msr_session& session) {
  constexpr uint32_t kLooks = 20;
  mod_timer(session.look_timer, session.settings.link_timeout_ms / kLooks);
}

void look_at_conns(msr_session& session) {
  // An aborted one may still serve a request.
  for (cd_list* conns : {&session.conns_active, &session.conns_idle, &session.conns_aborted}) {
    for (msr_conn& conn : cd_list_items(conns, &msr_conn::link)) msr_conn_break_if_dead(conn);
  }
  if (session.nr_conns > 0) look_again_soon(session);
}

void msr_session_deadlock_wd(msr_session& session) {
  if (are_all_blocked(session, &msr_conn::writer_blocked)) {
    kiv_ctx_log(session.ctx.get(), KIV_LOG_ERROR, "deadlocked: writers are out of peer's iseqwnd");
  } else if (are_all_blocked(session, &msr_conn::reader_blocked)) {
    kiv_ctx_log(session.ctx.get(), KIV_LOG_ERROR, "deadlocked: readers made no progress in %u ms",
                session.settings.deadlock_wd_ms);
  } else {
    return;
  }
  msr_session_abort_conns(session);
}

// Those who wait for room in the queue see that there is nothing to wait for any more.
void wake_submitters(msr_session& session) {
  const std::lock_guard lock(session.ereq_mutex);
  kiv_co_fifocond_signal(session.ereq_cond);
}

// After the session has begun to reset or to close, which lets nothing new in.
void drain(msr_session& session, int error, const char* reason) {
  wake_submitters(session);
  while (!cd_list_empty(&session.conns_aborted)) kiv_co_waitqueue_wait(session.conns_wq);
  {
    // Handlers first: an answer that has arrived is worth more than -KIV_ERR_SESSION_LOST.
    kiv_co_fifocond_waiter waiter(session.ireq_cond);
    while (session.nr_ireqs > 0) waiter.wait();
  }
  for (auto* requests : {&session.ereqs_by_eseq, &session.ereqs_unsent}) {
    for (const auto& [eseq, req] : std::exchange(*requests, {}))
      msr_ereq_cancel(*req, error, reason);
  }
}

}  // namespace

msr_session::msr_session()
    : did(++sessions_made), ctx(kiv_context_alloc(nullptr, kiv_format("s#%u", did))) {
  msr_seqwnd_init(iseqwnd,
                  std::min<uint32_t>(settings.nr_ireqs_submitted_limit / 2, kMsrIngressWindow));
  init_timer(kiv_current_process(), look_timer, [this] { look_at_conns(*this); });
  init_timer(kiv_current_process(), deadlock_timer, [this] { msr_session_deadlock_wd(*this); });
}

void msr_session_set_host(msr_session& session, const std::string& host) {
  msr_stat_reset(session);
  session.host = host;
}

void msr_session_set_party_ids(msr_session& session, const msr_id& session_id,
                               const msr_id& zeph_id) {
  KIV_ASSERT(!session.closing && !session.resetting);
  KIV_ASSERT(msr_id_is_zero(session.session_id) || session.session_id == session_id);
  KIV_ASSERT(msr_id_is_zero(session.zeph_id) || session.zeph_id == zeph_id);
  session.session_id = session_id;
  session.zeph_id = zeph_id;
}

msr_conn& msr_session_bind_conn(msr_session& session, std::unique_ptr<msr_conn> conn) {
  KIV_ASSERT(!session.closing && !session.resetting);
  KIV_ASSERT(!msr_id_is_zero(session.session_id) && !conn->session);
  conn->session = &session;
  conn->bound_ms = get_abs_time_fast_ms();
  conn->ctx = kiv_context_alloc(
      session.ctx.get(), kiv_format("%s.c#%u", kiv_context_id(session.ctx.get()), conn->did));
  session.refusal = 0;
  cd_list_add_tail(&conn->link, &session.conns_idle);
  if (++session.nr_conns == 1) look_again_soon(session);
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
  return *conn.release();
}

bool msr_session_has_conns(const msr_session& session) {
  return !cd_list_empty(&session.conns_idle) || !cd_list_empty(&session.conns_active);
}

msr_conn* msr_session_lookup_conn(const msr_session& session, const msr_id& conn_id) {
  return find_conn(session, [&](const msr_conn& conn) { return conn.conn_id == conn_id; });
}

bool msr_session_can_carry(const msr_session& session, uint64_t bytes) {
  return session.last_break_after >= bytes ||
         find_conn(session, [&](const msr_conn& conn) { return conn.bytes >= bytes; });
}

void msr_session_wake_writers(msr_session& session) {
  for (msr_conn& conn : cd_list_items(&session.conns_idle, &msr_conn::link))
    kiv_co_waitqueue_wakeup_all(conn.writer_wq);
}

void msr_session_abort_conns(msr_session& session) {
  msr_conn_abort_all(session.conns_active);
  msr_conn_abort_all(session.conns_idle);
}

void msr_session_update_watchdog(msr_session& session) {
  if (are_all_blocked(session, &msr_conn::writer_blocked)) {
    mod_timer(session.deadlock_timer, 0);
  } else if (are_all_blocked(session, &msr_conn::reader_blocked)) {
    mod_timer(session.deadlock_timer, session.settings.deadlock_wd_ms);
  } else {
    del_timer_sync(session.deadlock_timer);
  }
}

int msr_session_wait_reset(msr_session& session) {
  // A session that resets has no connections.
  while (!msr_session_has_conns(session)) {
    if (session.closing) {
      kiv_co_log(KIV_LOG_WARNING, "msr_session_wait_reset: session is closing");
      return -KIV_ERR_CANCELED;
    }
    if (session.refusal) return session.refusal;
    if (const int error = kiv_co_io_wait_cancelable_wq(session.conns_wq).to_err()) {
      kiv_co_log(KIV_LOG_WARNING, "msr_session_wait_reset: failed to wait for connections: %i (%s)",
                 error, kiv_strerror(error));
      return error;
    }
  }
  return 0;
}

void msr_session_refuse_requests(msr_session& session, int error) {
  if (msr_session_has_conns(session)) return;
  session.refusal = error;
  for (const auto& [eseq, req] : session.ereqs_by_eseq) {
    if (!req->complete && req->frees_something) {
      kiv_co_event_signal(req->completed);
    } else {
      msr_ereq_cancel(*req, error, "msr_session_refuse_requests");
    }
  }
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
  wake_submitters(session);
}

void msr_session_reset(msr_session& session) {
  if (session.resetting || session.closing) {
    while (session.resetting) kiv_co_waitqueue_wait(session.conns_wq);
    return;
  }
  kiv_ctx_log(session.ctx.get(), KIV_LOG_DEBUG, "msr_session_reset");
  session.resetting = true;
  ++session.reset_gen;
  msr_session_abort_conns(session);
  drain(session, -KIV_ERR_SESSION_LOST, "msr_session_reset");
  session.session_id = session.zeph_id = {};
  session.refusal = 0;
  msr_seqwnd_reset(session.iseqwnd);
  session.next_eseq = 0;
  session.resetting = false;
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
}

void msr_session_abort(msr_session& session) {
  if (session.closing) return;
  kiv_ctx_log(session.ctx.get(), KIV_LOG_DEBUG, "msr_session_abort");
  session.closing = true;
  kiv_context_cancel(session.ctx.get());
  msr_session_abort_conns(session);
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
}

void msr_session_fini(msr_session& session) {
  KIV_ASSERT(session.closing);
  kiv_ctx_log(session.ctx.get(), KIV_LOG_DEBUG, "msr_session_fini");
  kiv_co_join(session.inject_abort_co);
  while (session.resetting || session.nr_connecting > 0) kiv_co_waitqueue_wait(session.conns_wq);
  drain(session, -KIV_ERR_NET_ABORT, "msr_session_fini");
  msr_session_set_ereq_stat(session, nullptr);
  KIV_ASSERT(session.nr_conns == 0 && cd_list_empty(&session.v1_reqs));
}
