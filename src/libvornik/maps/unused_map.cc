#include "libvornik/maps/unused_map.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"
#include "libvornik/maps/key_order.h"
#include "libvornik/maps/unused_iterator.h"

namespace {

constexpr int COMMIT_SEQ_AT = 8;
constexpr int RANGE_LENGTH_AT = 16;
constexpr uint32_t DEALLOCATED = 0x80000000;  // Shares its word with the length.
constexpr uint32_t MAX_LENGTH = DEALLOCATED - 1;
constexpr uint32_t DEFAULT_MAX_RANGE_LEN = 0x3FFFFFFF;

// A header's record is a key and a byte for `deleted`.
constexpr size_t DELETED_AT = sizeof(umap_key);
constexpr size_t RECORD_SIZE = DELETED_AT + 1;

umap_ext ondisk2umap_ext(const uint8_t* key, bool deleted) {
  const uint32_t word = load_be32(key + RANGE_LENGTH_AT);
  return {.offset = load_be64(key),
          .length = word & MAX_LENGTH,
          .commit_seq = load_be64(key + COMMIT_SEQ_AT),
          .deleted = deleted,
          .deallocated = (word & DEALLOCATED) != 0};
}

void umap_hdr_ext2ondisk(const umap_ext& ext, uint8_t* record) {
  std::copy_n(umap_ext2ondisk(ext).begin(), DELETED_AT, record);
  record[DELETED_AT] = ext.deleted;
}

umap_ext ondisk_hdr2umap_ext(const uint8_t* record) {
  return ondisk2umap_ext(record, record[DELETED_AT] != 0);
}

// In bytes, a page further out would wrap, and could name one that is in use.
bool is_addressable(const umap_ext& ext) { return ext.offset <= LSM_PAGE_END - ext.length; }

bool is_sound_range(const umap_ext& ext, uint32_t max_ext_len) {
  return ext.length != 0 && ext.length <= max_ext_len && is_addressable(ext);
}

bool check_unused_entry(lsm_kv key, lsm_kv /*value*/, uint32_t max_ext_len) {
  return is_sound_range(lsm_key2umap_ext(key), max_ext_len);
}

bool can_glue(const umap_ext& a, const umap_ext& b) {
  return a.deleted == b.deleted && a.deallocated == b.deallocated && a.commit_seq == b.commit_seq;
}

// `like`, for the pages from `start` up to `end`.
umap_ext with_range(umap_ext like, uint64_t start, uint64_t end) {
  like.offset = start;
  like.length = end - start;
  return like;
}

void lsm_mem_tree_ext_add(lsm_mem_tree& tree, const umap_ext& ext) {
  kiv_trace("%s: archive: %d:(%" PRIu64 "-%" PRIu64 "):%" PRIu64 " len %u", __func__, ext.deleted,
            ext.offset, ext.end(), ext.commit_seq, ext.length);
  const umap_key key = umap_ext2ondisk(ext);
  lsm_mem_tree_add(tree, {key.data(), key.size(), ext.deleted}, {});
}

struct page_range {
  uint64_t start;
  uint64_t end;
};

// Clears the way for `ext`: its like that it touches go, and widen the range that is given back;
// the other records keep only what lies outside it.
page_range umap_mem_tree_prepare(lsm_mem_tree& tree, const umap_ext& ext) {
  page_range glued{ext.offset, ext.end()};
  lsm_mem_node next;
  if (!lsm_mem_tree_lookup_lt(tree, lsm_kv(umap_ext2ondisk(ext)), next)) {
    lsm_mem_node_first(tree, next);
  }
  while (!next.empty()) {
    const lsm_kv key = next.key;
    const umap_ext old = lsm_key2umap_ext(key);
    if (old.offset > ext.end()) break;
    lsm_mem_node_next(next);
    if (old.end() < ext.offset) continue;
    if (can_glue(old, ext)) {
      lsm_mem_tree_del(tree, key);
      glued = {std::min(glued.start, old.offset), std::max(glued.end, old.end())};
    } else if (old.end() > ext.offset && old.offset < ext.end()) {
      lsm_mem_tree_del(tree, key);
      if (old.offset < ext.offset) {
        lsm_mem_tree_ext_add(tree, with_range(old, old.offset, ext.offset));
      }
      if (old.end() > ext.end()) lsm_mem_tree_ext_add(tree, with_range(old, ext.end(), old.end()));
    }
  }
  return glued;
}

void glue_and_insert(lsm_mem_tree& tree, const umap_ext& ext, uint32_t max_ext_len) {
  KIV_ASSERT(max_ext_len != 0);
  if (ext.length == 0) return;
  const page_range glued = umap_mem_tree_prepare(tree, ext);
  for (uint64_t start = glued.start; start < glued.end; start += max_ext_len) {
    lsm_mem_tree_ext_add(tree, with_range(ext, start, std::min(glued.end, start + max_ext_len)));
  }
}

}  // namespace

umap_key umap_ext2ondisk(const umap_ext& ext) {
  KIV_ASSERT(ext.length <= MAX_LENGTH);
  umap_key key;
  store_be64(&key[0], ext.offset);
  store_be64(&key[COMMIT_SEQ_AT], ext.commit_seq);
  store_be32(&key[RANGE_LENGTH_AT], ext.length | (ext.deallocated ? DEALLOCATED : 0));
  return key;
}

umap_ext lsm_key2umap_ext(lsm_kv key) {
  KIV_ASSERT(key.len == sizeof(umap_key));
  return ondisk2umap_ext(key.data, key.deleted);
}

int lsm_umap_key_cmp_fn(lsm_kv a, lsm_kv b) {
  if (a.len == 0 || b.len == 0) return compare_numbers(a.len, b.len);
  const auto end_of = [](lsm_kv key) {
    return load_be64(key.data) + (load_be32(key.data + RANGE_LENGTH_AT) & MAX_LENGTH);
  };
  if (load_be64(a.data) >= end_of(b)) return 1;
  return end_of(a) > load_be64(b.data) ? 0 : -1;
}

lsm_umap::~lsm_umap() { lsm_fini(*this); }

void lsm_umap_init(lsm_umap* map, ar_io* io, lsm_params params) {
  KIV_ASSERT(params.max_ext_len <= MAX_LENGTH);
  if (params.max_ext_len == 0) params.max_ext_len = DEFAULT_MAX_RANGE_LEN;
  params.max_ext_len_limit = MAX_LENGTH;
  params.key_len = sizeof(umap_key);
  params.val_len = 0;
  params.cmp = lsm_umap_key_cmp_fn;
  params.check = check_unused_entry;
  params.merge_fn = lsm_umap_merge;
  lsm_init(*map, io, params);
  lsm_set_merge_thresholds(*map, 0x40000, 8);
  // Its own merges insert the pages that they free, and must not wait for themselves.
  map->mem_limit = UINT32_MAX;
}

std::unique_ptr<lsm_umap> lsm_umap_create(ar_io* io, const lsm_params& params) {
  auto map = std::make_unique<lsm_umap>();
  lsm_umap_init(map.get(), io, params);
  return map;
}

int lsm_umap_add_entry(lsm_umap* map, const umap_ext& ext) {
  KIV_ASSERT(!(ext.deleted && ext.deallocated));
  if (!is_addressable(ext)) {
    lsm_log(*map, KIV_LOG_ERROR, "refused an invalid entry");
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int result = lsm_insert_prepare(*map)) return result;
  {
    // Gluing frees records of c0, on which an iterator that waits for a page may stand.
    const std::lock_guard guard(map->lock);
    glue_and_insert(map->c0, ext, map->format.max_ext_len);
    lsm_level_changed(*map, 0);
  }
  return lsm_insert_finish(*map);
}

int lsm_umap_add(lsm_umap* map, uint64_t start, uint64_t end, bool deallocated) {
  while (start < end) {
    const uint32_t length = std::min<uint64_t>(end - start, map->format.max_ext_len);
    const umap_ext ext{.offset = start,
                       .length = length,
                       .commit_seq = map->commit_seq,
                       .deallocated = deallocated};
    if (const int result = lsm_umap_add_entry(map, ext)) return result;
    start += length;
  }
  return 0;
}

int lsm_umap_del(lsm_umap* map, const umap_ext& range) {
  return lsm_umap_add_entry(map, {.offset = range.offset,
                                  .length = range.length,
                                  .commit_seq = map->commit_seq,
                                  .deleted = true});
}

std::vector<uint8_t> lsm_umap_mem_nodes_save(std::span<const umap_ext> records) {
  std::vector<uint8_t> bytes(get_umap_nodes_ondisk_size(records.size()));
  uint8_t* to = bytes.data();
  for (const umap_ext& ext : records) {
    umap_hdr_ext2ondisk(ext, to);
    to += RECORD_SIZE;
  }
  return bytes;
}

int lsm_umap_mem_tree_read(lsm_umap* map, std::span<const uint8_t> bytes) {
  if (bytes.size() % RECORD_SIZE != 0) {
    lsm_log(*map, KIV_LOG_ERROR, "Invalid umap mem tree size %zu: must be a multiple of %zu",
            bytes.size(), RECORD_SIZE);
    return AR_ERR_CORRUPTED;
  }
  for (size_t at = 0; at < bytes.size(); at += RECORD_SIZE) {
    const umap_ext ext = ondisk_hdr2umap_ext(&bytes[at]);
    if (!is_sound_range(ext, map->format.max_ext_len) || (ext.deleted && ext.deallocated)) {
      lsm_log(*map, KIV_LOG_ERROR, "Invalid umap record %zu in the header", at / RECORD_SIZE);
      return AR_ERR_CORRUPTED;
    }
  }
  for (size_t at = 0; at < bytes.size(); at += RECORD_SIZE) {
    const umap_ext ext = ondisk_hdr2umap_ext(&bytes[at]);
    lsm_log(*map, KIV_LOG_TRACE, "read umap ext %u:(%" PRIu64 ":%u):%" PRIu64, ext.deleted,
            ext.offset, ext.length, ext.commit_seq);
    if (const int result = lsm_umap_add_entry(map, ext)) return result;
  }
  return 0;
}

int lsm_umap_hdr_dump(std::span<const uint8_t> bytes) {
  std::printf("[");
  const char* separator = "";
  for (; bytes.size() >= RECORD_SIZE; bytes = bytes.subspan(RECORD_SIZE), separator = ", ") {
    std::printf(R"(%s{"offset": %)" PRIu64 R"(, "length": %u, "commit_seq": %)" PRIu64
                R"(, "deleted": %u})",
                separator, load_be64(&bytes[0]), load_be32(&bytes[RANGE_LENGTH_AT]),
                load_be64(&bytes[COMMIT_SEQ_AT]), bytes[DELETED_AT]);
  }
  if (!bytes.empty()) {
    std::printf(R"(%s{"error": "not enough data left: %zu available, %zu needed"})", separator,
                bytes.size(), RECORD_SIZE);
  }
  std::printf("]");
  return bytes.empty() ? 0 : AR_ERR_CORRUPTED;
}

void umap_mem_tree_init(lsm_mem_tree* tree, uint32_t max_ext_len) {
  lsm_mem_tree_init(*tree, LSM_MEM_TREE_RB, lsm_umap_key_cmp_fn);
  tree->max_ext_len = max_ext_len;
}

void umap_mem_tree_add(lsm_mem_tree* tree, umap_ext ext) {
  ext.deleted = false;
  glue_and_insert(*tree, ext, tree->max_ext_len);
}

void umap_mem_tree_del(lsm_mem_tree* tree, umap_ext ext) {
  ext.deleted = true;
  glue_and_insert(*tree, ext, tree->max_ext_len);
}

int umap_mem_tree_lookup_ge(const lsm_mem_tree* tree, uint64_t offset, uint64_t range_start,
                            uint64_t range_end, umap_ext* ext) {
  if (offset < range_start || offset >= range_end) return 0;
  lsm_mem_node node;
  bool found = lsm_mem_tree_lookup_ge(*tree, lsm_kv(umap_ext2ondisk({.offset = offset})), node);
  for (; found; found = lsm_mem_node_next(node)) {
    const umap_ext record = lsm_key2umap_ext(node.key);
    if (record.offset >= range_end) break;
    if (record.deleted) continue;
    *ext = with_range(record, std::max(record.offset, offset), std::min(record.end(), range_end));
    return 1;
  }
  return 0;
}
