// The frames that travel on a link of version 2, and the messages of the session itself
// (docs/storage-protocol-2.md).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "liborvel_client/session/fields.h"

// The kinds of frames.
inline constexpr uint32_t kMsrRequestMagic = 0x46505046;
inline constexpr uint32_t kMsrServiceMagic = 0x53564300;
inline constexpr uint32_t kMsrLinkMagic = 0x5356434C;  // Concerns one link, and has no `seq`.

// The function numbers of service and link frames.
inline constexpr uint16_t kMsrHeartbeat = 0;
inline constexpr uint16_t kMsrNop = 1;
inline constexpr uint16_t kMsrSetResponse = 2;
inline constexpr uint16_t kMsrSetError = 3;

// What follows a frame's header. Bulk data goes into the second part.
struct msr_reqpayload {
  size_t size() const { return hdr.size() + aligned.size(); }

  msr_bytes hdr;
  msr_bytes aligned;
};

struct msr_frame_header {
  static constexpr size_t kSize = 64;
  static constexpr uint16_t kHasAlignedPart = 1;

  uint32_t magic = 0;
  uint32_t lseq = 0;  // The frame's number on its link.
  uint64_t seq = 0;   // The message's number in the session.
  uint16_t fn_id = 0;
  uint16_t flags = 0;
  uint32_t size = 0;
  uint16_t align_offset = 0;
  uint32_t ttl_us = 0;

  static void fields(auto& io, auto& m) {
    io(m.magic, m.lseq);
    io.number(m.seq, 6);
    io.filler(32);
    io(m.fn_id, m.flags, m.size, m.align_offset, m.ttl_us);
    io.filler(4);
  }

  uint32_t hdr_size() const { return flags & kHasAlignedPart ? align_offset : size; }
  // "kind:lseq:fn_id/seq:size", for the log.
  std::string describe() const;
};

// 0 if a link that expects `next_ilseq` takes this header; else the reason is logged and it is
// -KIV_ERR_PROTOCOL.
int msr_check_frame_header(const msr_frame_header& header, uint32_t next_ilseq, uint32_t max_frame);

// Acknowledges the frames below `ilseq`, and keeps an idle link alive.
struct msr_heartbeat {
  uint32_t ilseq = 0;
  uint64_t iseq = 0;
  static void fields(auto& io, auto& m) { io(m.ilseq, m.iseq); }
};

// What every reply begins with: the request's number, and the microseconds that it took its peer.
struct msr_reply_prefix {
  static constexpr size_t kSize = 40;

  uint64_t seq = 0;
  uint64_t fetch = 0;
  uint64_t submit = 0;
  uint64_t dispatch = 0;
  uint64_t complete = 0;
  static void fields(auto& io, auto& m) { io(m.seq, m.fetch, m.submit, m.dispatch, m.complete); }
};

struct msr_set_error : msr_reply_prefix {
  uint32_t err = 0;  // A negated runtime error number.
  std::string text;
  static void fields(auto& io, auto& m) {
    msr_reply_prefix::fields(io, m);
    io(m.err);
    io.texts(m.text);
  }
};

inline int msr_onwire_req_save_set_error(const msr_set_error& message, msr_bytes& payload) {
  return msr_encode(message, payload);
}
inline int msr_onwire_req_parse_set_error(std::string_view payload, msr_set_error& message) {
  return msr_decode(payload, message);
}
