#include "liborvel_client/v1/pool.h"

#include <poll.h>

#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "liborvel_client/connect/establish.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/request.h"

namespace {

// Lives as long as its connection, and closes it when it is aborted, or the process ends, and no
// request uses it any longer.
int v1_conn_co(msr_conn* conn) {
  kiv_co_waitqueue& changed = conn->session->conns_wq;
  while (kiv_co_io_wait_cancelable_wq(changed).ok()) {
  }
  msr_conn_abort(*conn);
  kiv_co_log(KIV_LOG_TRACE, "v1_conn_co: closing connection %d", conn->did);
  while (conn->nr_ereqs > 0) {
    kiv_co_log(KIV_LOG_TRACE, "v1_conn_co: waiting %d requests for connection %d", conn->nr_ereqs,
               conn->did);
    kiv_co_waitqueue_wait(changed);
  }
  msr_conn_fini(conn);
  return 0;
}

// Nothing arrives on an idle connection but its end.
bool has_ended(const msr_conn& idle) {
  pollfd socket{.fd = kiv_co_file_fd(*idle.file), .events = POLLIN};
  return poll(&socket, 1, /*timeout=*/0) > 0;
}

// Each of them would cost a request an attempt and a longer pause, in all more than a lock's lease,
// and would leave a delete or a rename in doubt whether it has been carried out.
void drop_ended_connections(msr_session& session) {
  for (msr_conn& idle : cd_list_items(&session.conns_idle, &msr_conn::link)) {
    if (!has_ended(idle)) return;  // This one is taken next.
    msr_conn_abort(idle);
  }
}

int grow(orvel_client& client, uint32_t timeout_ms) {
  msr_session& session = client.session;
  ++session.nr_connecting;
  const int result = orvel_connection_pool_grow(client, timeout_ms);
  --session.nr_connecting;
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
  return result;
}

int wait_for_slot(msr_session& session, size_t limit) {
  kiv_co_log(KIV_LOG_TRACE, "conn_get_or_create_once: nr_conns is at max %zu", limit);
  if (const int error = kiv_co_io_wait_cancelable_wq(session.conns_wq).to_err()) return error;
  kiv_co_log(KIV_LOG_TRACE, "conn_get_or_create_once: have a free connection slot");
  return 0;
}

int orvel_conn_get_or_create_once(orvel_client& client, uint32_t timeout_ms, msr_conn*& conn) {
  msr_session& session = client.session;
  // Not in the loop: a gateway that hangs up after every handshake would be called without a pause.
  drop_ended_connections(session);
  while (!session.closing) {
    // Whoever is out of time would only spoil a good connection.
    if (const int error = kiv_co_ctx_state().to_err()) return error;
    conn = cd_list_first(&session.conns_idle, &msr_conn::link);
    if (conn) {
      kiv_co_log(KIV_LOG_TRACE, "orvel_conn_get_or_create_once: move connection %d to active list",
                 conn->did);
      cd_list_move_tail(&conn->link, &session.conns_active);
      return 0;
    }
    const size_t limit = 2 * client.files.size() + 2;
    const bool has_room = session.nr_conns + session.nr_connecting < limit;
    if (const int error = has_room ? grow(client, timeout_ms) : wait_for_slot(session, limit))
      return error;
  }
  return -KIV_ERR_CANCELED;
}

}  // namespace

int orvel_conn_get_or_create(orvel_client& client, msr_conn*& conn) {
  return orvel_connect_with_retries(client, [&](uint32_t timeout_ms) {
    return orvel_conn_get_or_create_once(client, timeout_ms, conn);
  });
}

void v1_pool_release(msr_conn& conn) {
  if (conn.nr_ereqs > 0) return;
  if (!conn.aborted) {
    kiv_co_log(KIV_LOG_TRACE, "v1req_put: move connection %d to inactive list", conn.did);
    cd_list_move_tail(&conn.link, &conn.session->conns_idle);
  }
  kiv_co_waitqueue_wakeup_all(conn.session->conns_wq);
}

void v1_pool_add(msr_session& session, std::unique_ptr<msr_conn> conn) {
  if (session.session_id == msr_id{}) {
    const msr_id id = msr_random_id();
    msr_session_set_party_ids(session, id, id);
  }
  msr_conn& bound = msr_session_bind_conn(session, std::move(conn));
  const kiv_co_ref closer = kiv_co_create(bound.ctx.get(), [&bound] { return v1_conn_co(&bound); });
  kiv_co_set_name(*closer, "c#%u.v1conn_co", bound.did);
}

void v1_pool_kill(msr_session& session) {
  for (v1req& request : cd_list_items(&session.v1_reqs, &v1req::link)) {
    // One that is still waiting for a connection will get a new one, and has nothing to fear.
    if (request.conn && request.err == 0) v1req_set_err(request, -KIV_ERR_NET_ABORT);
  }
  msr_conn_abort_all(session.conns_idle);
}
