// The connections of protocol version 1, each of which serves one request at a time. A client has
// at most two, and two more for each open file.
#pragma once

#include <memory>

struct msr_conn;
struct msr_session;
struct orvel_client;

// Takes the connection that has been idle longest and is still open, makes a new one, or waits for
// one. Retries until the caller's deadline, and then returns the failure that it kept meeting.
int orvel_conn_get_or_create(orvel_client& client, msr_conn*& conn);

// Gives back a connection that was taken, once no request uses it. An aborted one is closed.
void v1_pool_release(msr_conn& conn);

// Adds a new connection as an idle one.
void v1_pool_add(msr_session& session, std::unique_ptr<msr_conn> conn);

// Closes the idle connections now, and the others when their requests end.
void v1_pool_kill(msr_session& session);
