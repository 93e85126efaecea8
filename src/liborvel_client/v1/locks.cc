#include "liborvel_client/v1/locks.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/metadata.h"

namespace {

constexpr uint32_t kOpenMs = 40000;
constexpr uint32_t kUnlockMs = 20000;

constexpr int kKnownOpenFlags =
    kOrvelOpenCreate | kOrvelOpenTruncate | kOrvelOpenReplaceLocks | kOrvelOpenOptionalFeature;

uint8_t wire_flags(int flags) {
  KIV_ASSERT((flags & ~kKnownOpenFlags) == 0);
  return (flags & kOrvelOpenCreate ? kV1OpenCreate : 0) |
         (flags & kOrvelOpenTruncate ? kV1OpenTruncate : 0) |
         (flags & kOrvelOpenReplaceLocks ? kV1OpenReplaceLocks : 0) |
         (flags & kOrvelOpenOptionalFeature ? kV1OpenOptionalFeature : 0);
}

void lock_updated(v1_file& file, int level, const v1_lease_date& asked) {
  file.lock.level = level;
  file.lock.asked = asked;
  if (!file.is_proxy) file.renewer.note_renewed(file);
}

int communicate_extended_open_create(v1_file& file, const orvel_onwire_v1req_open& request) {
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  v1req_log(*req, KIV_LOG_INFO,
            "open = {%s, .flags = %u, .lock_id = %#jx, .lock_level = %u}, orvel_client = %u",
            v1_name_for_log(file.name).c_str(), request.flags, request.lock_id, request.lock_level,
            file.client.session.did);
  const v1_lease_date asked = v1_lease_date::now(file.client.session.settings);
  orvel_onwire_v1resp_open answer;
  if (const int error = v1req_call(*req, request, answer)) return error;
  v1req_log(*req, KIV_LOG_INFO,
            "resp = {.lock_id = %#jx, .mtime_us = %ju, .size = %ju, ondisk_size = %ju}",
            answer.lock_id, answer.mtime_us, answer.size, answer.ondisk_size);
  if (answer.lock_id == 0 && !file.is_proxy) {
    v1req_log(*req, KIV_LOG_ERROR, "the gw has opened the file without a lock");
    return v1req_set_err(*req, -KIV_ERR_PROTOCOL);
  }
  file.lock.id = answer.lock_id;
  file.info = v1_file_info(kV1TypeRegular, answer.mtime_us, answer.size, answer.ondisk_size);
  lock_updated(file, request.lock_level, asked);
  return 0;
}

int communicate_lock_file(v1_file& file) {
  const orvel_onwire_v1req_lock request{.file = file.name,
                                        .lock_id = file.lock.id,
                                        .lock_level = static_cast<uint8_t>(file.lock.wanted_level)};
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  v1req_log(*req, KIV_LOG_INFO, "lock = {%s, .lock_id = %#jx, .lock_level = %u}, orvel_client = %u",
            v1_name_for_log(file.name).c_str(), request.lock_id, request.lock_level,
            file.client.session.did);
  const v1_lease_date asked = v1_lease_date::now(file.client.session.settings);
  orvel_onwire_v1resp_lock answer;
  if (const int error = v1req_call(*req, request, answer)) return error;
  v1req_log(*req, KIV_LOG_INFO, "resp = {.lock_id = %#jx}", answer.lock_id);
  if (answer.lock_id != file.lock.id) {
    kiv_co_log(KIV_LOG_ERROR, "%s: orvel_file %p ('%s'): lock id changed from %#jx to %#jx",
               file.tag(), &file, file.path.c_str(), file.lock.id, answer.lock_id);
    return -KIV_ERR_PROTOCOL;
  }
  lock_updated(file, request.lock_level, asked);
  return 0;
}

int communicate_unlock_file(v1_file& file) {
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  v1req_log(*req, KIV_LOG_INFO, "unlock = {%s, .lock_id = %#jx}, orvel_client = %u",
            v1_name_for_log(file.name).c_str(), file.lock.id, file.client.session.did);
  return v1req_call(*req, orvel_onwire_v1req_unlock{.file = file.name, .lock_id = file.lock.id});
}

int change_level(v1_file& file, int level) {
  v1_lock& lock = file.lock;
  v1_lock_renewer& renewer = file.renewer;
  if (const kiv_sys_result result = v1_lock_renewer::wait_while_renewing(file); result.failed()) {
    kiv_co_log(KIV_LOG_ERROR, "%s: failed to wait for an ongoing lock renewal to finish: %i (%s)",
               file.tag(), result.raw(), result.text());
    // A lowering is left to the renewer, or an exclusive lock would shut readers out for good.
    lock.wanted_level = std::min(lock.wanted_level, level);
    return -KIV_ERR_TIMEOUT;
  }
  if (level == lock.level && lock.last_renewal_result != 0) return lock.last_renewal_result;
  // This also calls off a lowering that is still due.
  lock.wanted_level = level;
  if (level == lock.level) return 0;

  lock.last_renewal_result = 0;
  renewer.remove(file);
  const int error = orvel_lock_renew(file);
  if (!error) return 0;
  // Until a renewal succeeds, nobody may be told that the present level is still held.
  if (level < lock.level || error == -KIV_ERR_WRONG_LOCK_ID) lock.last_renewal_result = error;
  // A failed raise is dropped; a failed lowering is left to the renewer.
  lock.wanted_level = std::min(level, lock.level);
  renewer.add(file);
  return error;
}

}  // namespace

int orvel_file_lock_and_stat(v1_file& file, int flags) {
  KIV_ASSERT(file.lock.id == 0);
  const orvel_client& client = file.client;
  if (flags & kOrvelOpenReplaceLocks && !client.caps.replace_locks_on_open) {
    kiv_co_log(KIV_LOG_ERROR, "%s: Replacing locks is not supported by server", file.tag());
    return -KIV_ERR_NOT_SUPPORTED;
  }
  const int level = flags & kOrvelOpenTruncate ? kOrvelLockExclusive : file.lock.level;
  const orvel_onwire_v1req_open request{
      .file = file.name, .flags = wire_flags(flags), .lock_level = static_cast<uint8_t>(level)};
  const auto open = [&] { return communicate_extended_open_create(file, request); };
  return orvel_retry([&](int) { return orvel_attempt(kOpenMs, open); },
                     [&](int attempt, int error) {
                       const bool waits_for_lock = error == -KIV_ERR_LOCKED && !file.is_proxy;
                       return waits_for_lock ? orvel_sleep_before_retry(client, attempt, error)
                                             : orvel_wait_to_retry(client, attempt, error);
                     });
}

int orvel_lock_renew(v1_file& file) {
  if (file.lock.id == 0) {
    KIV_ASSERT(file.is_proxy);
    return 0;
  }
  // The first is short, or the wait on a link that has died unnoticed would outlast the lock.
  // Longer ones follow for a gateway that is only slow.
  return orvel_retry(
      [&](int attempt) {
        return orvel_attempt(attempt * file.client.session.settings.lock_attempt_ms,
                             [&] { return communicate_lock_file(file); });
      },
      [&](int attempt, int error) { return orvel_wait_to_retry(file.client, attempt, error); });
}

int orvel_v1_file_change_lock_level(v1_file& file, int level) {
  KIV_ASSERT(!file.is_proxy);
  const bool fits_mode = file.writable ? level == kOrvelLockWrite || level == kOrvelLockExclusive
                                       : level == kOrvelLockRead;
  if (!fits_mode) return -KIV_ERR_INVALID_PARAMS;
  KIV_ASSERT(!file.lock.is_changing);
  file.lock.is_changing = true;
  const int result = change_level(file, level);
  file.lock.is_changing = false;
  kiv_co_waitqueue_wakeup_all(file.lock.renewal_ended);
  return result;
}

int orvel_lock_confirm(v1_file& file) {
  v1_lock& lock = file.lock;
  while (lock.last_renewal_result != -KIV_ERR_WRONG_LOCK_ID) {
    if (lock.asked.is_recent(file.client.session.settings)) return 0;
    // Once it has been asked on purpose, the clocks do not matter any more.
    if (!lock.renewal && !lock.is_changing) return file.renewer.renew_now(file);
    if (const int error = kiv_co_io_wait_cancelable_wq(lock.renewal_ended).to_err()) return error;
  }
  return lock.last_renewal_result;
}

int orvel_lock_release(v1_file& file) {
  KIV_ASSERT(file.is_proxy || (file.is_closing && !file.lock.renewal));
  if (file.lock.id == 0) return 0;
  const int error =
      orvel_with_retries(file.client, kUnlockMs, [&] { return communicate_unlock_file(file); });
  if (error == -KIV_ERR_WRONG_LOCK_ID) {
    kiv_co_log(
        KIV_LOG_WARNING,
        "%s: orvel_lock_release: got ERR_LEASE_EXPIRED upon a retry, assuming successful unlock",
        file.tag());
    return 0;
  }
  if (error) {
    kiv_co_log(KIV_LOG_WARNING, "%s: orvel_lock_release: failed to %s file '%s': %i (%s)",
               file.tag(),
               is_retryable_error(file.client, error) ? "sleep before retry for" : "unlock",
               file.path.c_str(), error, kiv_strerror(error));
  }
  return error;
}
