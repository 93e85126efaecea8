#include "liborvel_client/connect/retry.h"

#include <algorithm>
#include <span>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/random.h"
#include "libkiv_io/time_left.h"
#include "liborvel_client/records/client_record.h"

namespace {

constexpr uint32_t kZephPausesMs[] = {10, 20, 50, 100, 200, 500, 1000};
constexpr uint32_t kFastPausesMs[] = {100, 200, 500, 1000, 2000, 5000, 10000};
constexpr uint32_t kSlowPausesMs[] = {10000, 20000, 40000};
// An open that was cancelled holds the file for a round trip more. The lock of a program that was
// killed lapses at some time within a minute.
constexpr uint32_t kLockedPausesMs[] = {500, 2000, 10000};

// What an attempt gets that is the last before the caller's deadline.
constexpr uint32_t kLastAttemptMs = 2000;

std::span<const uint32_t> pauses_for(const orvel_client& client, int error) {
  if (client.zeph_peer) return kZephPausesMs;
  switch (-error) {
    case KIV_ERR_NET:
    case KIV_ERR_NET_ABORT:
    case KIV_ERR_SESSION_LOST:
    case KIV_ERR_NO_LEASE:
    case KIV_ERR_GATEWAY:
      return kFastPausesMs;
    case KIV_ERR_LOCKED:
      return kLockedPausesMs;
    default:
      if (is_retryable_ssl_error(client, error)) return kFastPausesMs;
      return kSlowPausesMs;
  }
}

bool is_link_failure(const orvel_client& client, int error) {
  return error == -KIV_ERR_TIMEOUT || error == -KIV_ERR_NET_ABORT || error == -KIV_ERR_NET ||
         is_retryable_ssl_error(client, error);
}

// Failures of the link are noted where they happen, in more words.
void note_refusal(const orvel_client& client, int error) {
  msr_troubles& troubles = client.session.troubles;
  if (error == -KIV_ERR_LOCKED) troubles.note({orvel_step::lock, kiv_strerror(error)});
  if (error == -KIV_ERR_GATEWAY || error == -KIV_ERR_UNAVAILABLE ||
      error == -KIV_ERR_RESOURCE_LIMIT) {
    troubles.note({orvel_step::gateway, kiv_strerror(error)});
  }
}

}  // namespace

bool is_ssl_error(int error) { return -error >= KIV_ERR_SSL && -error <= KIV_ERR_SSL_SERVER_CERT; }

bool is_retryable_ssl_error(const orvel_client& client, int error) {
  if (error == -KIV_ERR_SSL) return true;
  // A callback can bring a new pin, but it cannot make a stranger's certificate trusted.
  if (error == -KIV_ERR_SSL_SERVER_CERT && !client.trust.pin) return false;
  return is_ssl_error(error) && client.renewal.renew;
}

bool is_retryable_error(const orvel_client& client, int error) {
  KIV_ASSERT(error <= 0);
  return error == -KIV_ERR_GATEWAY || is_link_failure(client, error);
}

bool is_retryable_connect_error(const orvel_client& client, int error) {
  return error == -KIV_ERR_RESOLVE || is_link_failure(client, error);
}

uint32_t orvel_retry_pause_ms(const orvel_client& client, int attempt, int error) {
  KIV_ASSERT(attempt >= 1 && error != 0);
  const std::span<const uint32_t> pauses = pauses_for(client, error);
  const uint32_t pause = pauses[std::min<size_t>(attempt, pauses.size()) - 1];
  kiv_rng generator;
  kiv_srandom(generator, client.retry_seed);
  return pause - pause / 4 + kiv_rand_range(generator, 0, 3 * pause / 4);
}

int orvel_sleep_before_retry(const orvel_client& client, int attempt, int error) {
  note_refusal(client, error);
  uint32_t pause_ms = orvel_retry_pause_ms(client, attempt, error);
  const uint32_t left_ms = kiv_context_time_left(kiv_co_ctx());
  if (pause_ms >= left_ms && left_ms > kLastAttemptMs) pause_ms = left_ms - kLastAttemptMs;
  (void)kiv_co_io_wait_cancelable(pause_ms);
  const kiv_sys_result state = kiv_co_ctx_state();
  return state == KIV_TIMED_OUT ? error : state.to_err();
}

int orvel_wait_to_retry(const orvel_client& client, int attempt, int error) {
  if (error == -KIV_ERR_TIMEOUT) return kiv_co_ctx_is_canceled() ? error : 0;
  if (!is_retryable_error(client, error)) return error;
  return orvel_sleep_before_retry(client, attempt, error);
}

int orvel_retry(const std::function<int(int number)>& attempt,
                const std::function<int(int number, int error)>& wait_to_retry) {
  for (int number = 1;; ++number) {
    const int result = attempt(number);
    if (result >= 0) return result;
    if (const int error = wait_to_retry(number, result)) return error;
  }
}

int orvel_with_retries(const orvel_client& client, uint32_t attempt_ms,
                       const std::function<int()>& attempt) {
  return orvel_retry(
      [&](int) { return orvel_attempt(attempt_ms, attempt); },
      [&](int number, int error) { return orvel_wait_to_retry(client, number, error); });
}

int orvel_attempt(uint32_t attempt_ms, const std::function<int()>& attempt) {
  const scoped_deadline deadline(attempt_ms);
  return attempt();
}
