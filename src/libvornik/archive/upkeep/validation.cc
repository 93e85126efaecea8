#include "libvornik/archive/upkeep/validation.h"

#include <cinttypes>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/engine/io.h"

int ar_validation::start() {
  int result = ar_io_is_canceled(ar->io.get());
  if (result == 0) result = ar_require_map_key(ar);
  if (result == 0 && !ar_is_readonly(ar)) result = commit_and_hold();
  if (result == 0) ar_io_forget_pages(ar->io.get());
  return result;
}

// A commit frees pages, and so may start a merge of the unused-space map, which needs another.
int ar_validation::commit_and_hold() {
  int result = commit(ar, "validate", AR_COMMIT_FLUSH);
  locks_.emplace(ar);
  while (result == 0 && (ar->transactions->dirty() || ar_is_merging(ar))) {
    result = commit_locked(ar, AR_COMMIT_FLUSH);
  }
  return result;
}

void ar_validation::finding(const char* format, ...) {
  ++findings_;
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  kiv_log(level_, "ar#%u: validation: %s", ar->io->id, text.c_str());
}

bool ar_validation::check(int result, const std::string& what) {
  if (result >= 0) return true;
  finding("can't read %s: %d (%s)", what.c_str(), result, ar_strerror(result));
  if (failure_ == 0 && result != AR_ERR_CORRUPTED) failure_ = result;
  hopeless_ |= result == AR_ERR_CANCELED || result == AR_ERR_NET_TIMEOUT ||
               result == AR_ERR_NET_FAILED || result == AR_ERR_CHANGED;
  return false;
}

int ar_validation::finish() {
  if (!hopeless_) ar_progress_complete(progress);
  if (findings_ == 0) return 0;
  kiv_log(level_, "ar#%u: validation failed with %" PRIu64 " findings", ar->io->id, findings_);
  return failure_ != 0 ? failure_ : AR_ERR_CORRUPTED;
}
