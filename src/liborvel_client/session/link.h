// A connection of version 2, a link: one coroutine reads its frames and another writes them. When
// either fails the link ends, and what the peer may not have got goes back to the session.
#pragma once

#include "liborvel_client/session/connection.h"

// The bodies of the two, for a bound connection and under its context. Each aborts it as it ends.
int msr_conn_reader_co(msr_conn& conn);
int msr_conn_writer_co(msr_conn& conn);

// Runs both until they have ended, gives the link's requests back, and finalises it.
int msr_conn_run(msr_conn* conn);
