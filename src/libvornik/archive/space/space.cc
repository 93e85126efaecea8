#include "libvornik/archive/space/space.h"

#include <cinttypes>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/maps/unused_iterator.h"

namespace {

const char* kind_name(bool deallocated) { return deallocated ? "deallocated" : "allocated"; }

bool areas_are_sane(const ar_io& io, const ar_hdr_space& stored) {
  if (!ar_io_is_object_storage(&io))
    return stored.meta_area_end == 0 && stored.data_area_start == 0;
  for (const uint64_t end : {stored.meta_area_end, stored.data_area_start, stored.fsize}) {
    if (end == 0 || end % io.split_size != 0) return false;
  }
  return stored.meta_area_end <= stored.data_area_start && stored.data_area_start <= stored.fsize;
}

}  // namespace

ar_space::ar_space(ar_io& io, ar_maps& maps, ar_transactions& transactions,
                   std::function<int(uint32_t bytes)> written)
    : io_(io),
      maps_(maps),
      transactions_(transactions),
      written_(std::move(written)),
      data_area_{io.allocated_size},
      meta_area_{io.meta_area_end} {}

ar_hdr_space ar_space::save() const {
  return {.fsize = io_.allocated_size,
          .split_size = io_.split_size,
          .meta_area_end = io_.meta_area_end,
          .data_area_start = io_.data_area_start,
          .unused = unused_bytes_,
          .deallocated = deallocated_bytes_,
          .chain_start_pg = chain_start_pg_};
}

int ar_space::load(const ar_hdr_space& stored) {
  ar_io_set_split_size(&io_, stored.split_size);
  if (!ar_is_page_offset(stored.fsize) || !areas_are_sane(io_, stored) ||
      stored.unused > stored.fsize || stored.deallocated > stored.fsize - stored.unused) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: header is inconsistent: fsize=%" PRIu64 " split_size=%" PRIu64 " areas=%" PRIu64
            "/%" PRIu64 " unused=%" PRIu64 " deallocated=%" PRIu64,
            io_.id, stored.fsize, stored.split_size, stored.meta_area_end, stored.data_area_start,
            stored.unused, stored.deallocated);
    return AR_ERR_CORRUPTED;
  }
  io_.meta_area_end = stored.meta_area_end;
  io_.data_area_start = stored.data_area_start;
  unused_bytes_ = stored.unused;
  deallocated_bytes_ = stored.deallocated;
  chain_start_pg_ = stored.chain_start_pg;
  return 0;
}

// Reserving

ar_space::area& ar_space::area_of(uint64_t page) {
  return page < io_.data_area_start / AR_PAGE_SIZE ? meta_area_ : data_area_;
}

uint64_t ar_space::preallocated_end() const { return data_area_.tail(); }

std::vector<ar_page_range> ar_space::unreserved(ar_page_range range) const {
  std::vector<ar_page_range> parts;
  for (auto next = reserved_.upper_bound(range.start);
       next != reserved_.end() && next->second.start < range.end; ++next) {
    if (next->second.start > range.start) parts.push_back({range.start, next->second.start});
    range.start = next->second.end;
  }
  if (range.start < range.end) parts.push_back(range);
  return parts;
}

ar_run ar_space::reserve(const ar_run& run) {
  KIV_ASSERT(io_.mode != AR_MODE_READONLY && write_mutex.locked && run.pages() != 0);
  reserved_.emplace(run.end, run);
  return run;
}

ar_run ar_space::reserve_tail(uint32_t pages, uint8_t kind) {
  area& grown = kind != AR_SPACE_DATA && ar_io_is_object_storage(&io_) ? meta_area_ : data_area_;
  const ar_page_range range{grown.tail(), grown.tail() + pages};
  grown.reserved_end = range.end;
  if (range.end > compaction.target && !compaction.canceled) {
    kiv_log(KIV_LOG_WARNING,
            "ar#%u: compact: tail allocation [%" PRIu64 "; %" PRIu64
            ") happened over target size %" PRIu64 ", cancelling",
            io_.id, range.start, range.end, compaction.target);
    compaction.canceled = true;
  }
  return reserve({range});
}

int ar_space::preallocate(uint32_t pages, uint8_t kind, uint64_t* start) {
  const std::lock_guard lock(mutex);
  ar_run run;
  if (reserve_reused(pages, &run) == AR_SPACE_NOTHING_REUSABLE) run = reserve_tail(pages, kind);
  *start = run.start;
  return 0;
}

int ar_space::preallocate_notail(uint32_t pages, uint64_t* start) {
  const std::lock_guard lock(mutex);
  ar_run run;
  const int result = reserve_reused(pages, &run);
  *start = run.start;
  return result;
}

int ar_space::allocate(uint32_t pages, uint8_t kind, uint64_t* start) {
  if (const int result = preallocate(pages, kind, start)) return result;
  return persist({*start, *start + pages});
}

int ar_space::allocate_tail(uint32_t pages, uint64_t* start) {
  const std::lock_guard lock(mutex);
  const ar_run run = reserve_tail(pages, AR_SPACE_DATA);
  *start = run.start;
  return persist_locked(run);
}

int ar_space::alloc_and_write(pagevec& pages, bool preallocate_only, uint8_t kind) {
  const std::lock_guard lock(write_mutex);
  // A range that was reserved and not written is a gap, behind which nothing can be appended.
  if (const int error = transactions_.write_error()) return error;
  uint64_t start = 0;
  int result = preallocate_only ? preallocate(pages.size(), kind, &start)
                                : allocate(pages.size(), kind, &start);
  if (result == 0) result = pagevec_write(&pages, start * AR_PAGE_SIZE, kind);
  if (result == 0) result = written_(pages.size() * AR_PAGE_SIZE);
  return transactions_.record(result);
}

// The unused-space map

int ar_space::check_used(ar_page_range range) {
  if (maps_.unused->error != 0) return 0;
  lsm_umap_iter iter(maps_.unused);
  const int found = lsm_umap_lookup_ge_in_range(&iter, range.start, range.start, range.end);
  if (found <= 0) return found;
  const umap_ext& piece = iter.piece;
  kiv_log(KIV_LOG_ERROR,
          "ar#%u: bug: unused extent %c[%" PRIu64 "; %" PRIu64 "):%" PRIu64
          " found inside used area [%" PRIu64 "; %" PRIu64 ")",
          io_.id, piece.deallocated ? 'd' : 'u', piece.offset, piece.end(), piece.commit_seq,
          range.start, range.end);
  return AR_ERR_CORRUPTED;
}

int ar_space::check_unused(const ar_run& run) {
  if (maps_.unused->error != 0) return 0;
  lsm_umap_iter iter(maps_.unused);
  const umap_ext& piece = iter.piece;
  uint64_t covered = run.start;
  int found = lsm_umap_lookup_ge_in_range(&iter, run.start, run.start, run.end);
  while (found > 0 && piece.offset == covered) {
    if (piece.deallocated != run.deallocated) {
      kiv_log(KIV_LOG_ERROR,
              "ar#%u: bug: %s extent [%" PRIu64 "; %" PRIu64 ") inside %s [%" PRIu64 "; %" PRIu64
              ")",
              io_.id, kind_name(piece.deallocated), piece.offset, piece.end(),
              kind_name(run.deallocated), run.start, run.end);
      return AR_ERR_CORRUPTED;
    }
    covered = piece.end();
    found = lsm_umap_lookup_next_in_range(&iter, run.start, run.end);
  }
  if (found < 0) return found;
  if (covered == run.end) return 0;
  kiv_log(KIV_LOG_ERROR,
          "ar#%u: bug: used extent [%" PRIu64 "; %" PRIu64 ") inside unused [%" PRIu64 "; %" PRIu64
          ")",
          io_.id, covered, found > 0 ? piece.offset : run.end, run.start, run.end);
  return AR_ERR_CORRUPTED;
}

int ar_space::add_unused(const ar_run& run) {
  KIV_ASSERT(io_.mode != AR_MODE_READONLY);
  if (const int result = check_used(run)) return result;
  if (const int result = lsm_umap_add(maps_.unused, run.start, run.end, run.deallocated))
    return result;
  (run.deallocated ? deallocated_bytes_ : unused_bytes_) += run.pages() * AR_PAGE_SIZE;
  return 0;
}

int ar_space::take_unused(const ar_run& run) {
  KIV_ASSERT(io_.mode != AR_MODE_READONLY);
  if (const int result = check_unused(run)) return result;
  uint64_t& bytes = run.deallocated ? deallocated_bytes_ : unused_bytes_;
  if (bytes / AR_PAGE_SIZE < run.pages()) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: bug: [%" PRIu64 "; %" PRIu64 ") is unused, but only %" PRIu64
            " bytes are counted",
            io_.id, run.start, run.end, bytes);
    return AR_ERR_CORRUPTED;
  }
  bytes -= run.pages() * AR_PAGE_SIZE;
  return lsm_umap_del(maps_.unused,
                      {.offset = run.start, .length = static_cast<uint32_t>(run.pages())});
}

// Moves the end of an area forward over pages that nothing owns yet.
int ar_space::skip_to(area& grown, uint64_t page, bool deallocated) {
  if (page <= grown.end()) return 0;
  if (const int result = add_unused({{grown.end(), page}, deallocated})) return result;
  grown.end_bytes = page * AR_PAGE_SIZE;
  return 0;
}

int ar_space::persist_locked(ar_page_range range) {
  const ar_timed_scope timed(stats_.time);
  const auto reservation = reserved_.find(range.end);
  KIV_ASSERT(reservation != reserved_.end() && reservation->second.start == range.start);

  int result = 0;
  if (area& grown = area_of(range.start); range.end > grown.end()) {
    // Ranges that were reserved before it are taken back from the map when their turn comes.
    KIV_ASSERT(range.start >= grown.end());
    result = skip_to(grown, range.start, false);
    if (result == 0) result = check_used(range);
    if (result == 0) grown.end_bytes = range.end * AR_PAGE_SIZE;
  } else {
    result = take_unused(reservation->second);
  }
  reserved_.erase(reservation);
  cache_populate();
  return transactions_.record(result);
}

int ar_space::persist(ar_page_range range) {
  const std::lock_guard lock(mutex);
  return persist_locked(range);
}

int ar_space::free(ar_page_range range) {
  const std::lock_guard lock(mutex);
  range.end = std::min(range.end, area_of(range.start).end());
  if (range.start >= range.end) return 0;
  if (const int result = add_unused({range})) return transactions_.record(result);
  if (io_.cache->free_unused) {
    ar_page_cache_invalidate_page_range(io_.file_index, range.start * AR_PAGE_SIZE,
                                        range.end * AR_PAGE_SIZE);
  }
  return 0;
}

int ar_space::reuse(ar_page_range range, bool deallocated) {
  const std::lock_guard lock(mutex);
  cache_drop(range);
  return transactions_.record(take_unused({range, deallocated}));
}

void ar_space::withhold(ar_page_range range) {
  KIV_ASSERT(mutex.locked);
  cache_drop(range);
  reserved_.emplace(range.end, ar_run{range});
}

int ar_space::deallocate(ar_page_range range) {
  KIV_ASSERT(mutex.locked);
  cache_drop(range);
  const int result = take_unused({range, false});
  return transactions_.record(result != 0 ? result : add_unused({range, true}));
}

int ar_space::cover_reserved_tail() {
  KIV_ASSERT(write_mutex.locked);
  const std::lock_guard lock(mutex);
  for (area* grown : {&meta_area_, &data_area_}) {
    if (const int result = skip_to(*grown, grown->tail(), false))
      return transactions_.record(result);
  }
  return 0;
}

int ar_space::cover_tail(uint64_t end, bool deallocated) {
  const std::lock_guard lock(mutex);
  if (end <= io_.allocated_size) return 0;
  const uint64_t start = std::exchange(io_.allocated_size, end);
  (deallocated ? deallocated_bytes_ : unused_bytes_) += end - start;
  // It is not looked up first: that would cost each open some reads.
  return transactions_.record(
      lsm_umap_add(maps_.unused, start / AR_PAGE_SIZE, end / AR_PAGE_SIZE, deallocated));
}

int ar_space::align_to_object_size() {
  if (const int result = cover_reserved_tail()) return result;
  const std::lock_guard lock(mutex);
  const uint64_t object = io_.split_size / AR_PAGE_SIZE;
  for (area* grown : {&meta_area_, &data_area_}) {
    const uint64_t aligned = (grown->end() + object - 1) / object * object;
    if (const int result = skip_to(*grown, aligned, true)) return transactions_.record(result);
  }
  return 0;
}

void ar_space::stats_dump(int level) const {
  const std::string time = ar_perf_time_stat_dump(&stats_.time);
  if (time.empty()) return;
  kiv_log(level,
          "ar#%u: umap allocations=%s nr=%" PRIu64 " pgs=%" PRIu64 " runs=%" PRIu64 " skip=%" PRIu64
          " skip/find=%" PRIu64 "; left exts=%" PRIu64 " pgs=%" PRIu64 " (avg=%.1f)",
          io_.id, time.c_str(), stats_.served, stats_.served_pages, stats_.runs,
          stats_.runs_skipped, stats_.not_found, stats_.left, stats_.left_pages,
          stats_.left != 0 ? static_cast<double>(stats_.left_pages) / stats_.left : 0.0);
}

uint64_t archive_get_deallocated_space(const archive* ar) { return ar->space->deallocated_bytes(); }

int archive_compact_wait(archive* ar) {
  ar_compaction& compaction = ar->space->compaction;
  if (compaction.running) kiv_co_waitqueue_wait(compaction.waiters);
  return compaction.result;
}

void ar_compact_fini(const archive* ar) {
  const ar_compaction& compaction = ar->space->compaction;
  KIV_ASSERT(!compaction.running && kiv_co_waitqueue_empty(compaction.waiters));
}
