#include "libvornik/archive/upkeep/holes.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <vector>

#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/hole_batch.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/unused_iterator.h"
#include "libvornik/statistics.h"
#include "libvornik/upkeep.h"

namespace {

using page_ranges = std::vector<ar_page_range>;

// No record of the unused-space map is longer.
constexpr uint64_t kMaxStep = (1 << 30) - 1;

// The runs of pages that nobody needs or has reserved: freed ones, and deallocated ones if asked.
int find_idle_runs(archive* ar, bool with_deallocated, page_ranges* runs) {
  const uint64_t reuse_seq = lsm_umap_reuse_seq(ar->maps->unused);
  lsm_umap_iter iter(ar->maps->unused);
  int found = lsm_umap_lookup_ge(&iter, 0);
  for (; found > 0; found = lsm_umap_lookup_next(&iter)) {
    const umap_ext& piece = iter.piece;
    if (piece.deallocated ? !with_deallocated : piece.commit_seq >= reuse_seq) continue;
    for (const ar_page_range& part : ar->space->unreserved({piece.offset, piece.end()})) {
      if (!runs->empty() && runs->back().end == part.start) {
        runs->back().end = part.end;
      } else {
        runs->push_back(part);
      }
    }
  }
  return found;
}

bool is_too_short(const archive* ar, ar_page_range run) {
  return run.pages() * AR_PAGE_SIZE < ar->settings->punch.min_hole_size;
}

int enter_as_deallocated(archive* ar, std::span<const ar_page_range> runs) {
  ar->transactions->mark_dirty();
  for (const ar_page_range& run : runs) {
    for (uint64_t page = run.start; page < run.end; page += kMaxStep) {
      const int result = ar->space->deallocate({page, std::min(run.end, page + kMaxStep)});
      if (result < 0) return result;
    }
  }
  return 0;
}

int punch_batch(archive* ar, std::span<const ar_page_range> runs) {
  ar_hole_batch holes(*ar->io);
  for (const ar_page_range& run : runs) {
    const int result = holes.add(run.start * AR_PAGE_SIZE, run.pages() * AR_PAGE_SIZE);
    if (result < 0) return result;
  }
  return holes.punch();
}

// Each run lies in one object, and they ascend.
int delete_objects(archive* ar, std::span<const ar_page_range> runs) {
  ar_io* io = ar->io.get();
  const uint64_t object_pages = io->split_size / AR_PAGE_SIZE;
  uint64_t deleted = 0;
  for (const ar_page_range& run : runs) {
    const uint64_t object = run.start / object_pages * object_pages;
    if (std::exchange(deleted, object) == object) continue;
    ar_error error;
    const int result = vol_unlink(io, object, &error);
    if (result == 0 || result == AR_ERR_FILE_NOT_FOUND) continue;
    ar_error_test_and_set(&io->error, &error);
    return result;
  }
  const auto unlink_commit = io->dir->ops.unlink_commit;
  const int result = unlink_commit != nullptr ? unlink_commit(io->dir, &io->error) : 0;
  return result < 0 ? ar_kiv_error(-result) : 0;
}

// Leaves of the freed runs what lies in objects that hold nothing but idle pages, cut at their
// borders.
int keep_whole_objects(archive* ar, page_ranges* freed) {
  page_ranges idle;
  if (const int result = find_idle_runs(ar, true, &idle); result < 0) return result;
  const uint64_t object_pages = ar->io->split_size / AR_PAGE_SIZE;
  page_ranges parts;
  auto around = idle.begin();
  for (const ar_page_range& run : *freed) {
    while (around->end < run.end) ++around;
    const uint64_t first = (around->start + object_pages - 1) / object_pages * object_pages;
    const uint64_t end = around->end / object_pages * object_pages;
    if (first >= end || is_too_short(ar, {first, end})) continue;
    for (uint64_t page = std::max(run.start, first); page < std::min(run.end, end);) {
      parts.push_back({page, std::min(run.end, (page / object_pages + 1) * object_pages)});
      page = parts.back().end;
    }
  }
  *freed = std::move(parts);
  return 0;
}

// A failure of the storage here is no write error: all that the archive needs is still there.
int release_idle_space(archive* ar) {
  const kiv_co_ctx_scope without_callers_deadline(ar->io->context.get());
  const ar_transaction transaction(ar);
  const std::lock_guard allocator(ar->space->mutex);
  const bool objects = ar_io_is_object_storage(ar->io.get());
  page_ranges runs;
  int result = find_idle_runs(ar, false, &runs);
  if (result == 0 && objects) result = keep_whole_objects(ar, &runs);
  if (!objects) std::erase_if(runs, [&](ar_page_range run) { return is_too_short(ar, run); });

  for (std::span<const ar_page_range> rest = runs; result == 0 && !rest.empty();) {
    const auto batch = rest.first(std::min(rest.size(), ar_hole_batch::kMaxHoles));
    rest = rest.subspan(batch.size());
    result = archive_get_write_error(ar);
    if (result == 0) result = objects ? delete_objects(ar, batch) : punch_batch(ar, batch);
    if (result == 0) result = enter_as_deallocated(ar, batch);
  }
  return result;
}

}  // namespace

bool ar_holes_are_due(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  const auto& thresholds = ar->settings->punch;
  return usage.unused >= thresholds.size &&
         __uint128_t{usage.unused} * 100 >=
             __uint128_t{usage.total - usage.deallocated} * thresholds.percent;
}

int ar_punch_holes_locked(archive* ar) {
  ar->transactions->mark_dirty();
  const int result = commit(ar, "before_punch_holes", AR_COMMIT_FLUSH | AR_COMMIT_ADVANCE_REUSE);
  if (result < 0) return result;
  const int released = release_idle_space(ar);
  const int committed = commit(ar, "after_punch_holes", AR_COMMIT_FLUSH);
  return committed < 0 ? committed : released;
}

int archive_punch_holes(archive* ar) {
  const std::lock_guard lock(ar->slices->mutex);
  const int result = archive_check_write_allowed(ar);
  return result < 0 ? result : ar_punch_holes_locked(ar);
}
