#include "liborvel_client/session/session.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

namespace {

unsigned sessions_made = 0;

}  // namespace

msr_session::msr_session()
    : did(++sessions_made), ctx(kiv_context_alloc(nullptr, kiv_format("s#%u", did))) {}

void msr_session_set_party_ids(msr_session& session, const msr_id& session_id,
                               const msr_id& zeph_id) {
  KIV_ASSERT(!session.closing);
  KIV_ASSERT(session.session_id == msr_id{} || session.session_id == session_id);
  KIV_ASSERT(session.zeph_id == msr_id{} || session.zeph_id == zeph_id);
  session.session_id = session_id;
  session.zeph_id = zeph_id;
}

msr_conn& msr_session_bind_conn(msr_session& session, std::unique_ptr<msr_conn> conn) {
  KIV_ASSERT(!session.closing && session.session_id != msr_id{} && !conn->session);
  conn->session = &session;
  conn->ctx = kiv_context_alloc(
      session.ctx.get(), kiv_format("%s.c#%u", kiv_context_id(session.ctx.get()), conn->did));
  cd_list_add_tail(&conn->link, &session.conns_idle);
  ++session.nr_conns;
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
  return *conn.release();
}

void msr_session_abort(msr_session& session) {
  if (session.closing) return;
  kiv_ctx_log(session.ctx.get(), KIV_LOG_DEBUG, "msr_session_abort");
  session.closing = true;
  kiv_context_cancel(session.ctx.get());
  msr_conn_abort_all(session.conns_active);
  msr_conn_abort_all(session.conns_idle);
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
}

void msr_session_fini(msr_session& session) {
  KIV_ASSERT(session.closing);
  kiv_ctx_log(session.ctx.get(), KIV_LOG_DEBUG, "msr_session_fini");
  while (session.nr_conns + session.nr_connecting > 0) kiv_co_waitqueue_wait(session.conns_wq);
  KIV_ASSERT(cd_list_empty(&session.v1_reqs));
}
