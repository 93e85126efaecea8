#include "liborvel_client/session/conn_io.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/tls.h"
#include "liborvel_client/session/session.h"

namespace {

constexpr char kClosedByPeer[] = "Connection closed by peer";

// Counts a transfer, or logs its failure.
int finish(msr_conn& conn, const char* operation, kiv_sys_result result,
           uint64_t msr_session::*counter) {
  if (result.ok()) {
    conn.bytes += result.count();
    if (conn.session) conn.session->*counter += result.count();
  } else if (conn.ctx) {
    kiv_ctx_log(conn.ctx.get(), KIV_LOG_DEBUG, "%s() failed: %i (%s)%s%s", operation, result.raw(),
                result.text(), conn.tls ? "; ssl_error: " : "",
                conn.tls ? kiv_ssl_socket_err_msg(*conn.file) : "");
  }
  // The caller's own deadline or cancellation says nothing about the link.
  if (result.failed() && !kiv_co_ctx_is_canceled()) msr_conn_note_break(conn, result.text());
  return result.to_err();
}

int require_all(msr_conn& conn, int count, size_t size) {
  if (count < 0 || static_cast<size_t>(count) == size) return count;
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_DEBUG, "incomplete read %i bytes out of %zu", count, size);
  msr_conn_note_break(conn, kClosedByPeer);
  return -KIV_ERR_NET_ABORT;
}

// Reads a string of up to `max_size` bytes; the log shows that limit as `limit` and `suffix`.
int recv_string(msr_conn& conn, std::string& text, uint32_t max_size, uint32_t limit,
                const char* suffix) {
  uint32_t size = 0;
  if (const int error = msr_conn_recv_int(conn, size)) return error;
  if (size > max_size) {
    kiv_ctx_log(
        conn.ctx.get(), KIV_LOG_WARNING,
        "client sent a string of %u chars, which exceeds the maximum allowed length of %u%s", size,
        limit, suffix);
    return -KIV_ERR_PROTOCOL;
  }
  text.resize(size);
  return msr_conn_recv_data(conn, text.data(), size);
}

}  // namespace

int msr_conn_read(msr_conn& conn, void* buffer, size_t size) {
  const kiv_sys_result result = kiv_co_file_read(*conn.file, buffer, size);
  return require_all(conn, finish(conn, "read", result, &msr_session::bytes_received), size);
}

int msr_conn_readv(msr_conn& conn, std::span<const iovec> buffers) {
  size_t size = 0;
  for (const iovec& buffer : buffers) size += buffer.iov_len;
  const kiv_sys_result result = kiv_co_file_readv(*conn.file, buffers);
  return require_all(conn, finish(conn, "readv", result, &msr_session::bytes_received), size);
}

int msr_conn_read_partial(msr_conn& conn, void* buffer, size_t size) {
  const kiv_sys_result result = kiv_co_file_read_ex(*conn.file, buffer, size, KIV_IO_PARTIAL);
  if (result == KIV_OK && size > 0) msr_conn_note_break(conn, kClosedByPeer);
  return finish(conn, "read", result, &msr_session::bytes_received);
}

int msr_conn_write(msr_conn& conn, const void* data, size_t size) {
  return finish(conn, "write", kiv_co_file_write(*conn.file, data, size), &msr_session::bytes_sent);
}

int msr_conn_writev(msr_conn& conn, std::span<const iovec> buffers) {
  return finish(conn, "writev", kiv_co_file_writev(*conn.file, buffers), &msr_session::bytes_sent);
}

int msr_conn_recv_data(msr_conn& conn, void* buffer, size_t size) {
  return size == 0 ? 0 : std::min(msr_conn_read(conn, buffer, size), 0);
}

int msr_conn_recv_string(msr_conn& conn, std::string& text, uint32_t max_size) {
  return recv_string(conn, text, max_size, max_size, "");
}

int msr_conn_recv_string_imm(msr_conn& conn, std::string& text, uint32_t capacity) {
  KIV_ASSERT(capacity > 0);
  return recv_string(conn, text, capacity - 1, capacity, "-1");
}

int msr_conn_send_data(msr_conn& conn, const void* data, size_t size) {
  return size == 0 ? 0 : std::min(msr_conn_write(conn, data, size), 0);
}

int msr_conn_send_string(msr_conn& conn, std::string_view text) {
  if (const int error = msr_conn_send_int(conn, static_cast<uint32_t>(text.size()))) return error;
  return msr_conn_send_data(conn, text.data(), text.size());
}

int msr_conn_send_bq(msr_conn& conn, bufqueue& queue) {
  const int result = msr_conn_send_bq_nodrain(conn, queue);
  bufqueue_clear(queue);
  return result;
}

int msr_conn_send_bq_nodrain(msr_conn& conn, const bufqueue& queue) {
  KIV_ASSERT(bufqueue_get_size(queue) < INT32_MAX);
  bufqueue_iovecs storage;
  for (size_t sent = 0; sent < bufqueue_get_size(queue);) {
    const int count = msr_conn_writev(conn, bufqueue_peek_segments(queue, sent, storage));
    if (count < 0) return count;
    sent += count;
  }
  return 0;
}
