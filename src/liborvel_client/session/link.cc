#include "liborvel_client/session/link.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "liborvel_client/session/conn_io.h"
#include "liborvel_client/session/deadline.h"
#include "liborvel_client/session/ingress.h"

namespace {

constexpr uint32_t kMaxElseq = 0x40000000;
// If the link breaks before the acknowledgement of such a frame, the next one has to carry it
// again, and may break over it too.
constexpr uint32_t kLargeFrame = 64 << 10;
constexpr size_t kReadStep = 64 << 10;
// Of the replies that we keep until they are acknowledged. A peer that reads them does so at once.
constexpr unsigned kMaxUnackedReplies = 1024;

// Tells the session's watchdog that a reader or a writer is held up, until the end of the scope.
class blocked_scope {
 public:
  blocked_scope(msr_conn& conn, bool& is_blocked) : conn_(conn), is_blocked_(is_blocked) {
    set(true);
  }
  ~blocked_scope() { set(false); }

 private:
  void set(bool value) {
    is_blocked_ = value;
    msr_session_update_watchdog(*conn_.session);
  }

  msr_conn& conn_;
  bool& is_blocked_;
};

// The reader.

void acknowledge(msr_session& session, const msr_conn::sent_frame& frame) {
  msr_ereq& req = *frame.request;
  // A `nop` in the place of a request that the peer may never have had gets no reply.
  if (frame.is_nop && !req.acked) session.ereqs_by_eseq.erase(req.seq);
  req.acked = true;
  req.args = {};
  if (req.svc && !req.complete) msr_ereq_complete_resp(req, {});
}

int handle_link_message(msr_conn& conn, uint16_t fn_id, const msr_reqpayload& payload) {
  if (fn_id != kMsrHeartbeat) {
    kiv_co_log(KIV_LOG_ERROR, "invalid service fn_id %u", fn_id);
    return -KIV_ERR_PROTOCOL;
  }
  msr_heartbeat hb;
  if (payload.aligned.size() > 0 || msr_decode(payload.hdr.view(), hb) != 0) {
    kiv_co_log(KIV_LOG_ERROR, "mismatched size of a hb: %zu bytes", payload.size());
    return -KIV_ERR_PROTOCOL;
  }
  kiv_co_log(KIV_LOG_TRACE, "hb = {.ilseq = %u, .iseq = %ju}", hb.ilseq, hb.iseq);
  for (auto& sent = conn.ereqs_sent; !sent.empty() && sent.front().lseq < hb.ilseq;) {
    acknowledge(*conn.session, sent.front());
    if (sent.front().request->svc) --conn.unacked_replies;
    sent.pop_front();
  }
  return 0;
}

int read_header(msr_conn& conn, msr_frame_header& header) {
  char bytes[msr_frame_header::kSize];
  if (const int error = msr_conn_recv_data(conn, bytes, sizeof bytes)) return error;
  KIV_ASSERT(msr_decode({bytes, sizeof bytes}, header) == 0);
  return msr_check_frame_header(header, conn.next_ilseq, conn.session->settings.max_frame);
}

int read_body(msr_conn& conn, const msr_frame_header& header, msr_reqpayload& payload) {
  payload.hdr = msr_alloc_bytes(header.hdr_size());
  if (const uint32_t rest = header.size - header.hdr_size())
    payload.aligned = alloc_aligned_shbuf(rest);
  for (const msr_bytes* part : {&payload.hdr, &payload.aligned}) {
    // Step by step, so that the link counts what it has carried when it breaks in between.
    for (size_t from = 0; from < part->size(); from += kReadStep) {
      const size_t size = std::min(part->size() - from, kReadStep);
      if (const int error = msr_conn_recv_data(conn, part->data() + from, size)) {
        kiv_co_log(KIV_LOG_ERROR, "failed to read the body of %s", header.describe().c_str());
        conn.broke_in_body = conn.broke;
        return error;
      }
    }
  }
  return 0;
}

int read_frame(msr_conn& conn) {
  msr_session& session = *conn.session;
  msr_frame_header header;
  msr_reqpayload payload;
  uint64_t t_header = 0;
  {
    const scoped_deadline deadline(session.settings.frame_deadline_ms);
    if (const int error = read_header(conn, header)) return error;
    t_header = get_abs_time_fast_us();
    if (const int error = read_body(conn, header, payload)) return error;
  }
  if (header.magic == kMsrLinkMagic) return handle_link_message(conn, header.fn_id, payload);

  const msr_ireq_ref req = msr_ireq_alloc(session, header.fn_id, header.seq);
  req->svc = header.magic == kMsrServiceMagic;
  req->conn_id = conn.conn_id;
  req->args = std::move(payload);
  req->t_fetch = std::exchange(req->t_alloc, t_header);
  kiv_co_log(KIV_LOG_DEBUG, "iseq %ju, ttl_us %u", header.seq, header.ttl_us);
  const blocked_scope blocked(conn, conn.reader_blocked);
  if (const int error = msr_ireq_submit(req)) return error;
  conn.must_ack_now = conn.must_ack_now || header.size >= kLargeFrame;
  // Once only, or a stream of frames would put the acknowledgement off for ever.
  if (conn.must_ack_now || conn.next_ilseq == conn.acked_ilseq)
    kiv_co_waitqueue_wakeup_all(conn.writer_wq);
  conn.next_ilseq = header.lseq + 1;
  return 0;
}

// The writer.

// Has its own share in its bytes: nobody waits for a frame that is stuck.
struct frame {
  msr_frame_header header;
  msr_reqpayload payload;
};

class link_writer {
 public:
  explicit link_writer(msr_conn& conn) : conn_(conn), session_(*conn.session) {}

  int run() {
    // A link that joins a session first tells the peer how far its messages have come.
    bool must_ack = session_.iseqwnd.base != 0;
    for (; !conn_.aborted; must_ack = false) {
      if (const int error = must_ack ? 0 : wait_for_work(must_ack)) return error;
      for (const frame& each : take_batch(must_ack)) {
        if (const int error = send(each)) return error;
        msr_conn_inject_fault(conn_, "msr_conn_writer_co");
      }
      if (conn_.unacked_replies > kMaxUnackedReplies) {
        kiv_co_log(KIV_LOG_ERROR, "the peer acknowledges no replies");
        break;
      }
      if (conn_.next_elseq > kMaxElseq) {
        kiv_co_log(KIV_LOG_WARNING, "connection has lived too long: next_elseq = %u",
                   conn_.next_elseq);
        break;
      }
    }
    return 0;
  }

 private:
  bool is_ack_due() const { return conn_.next_ilseq != conn_.acked_ilseq; }

  // The lowest number that this link may carry.
  msr_ereq_ref next_unsent() const {
    for (const auto& [eseq, req] : session_.ereqs_unsent) {
      const msr_conn* its_own =
          req->pinned ? msr_session_lookup_conn(session_, req->conn_id) : nullptr;
      if (!its_own || its_own == &conn_) return req;
    }
    return nullptr;
  }

  // Behind what this link has sent already, the peer would never get to read the request.
  bool is_out_of_window(const msr_ereq& req, int log_level) const {
    if (req.seq + session_.peer_iseqwnd >= window_end_) return false;
    kiv_co_log(log_level, "%s: eseq %ju is out of peer's iseq_wnd [%ju, %ju)",
               kiv_context_id(req.ctx.get()), req.seq, window_end_ - session_.peer_iseqwnd,
               window_end_);
    return true;
  }

  // Returns 0 when there is a request to send, or it is time for an acknowledgement.
  int wait_for_work(bool& must_ack) {
    const msr_settings& settings = session_.settings;
    for (;;) {
      if (const int error = kiv_co_ctx_state().to_err()) return error;
      if (conn_.must_ack_now) return 0;
      if (const msr_ereq_ref next = next_unsent()) {
        if (!is_out_of_window(*next, KIV_LOG_ERROR)) return 0;
        const blocked_scope blocked(conn_, conn_.writer_blocked);
        (void)kiv_co_io_wait_cancelable_wq(conn_.writer_wq);
        continue;
      }
      const uint32_t ms = is_ack_due() ? settings.ack_delay_ms : settings.frame_deadline_ms / 4;
      must_ack = kiv_co_io_wait_cancelable_wq(conn_.writer_wq, ms) == KIV_TIMED_OUT;
      if (must_ack) return 0;
    }
  }

  std::vector<frame> take_batch(bool must_ack) {
    const std::lock_guard lock(session_.ereq_mutex);
    std::vector<frame> batch;
    if (must_ack || is_ack_due()) batch.push_back(make_heartbeat());
    size_t size = 0;
    for (unsigned count = 0;
         size < session_.settings.writer_batch_size && count < session_.iseqwnd.size / 2u;
         ++count) {
      const msr_ereq_ref req = next_unsent();
      if (!req || is_out_of_window(*req, KIV_LOG_WARNING)) break;
      size += batch.emplace_back(take(req)).payload.size();
    }
    kiv_co_fifocond_signal(session_.ereq_cond);
    return batch;
  }

  frame make_heartbeat() {
    const msr_heartbeat hb = {.ilseq = conn_.next_ilseq, .iseq = session_.iseqwnd.base};
    kiv_co_log(KIV_LOG_TRACE, "ack = {.ilseq = %u, .iseq = %ju}", hb.ilseq, hb.iseq);
    conn_.acked_ilseq = hb.ilseq;
    conn_.must_ack_now = false;
    return {{.magic = kMsrLinkMagic, .lseq = conn_.next_elseq++, .fn_id = kMsrHeartbeat},
            {msr_encoded(hb)}};
  }

  // For a request that the peer has acknowledged, the `nop` says that its reply must take this
  // link.
  frame take(const msr_ereq_ref& req) {
    const bool is_nop = req->complete || req->acked;
    const uint32_t lseq = conn_.next_elseq++;
    kiv_ctx_log(req->ctx.get(), KIV_LOG_TRACE, "send: c#%u, eseq %ju, lseq %u", conn_.did, req->seq,
                lseq);
    session_.ereqs_unsent.erase(req->seq);
    conn_.ereqs_sent.push_back({req, lseq, is_nop, get_abs_time_fast_ms()});
    if (req->svc) ++conn_.unacked_replies;
    window_end_ = std::max(window_end_, req->seq + 1);
    req->conn_id = conn_.conn_id;
    if (!is_nop) req->t_send = get_abs_time_fast_us();
    return {{.magic = is_nop || req->svc ? kMsrServiceMagic : kMsrRequestMagic,
             .lseq = lseq,
             .seq = req->seq,
             .fn_id = is_nop ? kMsrNop : req->fn_id,
             .ttl_us = static_cast<uint32_t>(
                 std::min<uint64_t>(is_nop ? UINT32_MAX : msr_req_get_ttl_us(*req), UINT32_MAX))},
            req->args};
  }

  int send(const frame& each) {
    const msr_reqpayload& payload = each.payload;
    msr_frame_header header = each.header;
    header.size = payload.size();
    if (payload.aligned.size() > 0) {
      header.flags = msr_frame_header::kHasAlignedPart;
      header.align_offset = payload.hdr.size();
    }
    char bytes[msr_frame_header::kSize];
    msr_writer writer(bytes);
    msr_frame_header::fields(writer, header);

    iovec pieces[3] = {{bytes, sizeof bytes}};
    size_t count = 1;
    for (const msr_bytes* part : {&payload.hdr, &payload.aligned}) {
      if (part->size() > 0) pieces[count++] = {part->data(), part->size()};
    }
    const scoped_deadline deadline(session_.settings.frame_deadline_ms);
    return std::min(msr_conn_writev(conn_, {pieces, count}), 0);
  }

  msr_conn& conn_;
  msr_session& session_;
  uint64_t window_end_ = 0;  // One above the highest number that this link has taken.
};

// Has the caller reset the session, and ask again for less.
void give_up_if_too_long(msr_ereq& req, const msr_conn& conn) {
  constexpr unsigned kLinks = 3;
  constexpr size_t kShortest = 16 << 10;
  if (req.complete || !conn.broke_in_body || req.divisible_answer <= kShortest) return;
  req.links_too_short = conn.bytes < req.divisible_answer ? req.links_too_short + 1 : 0;
  if (req.links_too_short < kLinks) return;
  kiv_ctx_log(req.ctx.get(), KIV_LOG_WARNING, "links break before they have carried %zu bytes",
              req.divisible_answer);
  conn.session->longest_answer = std::max<size_t>(conn.bytes / 2, kShortest);
  req.timed_out = true;
  msr_ereq_cancel(req, -KIV_ERR_TIMEOUT, "the answer is too long for the links");
}

void give_requests_back(msr_conn& conn) {
  msr_session& session = *conn.session;
  for (const msr_conn::sent_frame& sent : std::exchange(conn.ereqs_sent, {})) {
    if (sent.request->answered) continue;
    kiv_ctx_log(sent.request->ctx.get(), KIV_LOG_TRACE, "to be resent, .size = %zu:%zu",
                sent.request->args.hdr.size(), sent.request->args.aligned.size());
    session.ereqs_unsent.emplace(sent.request->seq, sent.request);
  }
  for (const auto& [eseq, req] : session.ereqs_by_eseq) {
    if (req->conn_id != conn.conn_id) continue;
    if (req->acked) {
      kiv_ctx_log(req->ctx.get(), KIV_LOG_TRACE, "nop will be sent");
      session.ereqs_unsent.emplace(eseq, req);
    }
    // An answer may come before the acknowledgement.
    give_up_if_too_long(*req, conn);
  }
  msr_session_wake_writers(session);
}

int end_link(msr_conn& conn, const char* step, int error) {
  if (error && !conn.aborted)
    kiv_co_log(KIV_LOG_WARNING, "failed to %s a frame: %i (%s)", step, error, kiv_strerror(error));
  msr_conn_abort(conn);
  return error;
}

}  // namespace

int msr_conn_reader_co(msr_conn& conn) {
  KIV_ASSERT(kiv_context_is_under(kiv_co_ctx(), conn.ctx.get()));
  int error = 0;
  while (!error && !conn.aborted) error = read_frame(conn);
  return end_link(conn, "read", error);
}

int msr_conn_writer_co(msr_conn& conn) {
  KIV_ASSERT(kiv_context_is_under(kiv_co_ctx(), conn.ctx.get()));
  return end_link(conn, "send", link_writer(conn).run());
}

int msr_conn_run(msr_conn* conn) {
  kiv_context* context = conn->ctx.get();
  const kiv_co_ref reader = kiv_co_create(context, [conn] { return msr_conn_reader_co(*conn); });
  const kiv_co_ref writer = kiv_co_create(context, [conn] { return msr_conn_writer_co(*conn); });
  kiv_co_set_name(*reader, "%s.reader_co", kiv_context_id(context));
  kiv_co_set_name(*writer, "%s.writer_co", kiv_context_id(context));
  kiv_co_join(reader);
  kiv_co_join(writer);
  give_requests_back(*conn);
  msr_conn_fini(conn);
  return 0;
}
