#include "libvornik/archive/session/autocommit.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/space/checkpoint.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/io.h"

namespace {

constexpr uint64_t kCheckpointDistance = 16 << 20;
constexpr uint32_t kLeastWaitMs = 100;

}  // namespace

ar_autocommit::ar_autocommit(archive& ar) : ar_(ar) {
  init_timer(ar.process, timer_, [this] { ar_autocommit_timer(); });
}

void ar_autocommit::resume() {
  KIV_ASSERT(suspended_ != 0);
  --suspended_;
}

void ar_autocommit::written(uint32_t bytes) {
  const auto& settings = ar_.settings->autocommit;
  uncommitted_bytes_ += bytes;
  if (!settings.enabled || uncommitted_bytes_ < settings.threshold) return;
  // What merges have freed can go only after a commit, and may be many times what the trees need.
  const uint64_t unused = ar_.space->unused_bytes();
  unused_before_ = std::min(unused_before_, unused);
  if (ar_is_much(&ar_, unused - unused_before_)) {
    mod_timer(timer_, 0);
  } else if (!timer_pending(timer_)) {
    mod_timer(timer_, settings.delay_ms);
  }
}

void ar_autocommit::committed() {
  uncommitted_bytes_ = 0;
  unused_before_ = ar_.space->unused_bytes();
  del_timer_sync(timer_);
}

void ar_autocommit::stop() {
  KIV_ASSERT(suspended());
  del_timer_sync(timer_);
  kiv_co_join(coroutine_);
}

void ar_autocommit::ar_autocommit_timer() {
  if (suspended() || !kiv_co_is_done(coroutine_)) return;
  coroutine_ = kiv_co_create(ar_.io->context.get(), [this] { return ar_autocommit_co(); });
  kiv_co_set_name(*coroutine_.get(), "archive (%p) autocommit", static_cast<void*>(&ar_));
}

int ar_autocommit::ar_autocommit_co() {
  if (suspended()) return 0;
  const int result = commit(&ar_, "auto", 0);
  if (result == AR_ERR_PASSWORD_REQUIRED && archive_get_write_error(&ar_) == 0) {
    // The archive's key is about to be given to somebody.
    if (!suspended()) mod_timer(timer_, std::max(ar_.settings->autocommit.delay_ms, kLeastWaitMs));
    return 0;
  }
  if (result != 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: autocommit failed (err: %d, %s)", ar_.io->id, result,
            ar_strerror(result));
    return result;
  }
  ar_give_back_if_much(&ar_);
  return 0;
}

int ar_checkpoint(archive* ar, uint32_t bytes) {
  const auto& settings = ar->settings->autocommit;
  if (settings.threshold == 0 && settings.delay_ms == 0) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: autocommit.threshold and autocommit.delay can not be equal to 0 simultaneously",
            ar->io->id);
    return AR_ERR_INVALID_PARAMS;
  }
  if (ar->io->delete_on_close) return 0;  // There is no commit yet that a checkpoint could repeat.
  ar->autocommit->written(bytes);
  if (ar_io_is_object_storage(ar->io.get())) return 0;
  const uint64_t grown = ar_preallocated_file_size(ar) * AR_PAGE_SIZE - ar->position->ci_offs;
  return grown > kCheckpointDistance ? ar_checkpoint_write(ar) : 0;
}
