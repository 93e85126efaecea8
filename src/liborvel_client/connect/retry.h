// When and how soon a failed attempt is repeated. Errors are negated runtime error numbers.
//
// Everything that talks to the gateway runs in attempts, each under a deadline of its own, and all
// under the caller's.
#pragma once

#include <cstdint>
#include <functional>

#include "liborvel_client/session/deadline.h"

struct orvel_client;

bool is_ssl_error(int error);

// A TLS failure that may pass by itself, or that the client's renew callback may cure.
bool is_retryable_ssl_error(const orvel_client& client, int error);

// Whether an operation, or the making of a connection, tries again after this.
bool is_retryable_error(const orvel_client& client, int error);
bool is_retryable_connect_error(const orvel_client& client, int error);

// The pause after failure number `attempt` (from 1). It grows with that number, and differs by up
// to half between accounts, so that they do not all come back at once.
uint32_t orvel_retry_pause_ms(const orvel_client& client, int attempt, int error);

// Takes that pause and returns 0. One that would outlast the caller's deadline is cut, so that
// there is another attempt two seconds before. The deadline ends a pause with `error`, which says
// more than "timed out" would; a cancellation ends it with -KIV_ERR_CANCELED.
int orvel_sleep_before_retry(const orvel_client& client, int attempt, int error);

// Returns 0 when it is time for the next attempt, or else what to give up with. An attempt that ran
// out of its own time has waited long enough.
int orvel_wait_to_retry(const orvel_client& client, int attempt, int error);

// The one retry loop. Runs `attempt`, which is given its number (from 1), until it returns no
// error. After each failure `wait_to_retry` returns 0 when it is time for the next, or what to give
// up with.
int orvel_retry(const std::function<int(int number)>& attempt,
                const std::function<int(int number, int error)>& wait_to_retry);

// Runs `attempt`, each time under a deadline of `attempt_ms`, until it succeeds or is given up.
int orvel_with_retries(const orvel_client& client, uint32_t attempt_ms,
                       const std::function<int()>& attempt);

// Runs `attempt` once under a deadline.
int orvel_attempt(uint32_t attempt_ms, const std::function<int()>& attempt);
