// The message session: what a client shares across its connections to one gateway, whichever
// protocol version they speak.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libkiv_io/list.h"
#include "libkiv_io/waits.h"
#include "liborvel_client/session/connection.h"
#include "liborvel_client/session/fault_injection.h"

// What the handshake announces for a session: its largest frame, and its window of requests.
inline constexpr uint32_t kMsrMaxFrame = 0x400400;
inline constexpr uint8_t kMsrIngressWindow = 128;

struct msr_session {
  msr_session();

  const unsigned did;         // The session's number in the log.
  const kiv_context_ref ctx;  // Above everything that runs for the session.
  std::string host;           // "host[:port]"
  bool closing = false;

  // The two parties; zero until the first connection.
  msr_id session_id{};
  msr_id zeph_id{};

  // Each bound connection is on one of the lists, and counted until it is finalised.
  cd_list conns_idle;
  cd_list conns_active;
  cd_list conns_aborted;
  unsigned nr_conns = 0;
  unsigned nr_connecting = 0;  // Connections that are still being made.
  kiv_co_waitqueue conns_wq;   // Woken whenever any of the above changes.

  cd_list v1_reqs;  // The requests of version 1 that are in no batch.

  uint64_t bytes_sent = 0;
  uint64_t bytes_received = 0;
  msr_injection injection;
  void* tracer = nullptr;
};

// Ids that are already set cannot be changed.
void msr_session_set_party_ids(msr_session& session, const msr_id& session_id,
                               const msr_id& zeph_id);

// Makes `conn` an idle connection of the session, which owns it until msr_conn_fini.
msr_conn& msr_session_bind_conn(msr_session& session, std::unique_ptr<msr_conn> conn);

// Ends the session for good: cancels its context and aborts its connections.
void msr_session_abort(msr_session& session);

// Waits until all connections of an aborted session are finalised.
void msr_session_fini(msr_session& session);
