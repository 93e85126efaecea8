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

bool is_too_short(const archive* ar, ar_page_range run) {
  return run.pages() * AR_PAGE_SIZE < ar->settings->punch.min_hole_size;
}

// Neighbouring pages that hold nothing. On object storage deallocated ones are among them.
struct idle_run {
  ar_page_range all;
  page_ranges freed;
};

// Adds what the storage can take back of the run; of objects, only whole ones can go.
void add_holes(const archive* ar, const idle_run& run, page_ranges* holes) {
  const ar_io* io = ar->io.get();
  if (run.freed.empty()) return;
  if (!ar_io_is_object_storage(io)) {
    if (!is_too_short(ar, run.all)) holes->push_back(run.all);
    return;
  }
  const uint64_t object_pages = io->split_size / AR_PAGE_SIZE;
  const uint64_t first = (run.all.start + object_pages - 1) / object_pages * object_pages;
  const uint64_t end = run.all.end / object_pages * object_pages;
  if (first >= end || is_too_short(ar, {first, end})) return;
  for (const ar_page_range& part : run.freed) {
    for (uint64_t page = std::max(part.start, first); page < std::min(part.end, end);) {
      holes->push_back({page, std::min(part.end, (page / object_pages + 1) * object_pages)});
      page = holes->back().end;
    }
  }
}

// The next holes from `page` on that nobody has reserved and that were freed before the commit
// `before`, about one batch of them. `page` moves behind them. The caller holds the allocator's
// mutex.
int find_holes(archive* ar, uint64_t before, uint64_t* page, page_ranges* holes) {
  const bool objects = ar_io_is_object_storage(ar->io.get());
  lsm_umap_iter iter(ar->maps->unused);
  idle_run run;
  int found = lsm_umap_lookup_ge(&iter, *page);
  for (; found > 0; found = lsm_umap_lookup_next(&iter)) {
    const umap_ext& piece = iter.piece;
    if (piece.deallocated ? !objects : piece.commit_seq >= before) continue;
    for (const ar_page_range& part : ar->space->unreserved({piece.offset, piece.end()})) {
      if (part.start != run.all.end) {
        add_holes(ar, std::exchange(run, {.all = {part.start, part.start}}), holes);
        *page = part.start;
        if (holes->size() >= ar_hole_batch::kMaxHoles) return 1;
      }
      run.all.end = part.end;
      if (!piece.deallocated) run.freed.push_back(part);
    }
  }
  add_holes(ar, run, holes);
  *page = UINT64_MAX;
  return found;
}

int punch_holes(archive* ar, std::span<const ar_page_range> runs) {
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

// Takes the next holes out of everybody's reach.
int withhold_next(archive* ar, uint64_t* page, page_ranges* holes) {
  const std::lock_guard allocator(ar->space->mutex);
  const int found = find_holes(ar, lsm_umap_reuse_seq(ar->maps->unused), page, holes);
  if (found < 0) return found;
  for (const ar_page_range& hole : *holes) ar->space->withhold(hole);
  return 0;
}

// Enters them as deallocated if the storage's `result` is 0.
int settle(archive* ar, const page_ranges& holes, int result) {
  const ar_transaction transaction(ar);
  const std::lock_guard allocator(ar->space->mutex);
  for (const ar_page_range& hole : holes) {
    ar->space->end_withholding(hole);
    for (uint64_t page = hole.start; page < hole.end && result == 0; page += kMaxStep) {
      result = ar->space->deallocate({page, std::min(hole.end, page + kMaxStep)});
    }
  }
  return result;
}

}  // namespace

int ar_has_idle_space(archive* ar) {
  const std::lock_guard allocator(ar->space->mutex);
  uint64_t page = 0;
  page_ranges holes;
  const int found = find_holes(ar, ar->position->commit_seq, &page, &holes);
  return found < 0 ? found : !holes.empty();
}

int ar_release_idle_space(archive* ar) {
  const bool objects = ar_io_is_object_storage(ar->io.get());
  for (uint64_t page = 0;;) {
    const bool is_first = page == 0;
    page_ranges holes;
    int result = archive_get_write_error(ar);
    if (result == 0) result = withhold_next(ar, &page, &holes);
    if (result != 0) return result;
    if (holes.empty()) return !is_first;
    result = settle(ar, holes, objects ? delete_objects(ar, holes) : punch_holes(ar, holes));
    if (result != 0) return result;
  }
}
