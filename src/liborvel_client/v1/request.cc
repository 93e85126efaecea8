#include "liborvel_client/v1/request.h"

#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "liborvel_client/errors.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/pool.h"

namespace {

constexpr uint32_t kLockRequired = 0x00980068;

uint64_t v1req_alloc_seq = 0;

void attach(v1req& req, msr_conn& conn) {
  v1req_log(req, KIV_LOG_TRACE, "using connection %d", conn.did);
  req.conn = &conn;
  ++conn.nr_ereqs;
}

int take_from_pool(v1req& req, const char* function, msr_conn*& conn) {
  if (const int error = orvel_conn_get_or_create(req.client, conn)) {
    v1req_log(req, KIV_LOG_ERROR, "%s: failed to start connection: %d (%s)", function, error,
              kiv_strerror(error));
    return v1req_set_err(req, error);
  }
  return 0;
}

// Sends the envelope and the body in one write.
int send(v1req& req, bool with_invoke_id) {
  bufqueue message;
  bq_put_int(message, req.fn_id);
  if (with_invoke_id) bq_put_int(message, req.seq);
  bufqueue_splice_tail(message, req.args);
  req.was_sent = true;
  const int error = v1req_put_bq(req, message);
  if (error) {
    v1req_log(req, KIV_LOG_ERROR, "orvel_connection %u: failed to send request: %d (%s)",
              req.conn->did, error, kiv_strerror(error));
  }
  return error;
}

int read_envelope(v1req& req, bool with_invoke_id) {
  uint32_t code = 0;
  uint64_t invoke_id = req.seq;
  v1_reader reader(*req.conn);
  reader(code);
  if (with_invoke_id) reader(invoke_id);
  if (reader.error()) {
    v1req_log(req, KIV_LOG_ERROR, "gw closed the connection prematurely");
    return v1req_set_err(req, reader.error());
  }
  if (invoke_id != req.seq) {
    v1req_log(req, KIV_LOG_WARNING,
              "orvel_connection %u: gw responded to a request with a mismatched invoke_id: "
              "expected %ju, got %ju",
              req.conn->did, req.seq, invoke_id);
    return v1req_set_err(req, -KIV_ERR_PROTOCOL);
  }
  if (code != 0) {
    v1req_log(req, KIV_LOG_ERROR, "orvel_connection %u: gw responded with an error %#x (%s)",
              req.conn->did, code, get_gw_error_string(code));
  }
  return v1req_note_code(req, code);
}

const v1req& last_of(const v1_batch& batch) {
  return *kiv_container_of(batch.requests.prev, &v1req::link);
}

// Whether there is a last request, whose connection the next one can share.
bool v1req_is_batch_started(const v1_batch& batch) {
  return !cd_list_empty(&batch.requests) && last_of(batch).err == 0;
}

int send_in_batch(v1req& req, v1_batch& batch) {
  if (const int error = kiv_co_mutex_lock_cancelable(batch.mutex).to_err())
    return v1req_set_err(req, error);
  const std::lock_guard lock(batch.mutex, std::adopt_lock);
  msr_conn* conn = nullptr;
  if (v1req_is_batch_started(batch)) {
    conn = last_of(batch).conn;
  } else if (const int error = take_from_pool(req, "v1req_get_stream_batched", conn)) {
    return error;
  }
  attach(req, *conn);
  cd_list_move_tail(&req.link, &batch.requests);
  return send(req, /*with_invoke_id=*/false);
}

bool v1req_is_first_in_batch(const v1req& req) {
  cd_list* before = req.link.prev;
  return before == &req.batch->requests || kiv_container_of(before, &v1req::link)->conn != req.conn;
}

int wait_for_turn(v1req& req) {
  while (req.err == 0 && !v1req_is_first_in_batch(req)) {
    v1req_log(req, KIV_LOG_TRACE, "v1req_get_stream_batched: waiting for the turn");
    if (const int error = kiv_co_io_wait_cancelable_wq(req.conn->writer_wq).to_err())
      return v1req_set_err(req, error);
  }
  if (req.err != 0) {
    v1req_log(req, KIV_LOG_ERROR, "orvel_connection %u: the whole batch is failed: %d (%s)",
              req.conn->did, req.err, kiv_strerror(req.err));
  }
  return req.err;
}

int v1req_get_stream_batched(v1req& req) {
  if (const int error = send_in_batch(req, *req.batch)) return error;
  if (const int error = wait_for_turn(req)) return error;
  return read_envelope(req, /*with_invoke_id=*/false);
}

// The answers behind a failed one cannot be found any more.
void v1req_mark_batch_failed(const v1req& failed) {
  // One caller's cancellation is not the others': to them it is a lost connection.
  const int error = failed.err == -KIV_ERR_CANCELED ? -KIV_ERR_NET_ABORT : failed.err;
  for (v1req& other : cd_list_items(&failed.batch->requests, &v1req::link)) {
    if (other.conn == failed.conn && other.err == 0) other.err = error;
  }
}

}  // namespace

v1req::v1req(orvel_client& its_client, std::string its_tag)
    : client(its_client), tag(std::move(its_tag)) {
  seq = ++v1req_alloc_seq;
  cd_list_add(&link, &client.session.v1_reqs);
}

v1req::~v1req() {
  v1req_log(*this, KIV_LOG_TRACE, "v1req_put: err: %d (%s)", err, kiv_strerror(err));
  cd_list_del(&link);
  if (!conn) return;
  if (err != 0) {
    if (batch) v1req_mark_batch_failed(*this);
    kiv_co_log(KIV_LOG_TRACE, "v1req_put: aborting connection %d", conn->did);
    msr_conn_abort(*conn);
  } else if (!batch) {
    client.route.outage.reset();
  }
  --conn->nr_ereqs;
  kiv_co_waitqueue_wakeup_all(conn->writer_wq);
  v1_pool_release(*conn);
}

int v1req_set_err(v1req& req, int error) {
  KIV_ASSERT(error < 0);
  kiv_co_log(KIV_LOG_TRACE, "rq#%ju: v1req_set_err: error %d (%s)", req.seq, error,
             kiv_strerror(error));
  if (req.err == 0) {
    req.err = error;
  } else {
    kiv_co_log(KIV_LOG_WARNING, "rq#%ju: v1req_set_err: error %d (%s) is already set", req.seq,
               req.err, kiv_strerror(req.err));
  }
  return error;
}

int v1req_note_code(v1req& req, uint32_t code) {
  req.gateway_code = code;
  // The reads of a file name no lock, so the one that the gateway misses has lapsed.
  const bool lacks_lock = req.batch && code == kLockRequired;
  return v1req_note(req, lacks_lock ? -KIV_ERR_WRONG_LOCK_ID : -orvel_err_vuz2kiv(code));
}

int v1req_get_short(v1req& req) {
  msr_conn* conn = nullptr;
  if (const int error = take_from_pool(req, "v1req_get_short", conn)) return error;
  return v1req_get_short_conn(req, *conn);
}

int v1req_get_short_conn(v1req& req, msr_conn& conn) {
  attach(req, conn);
  if (const int error = send(req, /*with_invoke_id=*/true)) return error;
  return read_envelope(req, /*with_invoke_id=*/true);
}

int v1req_get_stream(v1req& req) {
  if (req.batch) return v1req_get_stream_batched(req);
  msr_conn* conn = nullptr;
  if (const int error = take_from_pool(req, "v1req_get_stream", conn)) return error;
  return v1req_get_stream_conn(req, *conn);
}

int v1req_get_stream_conn(v1req& req, msr_conn& conn) {
  attach(req, conn);
  if (const int error = send(req, /*with_invoke_id=*/false)) return error;
  return read_envelope(req, /*with_invoke_id=*/false);
}

int v1req_log_failure(const v1req& req, const char* text, int result) {
  if (result < 0)
    v1req_log(req, KIV_LOG_WARNING, "%s: %i (%s)", text, result, kiv_strerror(result));
  return result;
}
