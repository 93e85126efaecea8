// The page cache: it owns every page, finds pages by file and offset, and keeps the unreferenced
// ones within a limit. Data pages go first, so that a stream does not push the trees out. It does
// no I/O and never waits. Event loop only.
#pragma once

#include <cstdint>
#include <span>

#include "libkiv_io/list.h"
#include "libvornik/pages/file_index.h"
#include "libvornik/pages/page.h"
#include "libvornik/pages/pool.h"

struct ar_page_cache {
  uint32_t nr_active = 0;
  uint32_t nr_inactive = 0;
  uint32_t nr_locked = 0;
  uint32_t nr_reading = 0;
  uint32_t nr_writing = 0;
  uint32_t nr_error = 0;
  uint32_t nr_total = 0;  // Locked or not; new pages are not in the cache yet.

  // For the archives: whether space that they give up also loses its pages here.
  bool free_unused = true;

  uint64_t lru_bytes = 0;   // The buffers of unreferenced pages.
  uint64_t priv_bytes = 0;  // Their attachments, and what `ar_page_cache_account_priv` was told.
  uint64_t size_limit = 0;  // For the sum of the two; applied whenever a page is released.

  cd_list active;  // Newest first, both.
  cd_list inactive;
  ar_file_map file_map;
  ar_mempool pool;
};

// Gives a new cache its limit: a 64th of the machine's memory, at least 32 MiB.
void ar_page_cache_init(ar_page_cache* cache);
// Ends a cache made with `new`, or nothing for null. A page or an index that is still referenced
// is a fatal report.
void ar_page_cache_free(ar_page_cache* cache);

// The cache of all engines, made at its first use.
ar_page_cache* ar_get_global_page_cache();
// Frees it, while no engine exists.
void ar_reset_global_page_cache();
void ar_set_global_page_cache_limit(uint64_t bytes);

// New pages. Each has one reference, no offset and whatever bytes its buffer held: touching
// them is left to whoever fills the page.

// 0, or AR_ERR_NO_MEMORY with `pages` all null.
int ar_page_alloc(ar_page_cache* cache, std::span<ar_page*> pages);
// A page without data, to carry an error or an attachment.
ar_page_ref ar_page_alloc_shrinked(ar_page_cache* cache);
// Gives a page that is not in the cache back to the pool; the last `ar_page_put` does that too.
void ar_page_free(ar_page* page);
// Takes the buffer from a page of data or of a tree's leaf.
void ar_page_shrink(ar_page* page);
constexpr bool ar_page_decommit_supported() { return false; }

// Finding and dropping.

inline bool ar_page_cache_present(const ar_file_page_index* index, uint64_t offset) {
  return index->pages.find(offset) != nullptr;
}
// None if it is not there. The page may still be under I/O, and may carry an error.
ar_page_ref ar_page_cache_lookup(ar_file_page_index* index, uint64_t offset);

// The page is found no more. Those who hold it keep it, and it is freed when they have done.
void ar_page_cache_invalidate_page(ar_page* page);
// The same for the pages with `from` <= offset < `to`; gives their number.
uint64_t ar_page_cache_invalidate_page_range(ar_file_page_index* index, uint64_t from, uint64_t to);
// The same, but for those that are still to be written, of which the storage has no copy yet.
uint64_t ar_page_cache_invalidate_stored(ar_file_page_index* index, uint64_t from = 0,
                                         uint64_t to = UINT64_MAX);
// The same for referenced pages whose bytes have been decoded, and now only take room. One that
// waits to be written is the only copy, though.
void ar_page_cache_drop_decoded(std::span<ar_page* const> pages);
// Marks a referenced page that an engine uses although it is damaged. Nobody else may find it, or
// what is decoded from it.
inline void ar_page_set_damaged(ar_page* page) {
  page->flags |= PG_DAMAGED;
  ar_page_cache_invalidate_page(page);
}
// Frees all unreferenced pages.
void ar_page_cache_purge(ar_page_cache* cache);

// Counts memory held elsewhere against the limit. What was added has to be taken off again.
inline void ar_page_cache_account_priv(ar_page_cache* cache, int64_t bytes) {
  cache->priv_bytes += static_cast<uint64_t>(bytes);
}

// Accepts null.
void ar_page_cache_dump(int level, const ar_page_cache* cache);

// For the engine.

// Enters a new page that has its offset. A write takes the place of the page that was there.
void ar_page_cache_io_start(ar_file_page_index* index, ar_page* page, bool write);
void ar_page_cache_io_done(ar_page* page);
