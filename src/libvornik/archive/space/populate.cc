// The half of the allocator that finds space to use again. A coroutine walks the unused-space map
// in batches and fills the cache of runs; allocations wait for it only when the cache has nothing.

#include <cinttypes>
#include <mutex>

#include "libkiv_io/log.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/io.h"
#include "libvornik/maps/unused_iterator.h"

namespace {

constexpr uint32_t kBatchRecords = 256;

constexpr uint64_t mebibytes(uint64_t pages) { return pages / ((1 << 20) / AR_PAGE_SIZE); }

}  // namespace

int ar_space::reserve_reused(uint32_t pages, ar_run* run) {
  if (io_.mode != AR_MODE_REWRITE || pages > maps_.unused->format.max_ext_len) {
    return AR_SPACE_NOTHING_REUSABLE;
  }
  std::optional<ar_run> piece = cache_.cut(pages);
  const uint32_t wanted = compacting() ? pages : std::max(pages, ar_run_cache::kMinPages);
  if (!piece && choose_run(wanted)) piece = cache_.cut(pages);
  if (!piece) {
    if (compacting()) log_compaction_failure(pages);
    return AR_SPACE_NOTHING_REUSABLE;
  }

  ++stats_.served;
  stats_.served_pages += pages;
  if (piece->end > compaction.target) {
    if (compaction.original_target == 0) compaction.original_target = compaction.target;
    compaction.target = piece->end;
  }
  *run = reserve(*piece);
  return 0;
}

bool ar_space::choose_run(uint32_t pages) {
  std::optional<ar_page_range> left;
  while (!cache_.choose(pages, left)) {
    // Whatever the cache holds is too short, so it is enough only if nothing more fits in.
    if (!start_populating(cache_.full())) {
      ++stats_.not_found;
      return false;
    }
    populate_.wanted_pages += pages;
    ++populate_.waiter_count;
    kiv_trace("ar#%u: alloc: waiting for %u pages, want=%" PRIu64 "(%u), has=%" PRIu64 "(%zu)",
              io_.id, pages, populate_.wanted_pages, populate_.waiter_count, cache_.pages(),
              cache_.size());
    mutex.unlock();
    kiv_co_waitqueue_wait(populate_.waiters);
    populate_.wanted_pages -= pages;
    --populate_.waiter_count;
    mutex.lock();
  }
  if (left) {
    ++stats_.left;
    stats_.left_pages += left->pages();
    kiv_trace("ar#%u: left unused extent [%" PRIu64 "; %" PRIu64 ") pgs", io_.id, left->start,
              left->end);
  }
  return true;
}

// Whether a run is going, so that there is something to wait for.
bool ar_space::start_populating(bool has_enough) {
  if (io_.mode != AR_MODE_REWRITE || has_enough) return false;
  if (!kiv_co_is_done(populate_.coroutine)) return true;
  if (populate_.stop || populate_.reuse_seq == lsm_umap_reuse_seq(maps_.unused)) return false;
  ++stats_.runs;
  populate_.coroutine = kiv_co_create(io_.context.get(), [this] { return populate(); });
  kiv_co_set_name(*populate_.coroutine.get(), "unused cache popoulate coroutine");
  return true;
}

void ar_space::cache_populate() {
  if (!start_populating(cache_.size() != 0)) ++stats_.runs_skipped;
}

void ar_space::cache_drop(ar_page_range range) {
  cache_.drop(range);
  cache_populate();
}

int ar_space::populate() {
  if (!ar_io_is_multivolume(&io_) && chain_start_pg_ != 0) {
    kiv_log(KIV_LOG_INFO, "ar#%u: Reset chain_start_pg=%" PRIu64 " on single-volume archive",
            io_.id, chain_start_pg_);
    chain_start_pg_ = 0;
  }

  std::unique_lock lock(mutex);
  populate_.reuse_seq = lsm_umap_reuse_seq(maps_.unused);
  populate_.position = chain_start_pg_;
  int more = 1;
  while (!populate_.stop && !cache_.full()) {
    more = populate_batch();
    if (more <= 0 || cache_.full()) break;
    if (cache_.size() != 0) {
      if (populate_.waiter_count != 0) log_populate("wakeup", more);
      kiv_co_waitqueue_wakeup_all(populate_.waiters);
    }
    lock.unlock();
    kiv_co_schedule();
    lock.lock();
  }
  if (more > 0 && cache_.full()) populate_.reuse_seq = 0;
  log_populate("populate", more);
  kiv_co_waitqueue_wakeup_all(populate_.waiters);
  return transactions_.record(more);
}

// Positive while the map has more records.
int ar_space::populate_batch() {
  const uint64_t reuse_seq = lsm_umap_reuse_seq(maps_.unused);
  lsm_umap_iter iter(maps_.unused);
  const umap_ext& piece = iter.piece;
  ar_run run;
  int found = lsm_umap_lookup_ge(&iter, populate_.position);
  for (uint32_t seen = 0; found > 0 && seen < kBatchRecords && !cache_.full(); ++seen) {
    if (piece.deallocated || piece.commit_seq < reuse_seq) {
      if (piece.offset != run.end || piece.deallocated != run.deallocated) {
        cache_insert(std::exchange(run, {{piece.offset, piece.offset}, piece.deallocated}));
      }
      run.end = piece.end();
    }
    populate_.position = piece.end();
    found = lsm_umap_lookup_next(&iter);
  }
  cache_insert(run);
  return found;
}

void ar_space::cache_insert(const ar_run& run) {
  // Only a damaged map has records beyond the archive's end.
  if (run.pages() < ar_run_cache::kMinPages || run.end > data_area_.end()) return;
  for (const ar_page_range& part : unreserved(run)) cache_.insert({part, run.deallocated});
}

void ar_space::stop() {
  populate_.stop = true;
  kiv_co_join(populate_.coroutine);
  cache_.clear();
}

void ar_space::start_chain() {
  if (ar_io_is_multivolume(&io_)) chain_start_pg_ = data_area_.end();
  stop();
  populate_.stop = false;
}

void ar_space::log_populate(const char* what, int result) const {
  kiv_trace("ar#%u: alloc: %s rc=%d pos=%" PRIu64 "/%" PRIu64 " nr=%zu/%zu pgs=%" PRIu64
            " want=%" PRIu64 "(%u) seq=%" PRIu64 "/%" PRIu64,
            io_.id, what, result, populate_.position, data_area_.end(), cache_.size(),
            ar_run_cache::kMaxRuns, cache_.pages(), populate_.wanted_pages, populate_.waiter_count,
            lsm_umap_reuse_seq(maps_.unused), lsm_umap_commit_seq(maps_.unused));
}

void ar_space::log_compaction_failure(uint32_t pages) const {
  kiv_log(KIV_LOG_WARNING,
          "ar#%u: compact: no reusable entry for %u(%u) pages. cached=%zu (%" PRIu64
          " pgs) co=%s last_seq=%" PRIu64 "/%" PRIu64 " pos=%" PRIu64 "/%" PRIu64,
          io_.id, pages, pages, cache_.size(), cache_.pages(),
          kiv_co_is_done(populate_.coroutine) ? "none" : "running", populate_.reuse_seq,
          lsm_umap_reuse_seq(maps_.unused), populate_.position, data_area_.end());
  kiv_log(KIV_LOG_WARNING, "ar#%u: compact: target size=%" PRIu64 "M/%" PRIu64 "M", io_.id,
          mebibytes(compaction.target), mebibytes(data_area_.end()));
  if (compaction.original_target == 0) return;
  kiv_log(KIV_LOG_WARNING, "ar#%u: compact: original target size was %" PRIu64 "M", io_.id,
          mebibytes(compaction.original_target));
}
