#include "libvornik/pages/cache.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/per_process.h"
#include "libkiv_io/system.h"
#include "libvornik/error.h"

namespace {

constexpr uint64_t kLeastLimit = 32 << 20;
constexpr uint8_t kFirstDataType = 254;
constexpr int kBalancedAtOnce = 16;
constexpr int kEvictedAtOnce = 9;

// A child of `fork` begins with an empty cache and its parent's settings.
struct GlobalCache {
  explicit GlobalCache(const GlobalCache* parents) {
    if (parents == nullptr || parents->cache == nullptr) return;
    cache = new ar_page_cache;
    cache->size_limit = parents->cache->size_limit;
    cache->free_unused = parents->cache->free_unused;
  }
  ar_page_cache* cache = nullptr;
};
constinit kiv::PerProcess<GlobalCache> global_cache;

void set_state(ar_page* page, ar_page_state state) {
  page->prev_state = std::exchange(page->state, state);
}

uint32_t& lru_count(const ar_page* page) {
  KIV_ASSERT(page->state == PG_ACTIVE || page->state == PG_INACTIVE);
  return page->state == PG_ACTIVE ? page->cache->nr_active : page->cache->nr_inactive;
}

void enter_lru(ar_page* page, ar_page_state state) {
  ar_page_cache* cache = page->cache;
  set_state(page, state);
  ++lru_count(page);
  cd_list_add(&page->cache_link, state == PG_ACTIVE ? &cache->active : &cache->inactive);
  if (page->data != nullptr) cache->lru_bytes += AR_PAGE_SIZE;
  cache->priv_bytes += page->priv_size;
}

void leave_lru(ar_page* page) {
  --lru_count(page);
  cd_list_del_init(&page->cache_link);
  if (page->data != nullptr) page->cache->lru_bytes -= AR_PAGE_SIZE;
  page->cache->priv_bytes -= page->priv_size;
}

void leave_index(ar_page* page) {
  if (!(page->flags & PG_INDEXED)) return;
  std::exchange(page->file_index, nullptr)->pages.erase(page);
  page->flags &= ~PG_INDEXED;
}

// Takes an unreferenced page off the lists and the index.
void ar_page_cache_remove(ar_page* page) {
  leave_lru(page);
  leave_index(page);
  --page->cache->nr_total;
}

void cache_free_page(ar_page* page) {
  ar_page_cache_remove(page);
  ar_page_free(page);
}

// The list must not be empty.
ar_page* oldest(const cd_list& list) { return kiv_container_of(list.prev, &ar_page::cache_link); }

void balance(ar_page_cache* cache) {
  if (cache->nr_active < 4 * uint64_t{cache->nr_inactive}) return;
  for (int i = 0; i < kBalancedAtOnce && cache->nr_active != 0; ++i) {
    ar_page* page = oldest(cache->active);
    leave_lru(page);
    enter_lru(page, PG_INACTIVE);
  }
}

void shrink_to_limit(ar_page_cache* cache) {
  while (cache->lru_bytes + cache->priv_bytes > cache->size_limit &&
         cache->nr_active + cache->nr_inactive != 0) {
    balance(cache);
    for (int i = 0; i < kEvictedAtOnce && cache->nr_inactive != 0; ++i) {
      cache_free_page(oldest(cache->inactive));
    }
  }
}

// A record as it is born, without data.
ar_page* ar_page_init(ar_page_cache* cache) {
  ar_page* page = cache->pool.take_record();
  page->cache = cache;
  return page;
}

}  // namespace

void ar_page_cache_init(ar_page_cache* cache) {
  cache->size_limit = std::max(kiv_phys_memory_size() / 64, kLeastLimit);
}

void ar_page_cache_free(ar_page_cache* cache) {
  if (cache == nullptr) return;
  ar_page_cache_dump(KIV_LOG_DETAIL, cache);
  ar_page_cache_purge(cache);
  KIV_ASSERT(cache->nr_total == 0 && cache->priv_bytes == 0);
  ar_file_map_fini(&cache->file_map);
  delete cache;
}

ar_page_cache* ar_get_global_page_cache() {
  ar_page_cache*& cache = global_cache.get().cache;
  if (cache == nullptr) {
    cache = new ar_page_cache;
    ar_page_cache_init(cache);
  }
  return cache;
}

void ar_reset_global_page_cache() {
  ar_page_cache_free(std::exchange(global_cache.get().cache, nullptr));
}

void ar_set_global_page_cache_limit(uint64_t bytes) {
  ar_get_global_page_cache()->size_limit = bytes;
}

int ar_page_alloc(ar_page_cache* cache, std::span<ar_page*> pages) {
  if (!cache->pool.reserve(pages.size())) {
    std::fill(pages.begin(), pages.end(), nullptr);
    return AR_ERR_NO_MEMORY;
  }
  for (ar_page*& page : pages) {
    page = ar_page_init(cache);
    page->data = cache->pool.take_buffer();
  }
  return 0;
}

ar_page_ref ar_page_alloc_shrinked(ar_page_cache* cache) {
  return ar_page_ref::adopt(ar_page_init(cache));
}

void ar_page_free(ar_page* page) {
  if (page == nullptr) return;
  KIV_ASSERT(page->state != PG_LOCKED && cd_list_empty(&page->cache_link));
  ar_page_cache* cache = page->cache;
  if (page->error != 0) --cache->nr_error;
  if (page->data != nullptr) cache->pool.return_buffer(page->data);
  cache->pool.return_record(page);
}

void ar_page_shrink(ar_page* page) {
  if (page->type != AR_PAGE_DATA && page->type != AR_PAGE_LSM_LEAF) return;
  if (page->data == nullptr) return;
  page->cache->pool.return_buffer(std::exchange(page->data, nullptr));
}

void ar_page_set_error(ar_page* page, int error) {
  if (page->error != 0 || error == 0) return;
  page->error = error;
  ++page->cache->nr_error;
}

void ar_page_cache_add_lru(ar_page* page) {
  if (page->state == PG_NEW) return ar_page_free(page);
  KIV_ASSERT(page->state == PG_LOCKED && !(page->flags & (PG_READING | PG_WRITING)));
  KIV_ASSERT(page->type != AR_PAGE_NONE || page->data != nullptr);
  ar_page_cache* cache = page->cache;
  --cache->nr_locked;

  if (page->attachment) ar_page_shrink(page);
  page->priv_size = page->attachment ? page->attachment->size() : 0;
  const uint8_t type = page->type != AR_PAGE_NONE ? page->type : page->data[1];
  enter_lru(page, type < kFirstDataType ? PG_ACTIVE : PG_INACTIVE);
  if (!(page->flags & PG_INDEXED)) cache_free_page(page);
  shrink_to_limit(cache);
}

ar_page_ref ar_page_cache_lookup(ar_file_page_index* index, uint64_t offset) {
  ar_page* page = index->pages.find(offset);
  if (page != nullptr && page->state != PG_LOCKED) {
    leave_lru(page);
    set_state(page, PG_LOCKED);
    ++page->cache->nr_locked;
  }
  return ar_page_ref(page);
}

void ar_page_cache_invalidate_page(ar_page* page) {
  if (page->refcnt != 0) return leave_index(page);
  cache_free_page(page);
}

uint64_t ar_page_cache_invalidate_page_range(ar_file_page_index* index, uint64_t from,
                                             uint64_t to) {
  // By offset, because an attachment that goes may release, and so evict, other pages.
  const std::vector<uint64_t> offsets = index->pages.offsets(from, to);
  for (const uint64_t offset : offsets) {
    if (ar_page* page = index->pages.find(offset)) ar_page_cache_invalidate_page(page);
  }
  return offsets.size();
}

uint64_t ar_page_cache_invalidate_stored(ar_file_page_index* index, uint64_t from, uint64_t to) {
  uint64_t count = 0;
  for (const uint64_t offset : index->pages.offsets(from, to)) {
    ar_page* page = index->pages.find(offset);
    if (page == nullptr || (page->flags & PG_WRITING)) continue;
    ar_page_cache_invalidate_page(page);
    ++count;
  }
  return count;
}

void ar_page_cache_drop_decoded(std::span<ar_page* const> pages) {
  for (ar_page* page : pages) {
    if ((page->flags & (PG_INDEXED | PG_WRITING)) == PG_INDEXED)
      ar_page_cache_invalidate_page(page);
  }
}

void ar_page_cache_purge(ar_page_cache* cache) {
  while (cache->nr_active + cache->nr_inactive != 0) {
    cache_free_page(oldest(cache->nr_active != 0 ? cache->active : cache->inactive));
  }
}

void ar_page_cache_io_start(ar_file_page_index* index, ar_page* page, bool write) {
  KIV_ASSERT(page->state == PG_NEW && page->offset % AR_PAGE_SIZE == 0);
  if (ar_page* older = index->pages.find(page->offset)) {
    KIV_ASSERT(write);
    ar_page_cache_invalidate_page(older);
  }

  ar_page_cache* cache = page->cache;
  ++cache->nr_total;
  ++cache->nr_locked;
  ++(write ? cache->nr_writing : cache->nr_reading);
  page->prev_state = write ? PG_NEW : PG_WAS_READ;
  page->state = PG_LOCKED;
  page->flags |= PG_INDEXED | (write ? PG_WRITING : PG_READING);
  page->file_index = index;
  index->pages.insert(page);
}

void ar_page_cache_io_done(ar_page* page) {
  KIV_ASSERT(page->flags & (PG_READING | PG_WRITING));
  --(page->flags & PG_WRITING ? page->cache->nr_writing : page->cache->nr_reading);
  page->flags &= ~(PG_READING | PG_WRITING);
}

void ar_page_cache_dump(int level, const ar_page_cache* cache) {
  if (cache == nullptr) return;
  const auto mib = [](uint32_t pages) { return pages >> 8; };
  kiv_log(level, "archive cache: size=%" PRIu64 "MB decommit_limit=0MB free_unused=%s",
          cache->size_limit >> 20, cache->free_unused ? "yes" : "no");
  if (cache->nr_total != 0 || cache->priv_bytes != 0) {
    kiv_log(level,
            "archive cache:  total (%u/%" PRIu64
            "MB) == active (%u/%uMB) + inactive (%u/%uMB) + decommit (0/0MB) + locked (%u/%uMB) + "
            "priv (%" PRIu64 "MB) <= limit (%" PRIu64 "MB)",
            cache->nr_total, cache->lru_bytes >> 20, cache->nr_active, mib(cache->nr_active),
            cache->nr_inactive, mib(cache->nr_inactive), cache->nr_locked, mib(cache->nr_locked),
            cache->priv_bytes >> 20, cache->size_limit >> 20);
  }
  if (cache->nr_locked != 0 || cache->nr_error != 0) {
    const uint32_t user = cache->nr_locked - cache->nr_reading - cache->nr_writing;
    kiv_log(level,
            "archive cache: locked (%u/%uMB) == user (%u/%uMB) + rd (%u/%uMB) + wr (%u/%uMB), "
            "error (%u/%uMB)",
            cache->nr_locked, mib(cache->nr_locked), user, mib(user), cache->nr_reading,
            mib(cache->nr_reading), cache->nr_writing, mib(cache->nr_writing), cache->nr_error,
            mib(cache->nr_error));
  }
  if (const auto free = static_cast<uint32_t>(cache->pool.free_pages())) {
    kiv_log(level, "archive cache: pool free (%u/%uMB) decommitted (0/0MB)", free, mib(free));
  }
  kiv_log(level, "archive cache: page decommit not supported");
}
