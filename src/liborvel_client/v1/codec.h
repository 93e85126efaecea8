// Both sides of each message of messages.h, directly on a connection, for programs that pass
// messages on or answer them. For the message "open" the functions are:
//
//   orvel_onwire_v1req_send_open    writes a request.
//   orvel_onwire_v1req_recv_open    reads one whose function id has been read into the record.
//   orvel_onwire_v1resp_send_open   writes an answer; never with the target of a redirection.
//   orvel_onwire_v1resp_recv_open   reads one, and is -KIV_ERR_PROTOCOL unless it has the record's
//                                   invoke id. A gateway code is no failure of the reader: it stays
//                                   in `err`.
//
// A string that exceeds the receiver's capacity is -KIV_ERR_PROTOCOL.
#pragma once

#include "liborvel_client/v1/messages.h"
#include "platform/export.h"

// clang-format off
#define ORVEL_V1_MESSAGES(each)                                                                 \
  each(open) each(lock) each(unlock) each(read) each(append) each(punch_holes)                  \
  each(punch_onehole) each(dirlist) each(getfilesize) each(getfilestat) each(get_space_usage)   \
  each(getstoragesize) each(get_file_state) each(unlinkfile) each(renamefile) each(swapfiles)   \
  each(get_alloc_info) each(renameacc_grant) each(renameacc_confirm) each(create_snapshot)      \
  each(get_snapshots)
// clang-format on

#define ORVEL_V1_DECLARE_CODEC(word)                                                              \
  TRELVIK_EXPORT int orvel_onwire_v1req_send_##word(msr_conn&, const orvel_onwire_v1req_##word&); \
  TRELVIK_EXPORT int orvel_onwire_v1req_recv_##word(msr_conn&, orvel_onwire_v1req_##word&);       \
  TRELVIK_EXPORT int orvel_onwire_v1resp_send_##word(msr_conn&,                                   \
                                                     const orvel_onwire_v1resp_##word&);          \
  TRELVIK_EXPORT int orvel_onwire_v1resp_recv_##word(msr_conn&, orvel_onwire_v1resp_##word&);

ORVEL_V1_MESSAGES(ORVEL_V1_DECLARE_CODEC)

// What follows a listing's answer: its entries, and a tail that is empty in all forms but one.
TRELVIK_EXPORT int orvel_onwire_v1resp_send_dirlist_entry(
    msr_conn& conn, const orvel_onwire_v1resp_dirlist_entry& entry);
TRELVIK_EXPORT int orvel_onwire_v1resp_recv_dirlist_entry(msr_conn& conn,
                                                          orvel_onwire_v1resp_dirlist_entry& entry);
TRELVIK_EXPORT int orvel_onwire_v1resp_send_dirlist_tail(msr_conn& conn,
                                                         const orvel_onwire_v1resp_dirlist& answer);
TRELVIK_EXPORT int orvel_onwire_v1resp_recv_dirlist_tail(msr_conn& conn,
                                                         orvel_onwire_v1resp_dirlist& answer);
