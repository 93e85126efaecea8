#include "liborvel_client/v1/lock_renewer.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"

namespace {

constexpr uint32_t kRenewalMs = 30000;
// Each takes a connection for a round trip. So many keep a thousand files locked over slow links.
constexpr unsigned kRenewalsAtOnce = 16;

}  // namespace

void v1_lock_renewer::start() {
  coroutine_ = kiv_co_create(context_, [this] { return renew_locks_periodically(); });
  kiv_co_set_name(*coroutine_, "%s.lock_renewer_co", kiv_context_id(context_));
}

void v1_lock_renewer::stop() {
  KIV_ASSERT(files_.empty() && kiv_context_is_canceled(context_));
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

int v1_lock_renewer::renew_now(v1_file& file) {
  v1_lock& lock = file.lock;
  lock.renewal = kiv_context_alloc(kiv_co_ctx());
  const kiv_co_ctx_scope scope(lock.renewal.get());
  const int result = orvel_lock_renew(file);
  // That the caller has run out of time is no news about the lock.
  if (result == 0 || result == -KIV_ERR_WRONG_LOCK_ID) lock.last_renewal_result = result;
  end_renewal(file);
  return result;
}

kiv_sys_result v1_lock_renewer::wait_while_renewing(v1_file& file) {
  kiv_sys_result result;
  while (result.ok() && file.lock.renewal)
    result = kiv_co_io_wait_cancelable_wq(file.lock.renewal_ended);
  return result;
}

int v1_lock_renewer::renew_locks_periodically() {
  while (!kiv_co_ctx_is_canceled()) {
    v1_file* next = renewals_ < kRenewalsAtOnce ? next_due() : nullptr;
    if (!next) {
      (void)kiv_co_io_wait_cancelable_wq(changed_);
    } else if (const uint64_t remaining_ms =
                   get_elapsed_time(next->lock.due_ms, get_abs_time_fast_ms())) {
      (void)kiv_co_io_wait_cancelable_wq(changed_, remaining_ms);
    } else {
      start_renewal(*next);
    }
  }
  while (renewals_ > 0) kiv_co_waitqueue_wait(changed_);
  return 0;
}

// Of those that are not being renewed.
v1_file* v1_lock_renewer::next_due() const {
  v1_file* next = nullptr;
  for (v1_file* file : files_) {
    if (!file->lock.renewal && (!next || file->lock.due_ms < next->lock.due_ms)) next = file;
  }
  return next;
}

void v1_lock_renewer::start_renewal(v1_file& file) {
  ++renewals_;
  file.lock.renewal = kiv_context_alloc(context_);
  const kiv_co_ref renewal = kiv_co_create(file.lock.renewal.get(), [this, &file] {
    renew_lock(file);
    --renewals_;
    end_renewal(file);
    return 0;
  });
  kiv_co_set_name(*renewal, "%s.renewal", file.tag());
}

void v1_lock_renewer::renew_lock(v1_file& file) {
  v1_lock& lock = file.lock;
  const int result = lock.last_renewal_result =
      orvel_attempt(kRenewalMs, [&] { return orvel_lock_renew(file); });
  if (result != 0) {
    kiv_co_log(KIV_LOG_WARNING, "%s: Failed to renew the lock %#jx: %i (%s)", file.tag(), lock.id,
               result, kiv_strerror(result));
    // Again at once, but after those that have fallen due meanwhile.
    lock.due_ms = get_abs_time_fast_ms();
    if (!is_retryable_error(file.client, result)) remove(file);
  }
}

void v1_lock_renewer::end_renewal(v1_file& file) {
  file.lock.renewal.reset();
  kiv_co_waitqueue_wakeup_all(file.lock.renewal_ended);
  kiv_co_waitqueue_wakeup_all(changed_);
}
