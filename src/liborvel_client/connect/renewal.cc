#include "liborvel_client/connect/renewal.h"

#include <mutex>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "liborvel_client/records/client_record.h"

namespace {

auto run_callback(const orvel_renewal& renewal, const auto& call) {
  return renewal.pool ? on_worker(*renewal.pool, call) : call();
}

int do_renew_auth(orvel_client& client, int reason) {
  orvel_renewal& renewal = client.renewal;
  if (!renewal.renew) return -reason;
  const int result =
      run_callback(renewal, [&] { return renewal.renew(&client, renewal.user_data, reason); });
  KIV_ASSERT(result <= 0);
  orvel_client_end_renewal(client, result);
  return result;
}

}  // namespace

int orvel_client_wait_renewed(orvel_client& client) {
  const kiv_sys_result locked = kiv_co_mutex_lock_cancelable(client.renewal.mutex);
  if (locked.ok()) client.renewal.mutex.unlock();
  return locked.to_err();
}

int orvel_client_renew_auth(orvel_client& client, int reason, unsigned generation) {
  const std::lock_guard lock(client.renewal.mutex);
  if (client.renewal.generation != generation) return client.renewal.result;
  const int result = do_renew_auth(client, reason);
  if (result < 0) {
    kiv_log(KIV_LOG_WARNING, "orvel_client %u: do_renew_auth() failed: %i (%s)", client.session.did,
            result, kiv_strerror(result));
  }
  return result;
}

void orvel_client_end_renewal(orvel_client& client, int result) {
  ++client.renewal.generation;
  client.renewal.result = result;
}

void orvel_client_renew_destroy(orvel_client& client) {
  const orvel_renewal& renewal = client.renewal;
  if (renewal.destroy) run_callback(renewal, [&] { renewal.destroy(renewal.user_data); });
}
