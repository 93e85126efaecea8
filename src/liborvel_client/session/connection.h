// One TLS connection to the gateway. It is made unbound, and simply destroyed if nobody wants it.
// Once bound to a session it ends by msr_conn_abort and then msr_conn_fini.
#pragma once

#include <array>
#include <cstdint>

#include "libkiv_io/context.h"
#include "libkiv_io/file.h"
#include "libkiv_io/list.h"
#include "libkiv_io/poisoned.h"
#include "libkiv_io/waits.h"
#include "platform/export.h"

struct msr_session;

// Names a client, a session or a connection; all zero is "none".
using msr_id = std::array<uint64_t, 2>;

msr_id msr_random_id();

struct TRELVIK_EXPORT msr_conn : poisoned_when_freed {
  msr_conn(kiv_co_file_ptr its_file, bool is_tls);

  const unsigned did;  // The connection's number in the log.
  const msr_id conn_id;
  kiv_co_file_ptr file;
  const bool tls;
  bool aborted = false;

  // Set by binding.
  msr_session* session = nullptr;
  cd_list link;
  kiv_context_ref ctx;

  unsigned nr_ereqs = 0;       // The requests that use it.
  kiv_co_waitqueue writer_wq;  // Where they wait for their turn.
};

// Takes a bound connection out of service. Its file stays open for the requests that still use it.
void msr_conn_abort(msr_conn& conn);
void msr_conn_abort_all(cd_list& conns);

// Closes and frees an aborted connection that no request uses.
void msr_conn_fini(msr_conn* conn);
