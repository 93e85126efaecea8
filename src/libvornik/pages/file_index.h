// The cached pages of one archive file, and what is known of the file that they came from. All
// engines on one path of one storage share an index, and it keeps its pages after the last of them
// has gone. Where nobody can tell which storage it is, each engine has its own. Event loop only.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "libkiv_io/list.h"
#include "libvornik/pages/page.h"

// Pages by offset, chained through themselves.
class ar_page_table {
 public:
  ar_page* find(uint64_t offset) const {
    ar_page* page = buckets_[bucket_of(offset)];
    while (page != nullptr && page->offset != offset) page = page->next_in_bucket;
    return page;
  }
  // No page of that offset may be there.
  void insert(ar_page* page);
  void erase(ar_page* page);
  // The offsets of the pages in [from, to), in no order.
  std::vector<uint64_t> offsets(uint64_t from, uint64_t to) const;

 private:
  // Neighbours get neighbouring buckets; the high bits keep strides of a power of two apart.
  size_t bucket_of(uint64_t offset) const {
    const uint64_t number = offset / AR_PAGE_SIZE;
    return (number + ((number >> 8) * 0x9E3779B97F4A7C15 >> 32)) & (buckets_.size() - 1);
  }
  void link(ar_page* page);

  std::vector<ar_page*> buckets_ = std::vector<ar_page*>(8);
  size_t count_ = 0;
};

// What a file holds: a commit of an archive. Two writers that went on from copies of one archive
// give their commits the same numbers, but not the same session.
struct ar_file_commit {
  std::array<uint8_t, 16> uuid{};
  uint64_t seq = 0;
  std::array<uint8_t, 16> session{};

  bool operator==(const ar_file_commit&) const = default;
};

// Tells a local file from all others while it is open. Elsewhere it is zeros.
struct ar_file_id {
  uint64_t device = 0;
  uint64_t inode = 0;

  bool operator==(const ar_file_id&) const = default;
};

// Tells also of a file that nobody has open whether it is still the same, and unchanged.
struct ar_file_state {
  ar_file_id id;
  uint64_t size = 0;
  uint64_t mtime_us = 0;
  uint64_t ctime_us = 0;

  bool operator==(const ar_file_state&) const = default;
};

struct ar_file_page_index {
  ar_page_cache* cache = nullptr;
  std::string storage;  // Empty if it is not known which one.
  std::string path;
  uint32_t id = 0;  // Unique in the cache; the number in "io#" and "ar#" lines.
  uint32_t refcnt = 1;
  bool in_map = true;  // False for an engine's own, and once another file has taken the path.
  // What the pages belong to. Zeros until the first check.
  ar_file_commit known;
  ar_file_id file;
  // As the last one has left them who opened or wrote them.
  std::vector<ar_file_state> volumes;
  ar_page_table pages;
  cd_list idle_link;
};

// The indexes of a cache.
struct ar_file_map {
  // Beyond this many, unreferenced ones are freed.
  static constexpr size_t kLimit = 65536;

  std::map<std::pair<std::string, std::string>, ar_file_page_index*> by_path;  // And storage.
  cd_list idle;
  uint32_t last_id = 0;
};

// Frees all indexes; none may be referenced.
void ar_file_map_fini(ar_file_map* map);
// Null if the path has no index. It takes no reference.
ar_file_page_index* ar_file_map_lookup(ar_page_cache* cache, const std::string& storage,
                                       const std::string& path);

// A reference to the index of the path on this storage (`ar_io_dir::storage`), which is made if
// there is none. For an unknown storage it is always a new one.
ar_file_page_index* ar_file_page_index_get_for_path(ar_page_cache* cache,
                                                    const std::string& storage,
                                                    const std::string& path);
ar_file_page_index* ar_file_page_index_get(ar_file_page_index* index);
// Accepts null.
void ar_file_page_index_put(ar_file_page_index* index);

// Checks the pages against what the file holds now. If it is still the same, only those with an
// error are dropped. Takes the caller's reference and gives one to the index to use from now on,
// without a page of anything else: another index, with another id, if the file is another archive,
// or if other engines may still read what was there before. Those of a file that was replaced by
// its copy do, since whoever writes one of the two knows nothing of the other's readers.
[[nodiscard]] ar_file_page_index* ar_file_page_index_invalidate(ar_file_page_index* index,
                                                                const ar_file_commit& actual,
                                                                const ar_file_id& file = {});

// Says how the volumes look that the next pages will come from. Unless somebody else uses the
// index, the pages that it has are dropped if the volumes were not left like that.
void ar_file_page_index_check_volumes(ar_file_page_index* index,
                                      std::vector<ar_file_state> volumes);

// Says that this commit was written through the index, whose pages are therefore current.
inline void ar_file_page_index_checkpoint(ar_file_page_index* index, const ar_file_commit& commit) {
  index->known = commit;
}
