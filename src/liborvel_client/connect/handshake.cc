#include "liborvel_client/connect/handshake.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "liborvel_client/connect/fields.h"
#include "liborvel_client/errors.h"

namespace {

constexpr uint64_t kHandshake = 0x848129f9e6d41225;
constexpr uint64_t kInstallJwt = 0x48a404a9ab0af025;
constexpr uint64_t kHandshakeInvokeId = 0;
constexpr uint64_t kInstallJwtInvokeId = 1;
constexpr uint32_t kIdentCapacity = 128;

// A capability list is up to two bytes of flags and, if they say "version 2", an extension.
constexpr uint32_t kFlagBytes = 2;
constexpr uint16_t kVersion2Bit = 0x8000;
constexpr uint32_t kLongRequestList = 66;
constexpr uint32_t kLongAnswerList = 39;
constexpr size_t kReservedRequestBytes = 11;

template <class Flags>
struct wire_bit {
  bool Flags::*flag;
  uint16_t mask;  // Of the two bytes as a little-endian number.
};

constexpr uint16_t kUnwrittenRequestBit = 0x02;
constexpr wire_bit<orvel_handshake_flags> kRequestBits[] = {
    {&orvel_handshake_flags::bit0, kUnwrittenRequestBit},
    {&orvel_handshake_flags::bit1, 0x04},
    {&orvel_handshake_flags::has_token, 0x08},
    {&orvel_handshake_flags::zeph_peer, 0x10},
    {&orvel_handshake_flags::bit4, 0x20},
    {&orvel_handshake_flags::rp_peer, 0x40},
    {&orvel_handshake_flags::bit6, 0x80},
    {&orvel_handshake_flags::ask_for_v2, 0x4000},
    {&orvel_handshake_flags::offers_v2, kVersion2Bit},
};
constexpr wire_bit<orvel_srv_caps> kAnswerBits[] = {
    {&orvel_srv_caps::punch_hole_tail, 0x04},
    {&orvel_srv_caps::get_info_file, 0x08},
    {&orvel_srv_caps::replace_locks_on_open, 0x10},
    {&orvel_srv_caps::posix_rename, 0x20},
    {&orvel_srv_caps::dirlistex, 0x40},
    {&orvel_srv_caps::snapshots, 0x4000},
    {&orvel_srv_caps::proto_v2, kVersion2Bit},
};

uint16_t pack(const auto& flags, const auto& table) {
  uint16_t bits = 0;
  for (const auto& bit : table) bits |= flags.*bit.flag ? bit.mask : 0;
  return bits;
}

void unpack(uint16_t bits, const auto& table, auto& flags) {
  for (const auto& bit : table) flags.*bit.flag = (bits & bit.mask) != 0;
}

void ident_fields(auto& io, auto& ident) {
  io.text(ident.name, kIdentCapacity);
  io(ident.major, ident.minor, ident.build);
}

void request_extension_fields(auto& io, auto& m) {
  for (auto* id : {&m.client_id, &m.session_id, &m.conn_id}) io((*id)[0], (*id)[1]);
  io(m.max_frame, m.iseq_wnd);
  io.filler(kReservedRequestBytes);
}

void answer_extension_fields(auto& io, auto& m) {
  for (auto* id : {&m.zeph_instance_id, &m.session_id}) io((*id)[0], (*id)[1]);
  io(m.max_frame, m.iseq_wnd);
}

// A list without an extension ends with its last byte that is not zero.
void write_short_list(v1_writer& writer, uint16_t bits) {
  if (bits > UINT8_MAX) return writer(kFlagBytes, bits);
  if (bits != 0) return writer(uint32_t{1}, static_cast<uint8_t>(bits));
  writer(uint32_t{0});
}

// Returns `error`, having logged it if it is one.
int logged(const char* what, int error) {
  if (error) kiv_co_log(KIV_LOG_ERROR, "failed to %s(): %i (%s)", what, error, kiv_strerror(error));
  return error;
}

// Reads the identity and the capability list, up to its extension if it has one.
int read_ident_and_flags(v1_reader& reader, orvel_ident& ident, uint32_t long_size,
                         uint16_t& bits) {
  uint32_t size = 0;
  ident_fields(reader, ident);
  reader(size);
  if (!reader.error() && size > kFlagBytes && size != long_size) {
    kiv_co_log(KIV_LOG_WARNING, "the length of a capabilities list is invalid: %u bytes", size);
    return -KIV_ERR_PROTOCOL;
  }
  bits = 0;
  reader.bytes(&bits, std::min(size, kFlagBytes));
  const bool has_extension = (bits & kVersion2Bit) != 0;
  if (!reader.error() && !has_extension && size > kFlagBytes) reader.filler(size - kFlagBytes);
  return logged("read v1_handshake", reader.error());
}

int read_answer_envelope(v1_reader& reader) {
  uint32_t code = 0;
  uint64_t invoke_id = 0;
  reader(code, invoke_id);
  if (reader.error()) return logged("read v1_handshake", reader.error());
  if (invoke_id != kHandshakeInvokeId) {
    kiv_co_log(KIV_LOG_WARNING, "invoke_id of handshake() is not zero: %ju", invoke_id);
    return -KIV_ERR_PROTOCOL;
  }
  if (code != 0)
    kiv_co_log(KIV_LOG_WARNING, "server responded with error %#x (%s)", code,
               get_gw_error_string(code));
  return -orvel_err_vuz2kiv(code);
}

int read_answer_extension(v1_reader& reader, orvel_srv_info& answer) {
  answer_extension_fields(reader, answer);
  if (reader.error()) return logged("read v2_handshake", reader.error());
  if (answer.zeph_instance_id != msr_id{} && answer.session_id != msr_id{}) return 0;
  kiv_co_log(KIV_LOG_WARNING, "bad v2_handshake: %s is zero",
             answer.zeph_instance_id == msr_id{} ? "zeph_instance_id" : "session_id");
  return -KIV_ERR_PROTOCOL;
}

int read_empty_redirection(v1_reader& reader) {
  uint16_t kind = 0;
  uint32_t size = 0;
  reader(kind, size);
  if (reader.error()) return logged("read v1_handshake", reader.error());
  if (kind == 0 && size == 0) return 0;
  kiv_co_log(KIV_LOG_WARNING, "h->redir is not empty");
  return -KIV_ERR_PROTOCOL;
}

int read_token_answer(v1_reader& reader) {
  uint32_t code = 0;
  uint64_t invoke_id = 0;
  reader(code, invoke_id);
  if (reader.error()) return logged("read install_jwt", reader.error());
  if (invoke_id != kInstallJwtInvokeId) {
    kiv_co_log(KIV_LOG_WARNING, "invoke_id of install_jwt() is not 1: %ju", invoke_id);
    return -KIV_ERR_PROTOCOL;
  }
  if (code != 0)
    kiv_co_log(KIV_LOG_WARNING, "install_jwt() failed: %#x (%s)", code, get_gw_error_string(code));
  return -orvel_err_vuz2kiv(code);
}

}  // namespace

int orvel_onwire_v1req_send_handshake(msr_conn& conn, const orvel_handshake_req& request) {
  const std::string_view token = request.token.view();
  KIV_ASSERT(request.flags.has_token || token.empty());
  bufqueue queue;
  v1_writer writer(queue);
  writer(kHandshake, kHandshakeInvokeId);
  bq_put_string(queue, /*security token*/ "");
  ident_fields(writer, request.ident);
  const uint16_t bits = pack(request.flags, kRequestBits) & ~kUnwrittenRequestBit;
  if (request.flags.offers_v2) {
    writer(kLongRequestList, bits);
    request_extension_fields(writer, request);
  } else {
    write_short_list(writer, bits & UINT8_MAX);
  }
  if (request.flags.has_token) {
    writer(kInstallJwt, kInstallJwtInvokeId, static_cast<uint32_t>(token.size()));
    // Lent, not copied: the queue does not wipe its memory.
    bufqueue_put_shared(queue, nullptr, token.data(), token.size());
  }
  return logged("send handshake", msr_conn_send_bq(conn, queue));
}

int orvel_onwire_v1resp_recv_handshake(msr_conn& conn, orvel_srv_info& answer) {
  v1_reader reader(conn);
  if (const int error = read_answer_envelope(reader)) return error;
  uint16_t bits = 0;
  if (const int error = read_ident_and_flags(reader, answer.ident, kLongAnswerList, bits))
    return error;
  unpack(bits, kAnswerBits, answer.caps);
  if (const int error = answer.caps.proto_v2 ? read_answer_extension(reader, answer) : 0)
    return error;
  if (const int error = read_empty_redirection(reader)) return error;
  return answer.token_was_sent ? read_token_answer(reader) : 0;
}

int orvel_onwire_v1req_recv_handshake(msr_conn& conn, orvel_handshake_req& request) {
  v1_reader reader(conn);
  reader(request.invoke_id);
  if (request.invoke_id != kHandshakeInvokeId)
    kiv_co_log(KIV_LOG_WARNING, "invoke_id is not 0: %ju", request.invoke_id);
  std::string security_token;
  reader.text(security_token, /*capacity=*/1);
  uint16_t bits = 0;
  if (const int error = read_ident_and_flags(reader, request.ident, kLongRequestList, bits))
    return error;
  unpack(bits, kRequestBits, request.flags);
  if (!request.flags.offers_v2) return 0;

  request_extension_fields(reader, request);
  if (reader.error()) return logged("read v2_handshake", reader.error());
  if (request.client_id != msr_id{} && request.conn_id != msr_id{}) return 0;
  kiv_co_log(KIV_LOG_ERROR, "bad v2_handshake: client_id, or conn_id is zero");
  return -KIV_ERR_PROTOCOL;
}

int orvel_onwire_v1resp_send_handshake(msr_conn& conn, const orvel_srv_info& answer) {
  bufqueue queue;
  v1_writer writer(queue);
  writer(/*code*/ uint32_t{0}, answer.invoke_id);
  ident_fields(writer, answer.ident);
  const uint16_t bits = pack(answer.caps, kAnswerBits);
  if (answer.caps.proto_v2) {
    writer(kLongAnswerList, bits);
    answer_extension_fields(writer, answer);
  } else {
    write_short_list(writer, bits);
  }
  writer(/*no redirection*/ uint16_t{0}, uint32_t{0});
  return logged("respond to handshake", msr_conn_send_bq(conn, queue));
}
