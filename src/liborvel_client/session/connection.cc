#include "liborvel_client/session/connection.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libkiv_io/socket.h"
#include "liborvel_client/session/request.h"
#include "liborvel_client/session/session.h"
#include "platform/sockets.h"

namespace {

constexpr uint64_t kShortLifeMs = 1000;
constexpr size_t kSlowestBytesPerMs = 2;

unsigned connections_made = 0;

bool is_dead_behind_proxy(const msr_conn& conn, int socket, std::chrono::milliseconds limit) {
  if (!conn.relayed || conn.ereqs_sent.empty()) return false;
  const msr_conn::sent_frame& oldest = conn.ereqs_sent.front();
  const std::chrono::milliseconds waiting(get_elapsed_time(get_abs_time_fast_ms(), oldest.sent_ms));
  // On a slow way the frame may still be passing, and another link would have to begin it anew.
  const std::chrono::milliseconds passing(oldest.request->args.size() / kSlowestBytesPerMs);
  return std::min(waiting, Platform::NoDataFor(socket)) >= limit + passing;
}

bool owes_answers(const msr_conn& conn) {
  return !conn.ereqs_sent.empty() ||
         std::ranges::any_of(conn.session->ereqs_by_eseq, [&](const auto& each) {
           return each.second->conn_id == conn.conn_id && !each.second->complete;
         });
}

}  // namespace

msr_id msr_random_id() {
  msr_id id;
  KIV_ASSERT(kiv_get_urandom(id.data(), sizeof id).ok());
  return id;
}

msr_conn::msr_conn(kiv_co_file_ptr its_file, bool is_tls)
    : did(++connections_made), conn_id(msr_random_id()), file(std::move(its_file)), tls(is_tls) {}

void msr_conn_note_break(msr_conn& conn, const char* text) {
  if (!conn.session || conn.aborted || std::exchange(conn.broke, true)) return;
  conn.session->troubles.note_broken_link(text);
}

bool silence_watch::is_dead(std::chrono::milliseconds silence, std::chrono::milliseconds limit) {
  // A peer that has no room for data is probed after ever longer pauses. Such a pause counts as
  // silence as soon as the probe has left, while its answer may be seconds away.
  constexpr unsigned kLooksForAnAnswer = 7;
  looks_ = silence > silence_ ? looks_ + 1 : 0;
  silence_ = silence;
  return silence >= limit && looks_ >= kLooksForAnAnswer;
}

void msr_conn_break_if_dead(msr_conn& conn) {
  if (!conn.file || conn.broke) return;
  const int socket = kiv_co_file_sock(*conn.file);
  const std::chrono::milliseconds limit(conn.session->settings.link_timeout_ms);
  if (!conn.silence.is_dead(Platform::UnansweredFor(socket), limit) &&
      !is_dead_behind_proxy(conn, socket, 2 * limit))
    return;
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_WARNING, "no sign of life in %u ms",
              conn.session->settings.link_timeout_ms);
  msr_conn_note_break(conn, kiv_sys_result::failure(ETIMEDOUT).text());
  (void)kiv_sock_shutdown(socket, kiv_shutdown::both);
}

void msr_conn_abort(msr_conn& conn) {
  if (conn.aborted) return;
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_DEBUG, "msr_conn_abort");
  conn.aborted = true;
  const bool was_fruitless = !conn.brought_answer &&
                             get_elapsed_time(get_abs_time_fast_ms(), conn.bound_ms) < kShortLifeMs;
  conn.session->nr_fruitless_conns = was_fruitless ? conn.session->nr_fruitless_conns + 1 : 0;
  // An idle link may be cut by whoever is tired of it. That says nothing about what it can carry.
  if (conn.broke && owes_answers(conn)) conn.session->last_break_after = conn.bytes;
  cd_list_move_tail(&conn.link, &conn.session->conns_aborted);
  kiv_context_cancel(conn.ctx.get());
  kiv_co_waitqueue_wakeup_all(conn.session->conns_wq);
  kiv_co_waitqueue_wakeup_all(conn.writer_wq);
}

void msr_conn_abort_all(cd_list& conns) {
  for (msr_conn& conn : cd_list_items(&conns, &msr_conn::link)) msr_conn_abort(conn);
}

void msr_conn_fini(msr_conn* conn) {
  KIV_ASSERT(conn->aborted && conn->nr_ereqs == 0);
  kiv_ctx_log(conn->ctx.get(), KIV_LOG_DEBUG, "msr_conn_fini");
  // Whatever mattered on this connection has been answered, or has failed already.
  (void)kiv_co_file_close(std::move(conn->file));
  msr_session& session = *conn->session;
  msr_inject_conn_latency(session, "msr_conn_fini");
  cd_list_del(&conn->link);
  delete conn;
  --session.nr_conns;
  kiv_co_waitqueue_wakeup_all(session.conns_wq);
}
