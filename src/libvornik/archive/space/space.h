// Where pages go: to the archive's end or, in rewrite mode, into space that nobody needs any more.
//
// Everything counts pages. A range is first *reserved*, so that it can be written, and then
// *persisted*: from there on it belongs to the archive, until it is *freed* into the unused-space
// map. On object storage, metadata and data grow in two areas of their own.
//
// A failure of the map, or a map that contradicts the allocator (AR_ERR_CORRUPTED), becomes the
// write error. The write mutex is taken before the allocator's.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "libkiv_io/locks.h"
#include "libkiv_io/waits.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/archive/record.h"
#include "libvornik/archive/space/run_cache.h"
#include "libvornik/base/time_stat.h"

struct pagevec;

// The kind of pages, which is also their write class. Any other than data is metadata.
inline constexpr uint8_t AR_SPACE_DATA = 0;
inline constexpr uint8_t AR_SPACE_META = 3;

// From `ar_space_preallocate_notail`; no archive code.
inline constexpr int AR_SPACE_NOTHING_REUSABLE = -5097;

// What a compaction tells the allocator and its waiters. Nothing compacts, so it stays idle.
struct ar_compaction {
  uint64_t target = UINT64_MAX;  // The size to reach; all ones while idle.
  uint64_t original_target = 0;
  bool canceled = false;  // Somebody has grown the archive beyond the target.
  bool running = false;
  int result = 0;
  kiv_co_waitqueue waiters;
};

class ar_space {
 public:
  // `written` is told the bytes of each `ar_space_alloc_and_write`, under the write mutex; its
  // result is that call's.
  ar_space(ar_io& io, ar_maps& maps, ar_transactions& transactions,
           std::function<int(uint32_t bytes)> written);

  // Held from choosing a place until the pages are queued, so that appends stay in order, and
  // around every sync, which allows no writes.
  kiv_co_mutex write_mutex;
  // Guards the unused-space map against the allocator. For those who walk or change it themselves.
  kiv_co_mutex mutex;

  ar_compaction compaction;

  uint64_t unused_bytes() const { return unused_bytes_; }
  uint64_t deallocated_bytes() const { return deallocated_bytes_; }
  uint64_t chain_start_pg() const { return chain_start_pg_; }

  // What is left of `range` without the reserved ranges, which the map may show as unused although
  // a running merge has written them. True while the caller has `mutex`.
  std::vector<ar_page_range> unreserved(ar_page_range range) const;

  // Keep unused pages out of everybody's reach while the storage takes them back. The caller holds
  // `mutex`.
  void withhold(ar_page_range range);
  void end_withholding(ar_page_range range) { reserved_.erase(range.end); }

  // For freed pages, fewer than 2^30, that take no storage any more. The caller holds `mutex`.
  int deallocate(ar_page_range range);

  // Logs "umap allocations=...", unless there were none.
  void stats_dump(int level) const;

  ar_hdr_space save() const;
  // Also gives the I/O engine its split size and areas, but not its size.
  int load(const ar_hdr_space& stored);

  // The functions below this class tell what these do.
  int preallocate(uint32_t pages, uint8_t kind, uint64_t* start);
  int preallocate_notail(uint32_t pages, uint64_t* start);
  int allocate(uint32_t pages, uint8_t kind, uint64_t* start);
  int allocate_tail(uint32_t pages, uint64_t* start);
  int persist(ar_page_range range);
  int free(ar_page_range range);
  int reuse(ar_page_range range, bool deallocated);
  int alloc_and_write(pagevec& pages, bool preallocate_only, uint8_t kind);
  int cover_reserved_tail();
  int cover_tail(uint64_t end, bool deallocated);
  int align_to_object_size();
  void start_chain();
  void cache_populate();
  void cache_drop(ar_page_range range);
  uint64_t preallocated_end() const;
  void stop();

 private:
  // The end of what is persisted is the I/O engine's, in bytes.
  struct area {
    uint64_t& end_bytes;
    uint64_t reserved_end = 0;

    uint64_t end() const { return end_bytes / AR_PAGE_SIZE; }
    uint64_t tail() const { return std::max(end(), reserved_end); }
  };

  // All of these need `mutex`.
  area& area_of(uint64_t page);
  ar_run reserve(const ar_run& run);
  ar_run reserve_tail(uint32_t pages, uint8_t kind);
  int reserve_reused(uint32_t pages, ar_run* run);
  int persist_locked(ar_page_range range);
  int add_unused(const ar_run& run);
  int take_unused(const ar_run& run);
  int skip_to(area& grown, uint64_t page, bool deallocated);
  int check_used(ar_page_range range);
  int check_unused(const ar_run& run);

  // Finding reusable runs: populate.cc.
  bool compacting() const { return compaction.target != UINT64_MAX; }
  bool start_populating(bool has_enough);
  bool choose_run(uint32_t pages);
  int populate();
  int populate_batch();
  void cache_insert(const ar_run& run);
  void log_populate(const char* what, int result) const;
  void log_compaction_failure(uint32_t pages) const;

  ar_io& io_;
  ar_maps& maps_;
  ar_transactions& transactions_;
  const std::function<int(uint32_t)> written_;

  area data_area_;
  area meta_area_;
  std::map<uint64_t, ar_run> reserved_;  // By their end.
  uint64_t unused_bytes_ = 0;
  uint64_t deallocated_bytes_ = 0;
  uint64_t chain_start_pg_ = 0;

  ar_run_cache cache_;
  struct {
    kiv_co_ref coroutine;
    bool stop = false;
    uint64_t reuse_seq = 0;  // Of the last run that has seen the whole map.
    uint64_t position = 0;
    kiv_co_waitqueue waiters;
    uint32_t waiter_count = 0;
    uint64_t wanted_pages = 0;
  } populate_;

  struct {
    ar_perf_time_stat time;
    uint64_t served = 0;
    uint64_t served_pages = 0;
    uint64_t runs = 0;
    uint64_t runs_skipped = 0;
    uint64_t not_found = 0;
    uint64_t left = 0;
    uint64_t left_pages = 0;
  } stats_;
};

// Allocating needs the write mutex, and gives the first page of the range.
//
// `ar_space_allocate` and `ar_space_allocate_tail` reserve a range and persist it;
// `ar_space_preallocate` and `ar_space_preallocate_notail` only reserve it.
inline int ar_space_allocate(archive* ar, uint32_t pages, uint8_t kind, uint64_t* start) {
  return ar->space->allocate(pages, kind, start);
}
inline int ar_space_allocate_tail(archive* ar, uint32_t pages, uint64_t* start) {
  return ar->space->allocate_tail(pages, start);
}
inline int ar_space_preallocate(archive* ar, uint32_t pages, uint8_t kind, uint64_t* start) {
  return ar->space->preallocate(pages, kind, start);
}
inline int ar_space_preallocate_notail(archive* ar, uint32_t pages, uint64_t* start) {
  return ar->space->preallocate_notail(pages, start);
}

// Exactly a range that was reserved.
inline int ar_space_persist(archive* ar, ar_page_range range) { return ar->space->persist(range); }
// What lies beyond the archive's end is ignored.
inline int ar_space_free(archive* ar, ar_page_range range) { return ar->space->free(range); }
// Takes a range of one kind out of the unused space without reserving it.
inline int ar_reuse(archive* ar, ar_page_range range, bool deallocated) {
  return ar->space->reuse(range, deallocated);
}

// Places stamped pages, which then carry their offsets, and queues them for writing. Takes the
// write mutex itself.
inline int ar_space_alloc_and_write(archive* ar, pagevec& pages, bool preallocate_only,
                                    uint8_t kind) {
  return ar->space->alloc_and_write(pages, preallocate_only, kind);
}

// Moves the archive's end past all reserved ranges, which count as freed until they are persisted:
// so a header knows of them, and a crash does not lose them. Needs the write mutex.
inline int ar_space_cover_reserved_tail(archive* ar) { return ar->space->cover_reserved_tail(); }

// Moves the archive's end to `end`, unless it is there already or behind. What lies between, such
// as the copy of the commit page, counts as freed since that commit: nothing uses it before the
// next one is durable. Nothing is reserved there. A reader may call this too.
inline int ar_space_cover_tail(archive* ar, uint64_t end, bool deallocated = false) {
  return ar->space->cover_tail(end, deallocated);
}

// Pads both areas of object storage to whole objects, as deallocated space.
inline int ar_align_to_object_size(archive* ar) { return ar->space->align_to_object_size(); }

// Where there are volumes, only space behind the present end is used again from now on.
inline void ar_space_start_chain(archive* ar) { ar->space->start_chain(); }

// Starts looking for reusable space in the background, if that may find any.
inline void ar_space_cache_populate(archive* ar) { ar->space->cache_populate(); }
// Forgets that a range is reusable. The caller holds the allocator's mutex.
inline void ar_space_cache_drop(archive* ar, ar_page_range range) { ar->space->cache_drop(range); }

// The end of the data area with all that is reserved.
inline uint64_t ar_preallocated_file_size(const archive* ar) {
  return ar->space->preallocated_end();
}

// Ends the background search, before the unused-space map goes.
inline void ar_allocator_fini(archive* ar) { ar->space->stop(); }

// Waits for a running compaction and gives its result.
int archive_compact_wait(archive* ar);
// A compaction that still runs or is waited for is a fatal report.
void ar_compact_fini(const archive* ar);
