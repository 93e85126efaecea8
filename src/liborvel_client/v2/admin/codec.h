// Both sides of every message of protocol version 2, for programs that pass messages on or answer
// them. For the message "open_read" the functions are:
//
//   orvel_onwire_req_save_open_read     writes a request.
//                                       -KIV_ERR_INVALID_PARAMS if it cannot be sent.
//   orvel_onwire_req_parse_open_read    reads one. -KIV_ERR_PROTOCOL if it is malformed.
//   orvel_onwire_resp_save_open_read    writes a response, and
//   orvel_onwire_resp_parse_open_read   reads one, with the same results.
//
// A record owns all that was parsed into it. Its `trailer.long_form` and `request_flags`, where it
// has them, must be set before.
#pragma once

#include <string_view>

#include "liborvel_client/v2/admin/messages.h"
#include "platform/export.h"

// clang-format off
// The messages whose response has fields, and the others.
#define ORVEL_V2_MESSAGES_WITH_RESPONSE(each)                                                     \
  each(open_read) each(open_write) each(claim_write_opened) each(pwrite) each(pwrite_zeroes)      \
  each(sync) each(advance_rgen) each(get_snapshots) each(dirlist) each(get_info_file)             \
  each(get_file_stat) each(delete) each(rename) each(get_space_usage) each(get_trust_secret)      \
  each(file_pull_start) each(account_get_immutability) each(open_replica) each(pread_hash)        \
  each(rp_cluster_space_usage)
#define ORVEL_V2_OTHER_MESSAGES(each)                                                             \
  each(close) each(pread) each(punch_holes) each(read_punch_holes_jrnl) each(account_auth_set)    \
  each(account_pull_configure_src) each(account_pull_configure_dst)                               \
  each(account_set_immutability) each(account_delete) each(account_pull_configure_dst_multisource)\
  each(enable_replication) each(disable_replication) each(detach_replica) each(switch_to_slave)   \
  each(join_to_slave) each(replica_advance_offset) each(report_metrics) each(sysinfo)             \
  each(proxy_session_open) each(proxy_session_close) each(proxy_pass) each(rp_account_prepare)    \
  each(rp_account_import) each(rp_account_move)

// Gives ORVEL_V2_CODEC, which the user of this defines, each side ("req", "resp") of each message.
#define ORVEL_V2_REQUEST_CODEC(word) ORVEL_V2_CODEC(req, word)
#define ORVEL_V2_BOTH_CODECS(word) ORVEL_V2_CODEC(req, word) ORVEL_V2_CODEC(resp, word)
#define ORVEL_V2_ALL_CODECS \
  ORVEL_V2_MESSAGES_WITH_RESPONSE(ORVEL_V2_BOTH_CODECS) ORVEL_V2_OTHER_MESSAGES(ORVEL_V2_REQUEST_CODEC)
// clang-format on

#define ORVEL_V2_CODEC(side, word)                                                                \
  TRELVIK_EXPORT int orvel_onwire_##side##_save_##word(const orvel_##side##_##word&, msr_bytes&); \
  TRELVIK_EXPORT int orvel_onwire_##side##_parse_##word(std::string_view, orvel_##side##_##word&);
ORVEL_V2_ALL_CODECS
#undef ORVEL_V2_CODEC
