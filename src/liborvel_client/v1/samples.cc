#include "liborvel_client/v1/samples.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "liborvel_client/utils.h"
#include "liborvel_client/v1/request.h"

namespace {

constexpr uint32_t kZeroBit = 1u << 30;
constexpr uint32_t kLastBit = 1u << 31;

}  // namespace

v1_payload v1_payload_of(const bufqueue& queue, size_t offset, size_t size) {
  KIV_ASSERT(offset + size <= bufqueue_get_size(queue));
  v1_payload payload;
  bufqueue_iovecs storage;
  for (const size_t end = offset + size; offset < end;) {
    for (iovec piece : bufqueue_peek_segments(queue, offset, storage)) {
      piece.iov_len = std::min(piece.iov_len, end - offset);
      if (piece.iov_len > 0) payload.push_back(piece);
      offset += piece.iov_len;
    }
  }
  return payload;
}

bool v1_is_all_zero(const v1_payload& payload) {
  return std::ranges::all_of(
      payload, [](const iovec& piece) { return orvel_is_zero_mem(piece.iov_base, piece.iov_len); });
}

int v1_send_sample(v1req& req, const v1_sample_header& header, const v1_payload& payload) {
  KIV_ASSERT(header.size <= v1_sample_header::kMaxSize);
  uint32_t word = header.size | (header.is_zero ? kZeroBit : 0) | (header.is_last ? kLastBit : 0);
  std::vector<iovec> pieces = {{&word, sizeof word}};
  if (!header.is_zero) pieces.insert(pieces.end(), payload.begin(), payload.end());
  return v1req_put_data(req, pieces);
}

int v1_recv_sample_header(v1req& req, v1_sample_header& header) {
  uint32_t word = 0;
  if (const int error = v1req_get_int(req, word)) return error;
  header = {.size = word & v1_sample_header::kMaxSize,
            .is_zero = (word & kZeroBit) != 0,
            .is_last = (word & kLastBit) != 0};
  return 0;
}

int v1_recv_final_code(v1req& req) {
  uint32_t code = 0;
  if (const int error = v1req_get_int(req, code)) return error;
  return v1req_note_code(req, code);
}
