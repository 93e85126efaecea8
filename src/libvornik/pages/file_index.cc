#include "libvornik/pages/file_index.h"

#include <cinttypes>
#include <utility>

#include "libkiv_io/log.h"
#include "libvornik/base/hex.h"
#include "libvornik/pages/cache.h"

void ar_page_table::link(ar_page* page) {
  page->next_in_bucket = std::exchange(buckets_[bucket_of(page->offset)], page);
}

void ar_page_table::insert(ar_page* page) {
  if (++count_ > buckets_.size()) {
    const auto old = std::exchange(buckets_, std::vector<ar_page*>(4 * buckets_.size()));
    for (ar_page* each : old) {
      while (each != nullptr) link(std::exchange(each, each->next_in_bucket));
    }
  }
  link(page);
}

void ar_page_table::erase(ar_page* page) {
  ar_page** at = &buckets_[bucket_of(page->offset)];
  while (*at != page) at = &(*at)->next_in_bucket;
  *at = page->next_in_bucket;
  --count_;
}

std::vector<uint64_t> ar_page_table::offsets(uint64_t from, uint64_t to) const {
  std::vector<uint64_t> found;
  if (from >= to || count_ == 0) return found;
  if ((to - from) / AR_PAGE_SIZE < buckets_.size()) {
    for (uint64_t number = from / AR_PAGE_SIZE; number <= (to - 1) / AR_PAGE_SIZE; ++number) {
      const uint64_t offset = number * AR_PAGE_SIZE;
      if (offset >= from && find(offset) != nullptr) found.push_back(offset);
    }
    return found;
  }
  for (const ar_page* page : buckets_) {
    for (; page != nullptr; page = page->next_in_bucket) {
      if (page->offset >= from && page->offset < to) found.push_back(page->offset);
    }
  }
  return found;
}

namespace {

void leave_map(ar_file_page_index* index) {
  if (std::exchange(index->in_map, false)) {
    index->cache->file_map.by_path.erase({index->path, index->storage});
  }
}

void file_page_index_free(ar_file_page_index* index) {
  KIV_ASSERT(index->refcnt == 0);
  ar_page_cache_invalidate_page_range(index, 0, UINT64_MAX);
  leave_map(index);
  cd_list_del(&index->idle_link);
  delete index;
}

void file_map_shrink(ar_file_map* map) {
  while (map->by_path.size() > ar_file_map::kLimit && !cd_list_empty(&map->idle)) {
    file_page_index_free(kiv_container_of(map->idle.prev, &ar_file_page_index::idle_link));
  }
}

ar_file_page_index* file_page_index_alloc(ar_page_cache* cache, const std::string& storage,
                                          const std::string& path) {
  auto* index = new ar_file_page_index;
  index->cache = cache;
  index->storage = storage;
  index->path = path;
  index->id = ++cache->file_map.last_id;
  index->in_map = !storage.empty();
  if (!index->in_map) return index;
  const bool is_new = cache->file_map.by_path.emplace(std::pair(path, storage), index).second;
  KIV_ASSERT(is_new);
  return index;
}

void invalidate_failed_pages(ar_file_page_index* index) {
  if (index->cache->nr_error == 0) return;
  for (const uint64_t offset : index->pages.offsets(0, UINT64_MAX)) {
    ar_page* page = index->pages.find(offset);
    if (page != nullptr && page->error != 0) ar_page_cache_invalidate_page(page);
  }
}

void invalidate_all_pages(ar_file_page_index* index, const ar_file_commit& actual) {
  const uint64_t removed = ar_page_cache_invalidate_stored(index);
  if (removed == 0) return;
  kiv_log(KIV_LOG_INFO,
          "ar#%u: invalidate cache for '%s': known seq:uuid %" PRIu64 ":%s != actual %" PRIu64
          ":%s, %" PRIu64 " pages removed",
          index->id, index->path.c_str(), index->known.seq, hex_encode(index->known.uuid).c_str(),
          actual.seq, hex_encode(actual.uuid).c_str(), removed);
}

// Trades an index that has left the map for the one that its path has now.
ar_file_page_index* trade(ar_file_page_index* old, const char* words) {
  ar_file_page_index* index = ar_file_page_index_get_for_path(old->cache, old->storage, old->path);
  kiv_log(KIV_LOG_INFO, "ar#%u: %s #%u for '%s'", old->id, words, index->id, old->path.c_str());
  ar_file_page_index_put(old);
  return index;
}

}  // namespace

void ar_file_map_fini(ar_file_map* map) {
  while (!map->by_path.empty()) file_page_index_free(map->by_path.begin()->second);
}

ar_file_page_index* ar_file_map_lookup(ar_page_cache* cache, const std::string& storage,
                                       const std::string& path) {
  const auto found = cache->file_map.by_path.find({path, storage});
  return found == cache->file_map.by_path.end() ? nullptr : found->second;
}

ar_file_page_index* ar_file_page_index_get_for_path(ar_page_cache* cache,
                                                    const std::string& storage,
                                                    const std::string& path) {
  if (ar_file_page_index* index = ar_file_map_lookup(cache, storage, path)) {
    return ar_file_page_index_get(index);
  }
  file_map_shrink(&cache->file_map);
  return file_page_index_alloc(cache, storage, path);
}

ar_file_page_index* ar_file_page_index_get(ar_file_page_index* index) {
  KIV_ASSERT(index->refcnt < INT32_MAX);
  ++index->refcnt;
  cd_list_del_init(&index->idle_link);
  return index;
}

void ar_file_page_index_put(ar_file_page_index* index) {
  if (index == nullptr) return;
  KIV_ASSERT(index->refcnt != 0);
  if (--index->refcnt != 0) return;
  if (!index->in_map) return file_page_index_free(index);
  cd_list_add_tail(&index->idle_link, &index->cache->file_map.idle);
}

ar_file_page_index* ar_file_page_index_invalidate(ar_file_page_index* index,
                                                  const ar_file_commit& actual,
                                                  const ar_file_id& file) {
  if (index->known == ar_file_commit{}) {
    index->known = actual;
    index->file = file;
    return index;
  }

  kiv_log(KIV_LOG_DETAIL,
          "ar#%u: check cache for '%s': known seq %" PRIu64 " uuid %s, actual seq %" PRIu64
          " uuid %s",
          index->id, index->path.c_str(), index->known.seq, hex_encode(index->known.uuid).c_str(),
          actual.seq, hex_encode(actual.uuid).c_str());
  const bool is_shared = index->refcnt > 1;
  if (index->known == actual && (!is_shared || index->file == file)) {
    invalidate_failed_pages(index);
    index->file = file;
    return index;
  }

  if (!is_shared) invalidate_all_pages(index, actual);
  if (!index->in_map) {
    // The pages of the index that took its place may be those of yet another file.
    return ar_file_page_index_invalidate(trade(index, "file_id was replaced by"), actual, file);
  }
  if (is_shared || index->known.uuid != actual.uuid) {
    leave_map(index);
    index = trade(index, "set new file_id");
  }
  index->known = actual;
  index->file = file;
  return index;
}

void ar_file_page_index_check_volumes(ar_file_page_index* index,
                                      std::vector<ar_file_state> volumes) {
  if (index->refcnt == 1 && !index->volumes.empty() && index->volumes != volumes) {
    invalidate_all_pages(index, index->known);
  }
  index->volumes = std::move(volumes);
}
