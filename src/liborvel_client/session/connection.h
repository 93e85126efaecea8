// One TLS connection to the gateway. It is made unbound, and simply destroyed if nobody wants it.
// Once bound to a session it ends by msr_conn_abort and then msr_conn_fini.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>

#include "libkiv_io/context.h"
#include "libkiv_io/file.h"
#include "libkiv_io/list.h"
#include "libkiv_io/poisoned.h"
#include "libkiv_io/waits.h"
#include "platform/export.h"

struct msr_ereq;
struct msr_session;

using msr_ereq_ref = std::shared_ptr<msr_ereq>;

// Names a client, a session or a connection; all zero is "none".
using msr_id = std::array<uint64_t, 2>;

inline bool msr_id_is_zero(const msr_id& id) { return id == msr_id{}; }
msr_id msr_random_id();

// Tells a dead peer from one that is slow to answer, from looks at regular intervals, 20 of them in
// the time that a peer may be silent.
class silence_watch {
 public:
  // `silence` is for how long the peer has owed a sign of life (Platform::UnansweredFor).
  bool is_dead(std::chrono::milliseconds silence, std::chrono::milliseconds limit);

 private:
  std::chrono::milliseconds silence_{};
  unsigned looks_ = 0;  // Since the peer has owed a sign of life, and given none.
};

struct msr_conn : poisoned_when_freed {
  TRELVIK_EXPORT msr_conn(kiv_co_file_ptr its_file, bool is_tls);

  const unsigned did;  // The connection's number in the log.
  const msr_id conn_id;
  kiv_co_file_ptr file;
  const bool tls;
  bool relayed = false;  // By a proxy, which acknowledges packets in the gateway's place.
  uint64_t bytes = 0;    // That have passed, in both directions.
  bool aborted = false;
  bool broke = false;          // A transfer has failed, and not by our doing.
  bool broke_in_body = false;  // While a frame was arriving.

  silence_watch silence;

  // Set by binding.
  msr_session* session = nullptr;
  cd_list link;
  kiv_context_ref ctx;
  uint64_t bound_ms = 0;

  kiv_co_waitqueue writer_wq;  // Where requests wait for their turn, or the writer for work.
  unsigned nr_ereqs = 0;       // The requests of version 1 that use it.

  // As a link of version 2 (link.h).
  struct sent_frame {
    msr_ereq_ref request;
    uint32_t lseq;
    bool is_nop;
    uint64_t sent_ms;
  };
  std::deque<sent_frame> ereqs_sent;  // Not yet acknowledged.
  unsigned unacked_replies = 0;       // Among them.
  uint32_t next_elseq = 0;
  uint32_t next_ilseq = 0;
  uint32_t acked_ilseq = 0;  // What the peer has been told of `next_ilseq`.
  bool must_ack_now = false;
  bool reader_blocked = false;
  bool writer_blocked = false;
  bool brought_answer = false;
};

// Remembers for trouble.h why the connection broke. The first cause counts.
void msr_conn_note_break(msr_conn& conn, const char* text);

// When packets are lost for good neither end is told, and a request would wait for as long as its
// caller lets it. Call at intervals: breaks the connection whose peer has given no sign of life for
// the session's link_timeout_ms although it owes one. Behind a proxy only a link of version 2 shows
// that, by frames that are not acknowledged; it gets twice the time.
void msr_conn_break_if_dead(msr_conn& conn);

// Takes a bound connection out of service. Its file stays open for the requests that still use it.
void msr_conn_abort(msr_conn& conn);
void msr_conn_abort_all(cd_list& conns);

// Closes and frees an aborted connection that no request uses.
void msr_conn_fini(msr_conn* conn);
