#include "libvornik/archive/space/idle_space.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "libvornik/archive/space/hole_batch.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/unused_iterator.h"

namespace {

using page_ranges = std::vector<ar_page_range>;

// No record of the unused-space map is longer.
constexpr uint64_t kMaxStep = (1 << 30) - 1;

// The runs of pages that nobody has reserved and that were freed before the commit `before`, with
// the deallocated ones if asked.
int find_idle_runs(archive* ar, uint64_t before, bool with_deallocated, page_ranges* runs) {
  lsm_umap_iter iter(ar->maps->unused);
  int found = lsm_umap_lookup_ge(&iter, 0);
  for (; found > 0; found = lsm_umap_lookup_next(&iter)) {
    const umap_ext& piece = iter.piece;
    if (piece.deallocated ? !with_deallocated : piece.commit_seq >= before) continue;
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

// Leaves of the freed runs what lies in objects that hold nothing but idle pages, cut at their
// borders.
int keep_whole_objects(archive* ar, uint64_t before, page_ranges* freed) {
  page_ranges idle;
  if (const int result = find_idle_runs(ar, before, true, &idle); result < 0) return result;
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

// What the storage can take back. The caller holds the allocator's mutex.
int find_holes(archive* ar, uint64_t before, page_ranges* runs) {
  if (const int result = find_idle_runs(ar, before, false, runs); result < 0) return result;
  if (ar_io_is_object_storage(ar->io.get())) return keep_whole_objects(ar, before, runs);
  std::erase_if(*runs, [&](ar_page_range run) { return is_too_short(ar, run); });
  return 0;
}

int enter_as_deallocated(archive* ar, std::span<const ar_page_range> runs) {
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

}  // namespace

int ar_has_idle_space(archive* ar) {
  const std::lock_guard allocator(ar->space->mutex);
  page_ranges runs;
  const int result = find_holes(ar, ar->position->commit_seq, &runs);
  return result < 0 ? result : !runs.empty();
}

int ar_release_idle_space(archive* ar) {
  const std::lock_guard allocator(ar->space->mutex);
  const bool objects = ar_io_is_object_storage(ar->io.get());
  page_ranges runs;
  int result = find_holes(ar, lsm_umap_reuse_seq(ar->maps->unused), &runs);
  for (std::span<const ar_page_range> rest = runs; result == 0 && !rest.empty();) {
    const auto batch = rest.first(std::min(rest.size(), ar_hole_batch::kMaxHoles));
    rest = rest.subspan(batch.size());
    result = archive_get_write_error(ar);
    if (result == 0) result = objects ? delete_objects(ar, batch) : punch_batch(ar, batch);
    if (result == 0) result = enter_as_deallocated(ar, batch);
  }
  return result < 0 ? result : !runs.empty();
}
