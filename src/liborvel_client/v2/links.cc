#include "liborvel_client/v2/links.h"

#include <utility>

#include "libkiv_io/log.h"
#include "liborvel_client/connect/establish.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/session/link.h"

namespace {

bool is_session_lost(const msr_session& session, const orvel_srv_info& server) {
  if (msr_id_is_zero(session.session_id)) return false;
  const msr_id& zeph_id = server.zeph_instance_id;
  if (server.session_id != session.session_id) {
    kiv_co_log(KIV_LOG_WARNING, "lost session %016jx%016jx", session.session_id[0],
               session.session_id[1]);
  }
  if (zeph_id != session.zeph_id) {
    kiv_co_log(KIV_LOG_ERROR, "zeph_id changed from %016jx%016jx to %016jx%016jx",
               session.zeph_id[0], session.zeph_id[1], zeph_id[0], zeph_id[1]);
  }
  return server.session_id != session.session_id || zeph_id != session.zeph_id;
}

}  // namespace

int v2_links::add(std::unique_ptr<msr_conn> conn, const msr_id& session_id,
                  const orvel_srv_info& server) {
  msr_session& session = client_.session;
  // The gateway would go on with a session whose numbers we have begun anew.
  if (session.resetting || session_id != session.session_id) return -KIV_ERR_NET_ABORT;
  if (is_session_lost(session, server)) msr_session_reset(session);
  if (session.closing) return -KIV_ERR_CANCELED;

  msr_session_set_party_ids(session, server.session_id, server.zeph_instance_id);
  msr_conn& bound = msr_session_bind_conn(session, std::move(conn));
  kiv_ctx_log(bound.ctx.get(), KIV_LOG_INFO, "using session_id %016jx%016jx, zeph_id %016jx%016jx",
              session.session_id[0], session.session_id[1], session.zeph_id[0], session.zeph_id[1]);
  orvel_conn_upgrade_to_v2(bound);
  return 0;
}

void v2_links::orvel_conn_upgrade_to_v2(msr_conn& conn) {
  const kiv_co_ref v2_conn_co =
      kiv_co_create(conn.ctx.get(), [&conn] { return msr_conn_run(&conn); });
  kiv_co_set_name(*v2_conn_co, "%s.conn_co", kiv_context_id(conn.ctx.get()));
  if (keepalive_) return;
  kiv_context* context = client_.session.ctx.get();
  keepalive_ = kiv_co_create(context, [this] { return rpc_keepalive_co(); });
  kiv_co_set_name(*keepalive_, "%s.rpc_keepalive_co", kiv_context_id(context));
}

int v2_links::rpc_keepalive_co() {
  msr_session& session = client_.session;
  const auto needs_link = [&] { return !session.resetting && !msr_session_has_conns(session); };
  const auto connect = [&](int round) {
    if (!needs_link()) return 0;
    kiv_co_log(KIV_LOG_INFO, "no connections, reconnecting");
    return orvel_connection_pool_grow(client_, orvel_connect_timeout_ms(client_, round));
  };
  // Whatever the error: operations cannot do without a link, and each has its own deadline.
  const auto wait_to_retry = [&](int round, int error) {
    if (error == -KIV_ERR_TIMEOUT) return kiv_co_ctx_state().to_err();
    return orvel_sleep_before_retry(client_, round, error);
  };

  while (!kiv_co_ctx_is_canceled()) {
    if (!needs_link()) {
      (void)kiv_co_io_wait_cancelable_wq(session.conns_wq);
      continue;
    }
    // A gateway that takes every link and drops it at once must not be called without a pause.
    const int fruitless = static_cast<int>(session.nr_fruitless_conns);
    if (fruitless == 0 || wait_to_retry(fruitless, -KIV_ERR_NET_ABORT) == 0)
      orvel_retry(connect, wait_to_retry);
  }
  return 0;
}

void inject_session_reset(orvel_client& client, const char* point) {
  msr_session& session = client.session;
  if (session.resetting ||
      !msr_session_want_inject_fault(session, session.injection.fault_session_reset))
    return;
  kiv_ctx_log(session.ctx.get(), KIV_LOG_WARNING, "injected %s(session_reset) fault", point);
  msr_session_reset(session);
  if (session.closing) return;
  msr_session_set_party_ids(session, msr_random_id(), msr_random_id());
  msr_session_wait_reset(session);
}
