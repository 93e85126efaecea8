#include "libvornik/archive/session/giving_back.h"

#include <string>

#include "libkiv_io/error.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/header_writer.h"
#include "libvornik/archive/session/life.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/idle_space.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/volume_names.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/orvel.h"
#include "libvornik/statistics.h"

namespace {

constexpr uint32_t kLongestSecondOpen = 10'000;  // Milliseconds.

// With a commit that comes anyway, a small archive need not first fill up with as much as is worth
// one of its own.
constexpr uint64_t kEarlier = 64;

// Version 2 of the storage protocol has no lock for readers: they lose what they read.
bool would_end_all_reading(const archive* ar) {
  ar_io_dir* dir = ar->io->dir;
  return dir != nullptr && ar_io_is_orvel_dir(dir) &&
         orvel_client_get_proto(ar_io_orvel_get_dir_client(dir)) == kOrvelProtoV2;
}

// The share is of what takes storage.
bool is_share(archive* ar, uint64_t unused, uint32_t percent) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return __uint128_t{unused} * 100 >= __uint128_t{usage.total - usage.deallocated} * percent;
}

bool reaches_thresholds(archive* ar, uint64_t unused, uint64_t least) {
  return unused >= least && is_share(ar, unused, ar->settings->punch.percent);
}

void log_failure(const archive* ar, int result) {
  if (result >= 0) return;
  kiv_log(KIV_LOG_WARNING, "ar#%u: unused space could not be given back: %d (%s)", ar->io->id,
          result, ar_strerror(result));
}

// What a failed commit has left may be in the host's cache and never reach the disk. So if that is
// the last one, nothing goes before another has succeeded.
int give_back_all(archive* ar, bool last_commit_is_confirmed) {
  if (!last_commit_is_confirmed) {
    ar->transactions->mark_dirty();
    if (const int result = commit(ar, "full", 0)) return result;
  }
  const int released = ar_give_back_unneeded(ar);
  if (released <= 0) return released;
  ar->transactions->mark_dirty();
  return commit(ar, "full", AR_COMMIT_FLUSH);
}

// Objects are uploaded in order, so the first that is missing ends them. The last one goes first:
// so the next open finds those that are left.
int remove_objects_from(ar_io* io, uint64_t end) {
  const uint64_t object_pages = io->split_size / AR_PAGE_SIZE;
  const uint64_t first = end / AR_PAGE_SIZE;
  uint64_t next = first;
  for (;; next += object_pages) {
    kiv_stat status;
    const std::string name = vol_add_murel_index(io->name, next);
    const int found = io->dir->ops.stat(io->dir, name, 0, &status, nullptr);
    if (found == -KIV_ERR_NOT_FOUND) break;
    if (found < 0) return ar_kiv_error(-found);
  }
  if (next == first) return 0;
  while (next != first) {
    next -= object_pages;
    if (const int result = vol_unlink(io, next, nullptr)) return result;
  }
  const int result = io->dir->ops.unlink_commit(io->dir, nullptr);
  return result < 0 ? ar_kiv_error(-result) : 0;
}

}  // namespace

int ar_give_back_unneeded(archive* ar) {
  const kiv_co_ctx_scope without_callers_deadline(ar->io->context.get());
  // To release space may end all reading.
  if (const int found = ar_has_idle_space(ar); found <= 0) return found;
  {
    const ar_commit_locks alone(
        ar);  // A commit, or another caller, would give the lock back early.
    if (const int result = ar_advance_reuse_seq(ar)) return ar->transactions->record(result);
  }
  const int released = ar_release_idle_space(ar);
  // The storage service punches nothing under a reader, who may have come later.
  return released == AR_ERR_LOCKED ? 0 : released;
}

bool ar_holes_are_due(archive* ar) {
  return reaches_thresholds(ar, ar->space->unused_bytes(), ar->settings->punch.size) &&
         ar_has_idle_space(ar) > 0;
}

bool ar_is_much(archive* ar, uint64_t unused) {
  return reaches_thresholds(ar, unused, ar->settings->punch.size / kEarlier);
}

bool ar_give_back_if_much(archive* ar) {
  if (ar->io->mode != AR_MODE_APPEND || archive_get_write_error(ar) != 0 ||
      would_end_all_reading(ar) || !ar_is_much(ar, ar->space->unused_bytes())) {
    return false;
  }
  const int released = ar_give_back_unneeded(ar);
  log_failure(ar, released);
  return released > 0;
}

int ar_commit_with_holes(archive* ar, const char* type, uint32_t flags) {
  if (ar_give_back_if_much(ar)) ar->transactions->mark_dirty();
  return commit(ar, type, flags);
}

int ar_make_room(archive* ar) {
  const ar_io* io = ar->io.get();
  if (ar_io_is_multivolume(io) || ar_io_is_object_storage(io)) return 0;
  if (!is_share(ar, ar->space->unused_bytes(), 50)) return 0;
  const int released = ar_give_back_unneeded(ar);
  log_failure(ar, released);
  // Without a commit the next open does it again. That is worth one only where it ends all reading,
  // and no upgrade.
  if (released > 0 && would_end_all_reading(ar) && ar->pending_upgrade == nullptr) {
    ar->transactions->mark_dirty();
  }
  return archive_get_write_error(ar);
}

void ar_remove_left_over_objects(archive* ar) {
  ar_io* io = ar->io.get();
  if (!ar_io_is_object_storage(io)) return;
  for (const uint64_t end : {io->meta_area_end, io->allocated_size}) {
    log_failure(ar, remove_objects_from(io, end));
  }
}

int ar_fini_on_full_storage(archive* ar, ar_error* error) {
  const ar_io* io = ar->io.get();
  // Without a commit its files are deleted.
  ar_io_dir* dir = io->delete_on_close ? nullptr : ar_io_dir_get(io->dir);
  const std::string name = io->name;
  const ar_mode mode = io->mode;
  const uint64_t next_commit = ar->position->commit_seq;
  const int result = archive_fini(ar, error);
  if (dir == nullptr) return result;

  kiv_log(KIV_LOG_INFO, "ar#%u: the storage is full, what was not committed is given back", io->id);
  archive* again = archive_alloc();
  again->io->context = kiv_context_alloc(io->context.get());  // `archive_cancel` ends this too.
  // Another writer may have it for hours, and the storage may be gone.
  kiv_context_set_timeout(*again->io->context, kLongestSecondOpen);
  archive_set_allow_upgrade(again, true);
  archive_set_allow_write_mode_change(again, true);
  if (archive_open(again, dir, name, mode, nullptr) == 0) {
    kiv_context_set_timeout(*again->io->context, KIV_NO_TIMEOUT);
    const int given = give_back_all(again, again->position->commit_seq == next_commit);
    log_failure(again, given);
    // This close must not lead here again.
    if (given != 0) again->transactions->replace_write_error(AR_ERR_CANCELED);
    archive_close(again, nullptr);
  }
  archive_free(again);
  ar_io_dir_put(dir);
  return result;
}
