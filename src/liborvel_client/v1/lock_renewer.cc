#include "liborvel_client/v1/lock_renewer.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"

namespace {

constexpr uint32_t kRenewalMs = 30000;

uint64_t due_time(const v1_file* file) { return file->lock.due_ms; }

}  // namespace

void v1_lock_renewer::start() {
  coroutine_ = kiv_co_create(context_, [this] { return renew_lock_periodically(); });
  kiv_co_set_name(*coroutine_, "%s.lock_renewer_co", kiv_context_id(context_));
}

void v1_lock_renewer::stop() {
  KIV_ASSERT(files_.empty());
  stopping_ = true;
  kiv_co_waitqueue_wakeup_all(changed_);
  kiv_co_join(coroutine_);
}

void v1_lock_renewer::note_renewed(v1_file& file) {
  file.lock.due_ms = get_abs_time_fast_ms() + file.client.session.settings.lock_renewal_ms;
  add(file);
}

void v1_lock_renewer::add(v1_file& file) {
  if (file.is_closing) return;
  v1_lock& lock = file.lock;
  if (lock.wanted_level != lock.level) lock.due_ms = std::min(lock.due_ms, get_abs_time_fast_ms());
  if (std::ranges::count(files_, &file) == 0) files_.push_back(&file);
  kiv_co_waitqueue_wakeup_all(changed_);
}

void v1_lock_renewer::remove(v1_file& file) { std::erase(files_, &file); }

void v1_lock_renewer::forget(v1_file& file) {
  remove(file);
  if (wait_while_renewing(file).ok()) return;
  // The caller is out of time, and the file is about to be freed.
  kiv_context_cancel(file.lock.renewal.get());
  while (file.lock.renewal) kiv_co_waitqueue_wait(file.lock.renewal_ended);
}

kiv_sys_result v1_lock_renewer::wait_while_renewing(v1_file& file) {
  kiv_sys_result result;
  while (result.ok() && file.lock.renewal)
    result = kiv_co_io_wait_cancelable_wq(file.lock.renewal_ended);
  return result;
}

int v1_lock_renewer::renew_lock_periodically() {
  while (!stopping_) {
    if (files_.empty()) {
      kiv_co_waitqueue_wait(changed_);
      continue;
    }
    v1_file& next = *std::ranges::min(files_, {}, due_time);
    if (const uint64_t remaining_ms = get_elapsed_time(next.lock.due_ms, get_abs_time_fast_ms())) {
      (void)kiv_co_io_wait_wq(changed_, remaining_ms);
    } else {
      renew_lock(next);
    }
  }
  return 0;
}

void v1_lock_renewer::renew_lock(v1_file& file) {
  v1_lock& lock = file.lock;
  lock.renewal = kiv_context_alloc(context_);
  const kiv_co_ctx_scope scope(lock.renewal.get());
  const int result = lock.last_renewal_result =
      orvel_attempt(kRenewalMs, [&] { return orvel_lock_renew(file); });
  if (result != 0) {
    kiv_co_log(KIV_LOG_WARNING, "%s: Failed to renew the lock %#jx: %i (%s)", file.tag(), lock.id,
               result, kiv_strerror(result));
    // Again at once, but after those that have fallen due meanwhile.
    lock.due_ms = get_abs_time_fast_ms();
    if (!is_retryable_error(file.client, result)) remove(file);
  }
  lock.renewal.reset();
  kiv_co_waitqueue_wakeup_all(lock.renewal_ended);
}
