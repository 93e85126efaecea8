// The bytes of a connection, and the integers (little-endian) and strings (a 32-bit length and the
// bytes) made of them. All wait under the caller's context. After a failure the position in the
// stream is unknown, and the connection is of no further use.
#pragma once

#include <sys/uio.h>

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "libkiv_io/bufqueue.h"

struct msr_conn;

static_assert(std::endian::native == std::endian::little, "integers travel as they lie in memory");

// These return the count. A stream that ends before all is read is -KIV_ERR_NET_ABORT.
int msr_conn_read(msr_conn& conn, void* buffer, size_t size);
int msr_conn_readv(msr_conn& conn, std::span<const iovec> buffers);
int msr_conn_write(msr_conn& conn, const void* data, size_t size);
int msr_conn_writev(msr_conn& conn, std::span<const iovec> buffers);

// Returns what has arrived, and 0 at the end of the stream.
int msr_conn_read_partial(msr_conn& conn, void* buffer, size_t size);

// The rest return 0 on success.

int msr_conn_recv_data(msr_conn& conn, void* buffer, size_t size);
int msr_conn_recv_int(msr_conn& conn, std::unsigned_integral auto& value) {
  return msr_conn_recv_data(conn, &value, sizeof value);
}

// A string that is too long is -KIV_ERR_PROTOCOL, before any of it is read. `capacity` counts a
// terminator.
int msr_conn_recv_string(msr_conn& conn, std::string& text, uint32_t max_size = 2048);
int msr_conn_recv_string_imm(msr_conn& conn, std::string& text, uint32_t capacity);

int msr_conn_send_data(msr_conn& conn, const void* data, size_t size);
int msr_conn_send_int(msr_conn& conn, std::unsigned_integral auto value) {
  return msr_conn_send_data(conn, &value, sizeof value);
}
int msr_conn_send_string(msr_conn& conn, std::string_view text);

// Sends all of a queue. The first empties it, also on failure.
int msr_conn_send_bq(msr_conn& conn, bufqueue& queue);
int msr_conn_send_bq_nodrain(msr_conn& conn, const bufqueue& queue);
