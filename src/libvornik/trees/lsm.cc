#include "libvornik/trees/lsm.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libvornik/trees/filters.h"
#include "libvornik/trees/iterator.h"
#include "libvornik/trees/merge.h"

namespace {

// A c0 of up to so many bytes travels in the superblock.
constexpr uint32_t kSuperblockC0Bytes = 16384;

bool has_possible_lengths(const lsm_entry_format& format, lsm_kv key, lsm_kv value) {
  if (key.len == 0 || key.len > LSM_MAX_KV_LEN || value.len > LSM_MAX_KV_LEN) return false;
  return format.key_len == 0 ||
         (key.len == format.key_len && value.len == (key.deleted ? 0 : format.val_len));
}

int insert(lsm& tree, lsm_kv key, lsm_kv value) {
  const lsm_entry_format& format = tree.format;
  KIV_ASSERT(has_possible_lengths(format, key, value));
  // Stored, it would make its whole node unreadable.
  if (format.check && !format.check(key, value, format.max_ext_len)) {
    lsm_log(tree, KIV_LOG_ERROR, "refused an invalid entry");
    return AR_ERR_INVALID_PARAMS;
  }
  if (int error = lsm_insert_prepare(tree)) return error;
  {
    std::lock_guard writing(tree.lock);
    lsm_insert_locked(tree, key, value);
  }
  return lsm_insert_finish(tree);
}

void empty_memory_level(lsm& tree, int level) {
  lsm_mem_tree_free(level == 0 ? tree.c0 : tree.frozen);
  lsm_level_changed(tree, level);
}

int list_nodes(lsm& tree, lsm_nodes& nodes) {
  lsm_iter iter;
  lsm_iter_init_ex(tree, iter, 0, tree.nr_ctree - 1, false, &nodes);
  int found = lsm_lookup_ge(iter, {});
  while (found > 0) found = lsm_lookup_next(iter);
  return found;
}

// The nodes are freed only when no level names them any more.
int clean(lsm& tree, int /*from*/, int /*to*/) {
  if (tree.error) return tree.error;
  lsm_merge_state old;
  if (int error = list_nodes(tree, old.visited)) return lsm_store_error(tree, error);

  std::lock_guard installing(tree.merge_mutex);
  {
    std::lock_guard writing(tree.lock);
    if (int error = lsm_golomb_clean(tree)) return lsm_store_error(tree, error);
    const lsm_ctree none{.seq = ++tree.seq};
    for (int level = 1; level < tree.nr_ctree; ++level) lsm_set_root(tree, level, none);
    empty_memory_level(tree, 0);
  }
  return lsm_store_error(tree, lsm_merge_free_visited_nodes(tree, old));
}

uint64_t sum_of_levels(const lsm& tree, uint64_t lsm_ctree::*field) {
  uint64_t sum = 0;
  for (const lsm_level& level : tree.levels) sum += level.*field;
  return sum;
}

void dump_time(int log_level, const lsm& tree, const char* what, const ar_perf_time_stat& stat) {
  const std::string text = ar_perf_time_stat_dump(&stat);
  if (!text.empty()) lsm_log(tree, log_level, "%s: %s", what, text.c_str());
}

}  // namespace

lsm::lsm() = default;
lsm::lsm(ar_io* engine, const lsm_params& params) { lsm_init(*this, engine, params); }
lsm::~lsm() { lsm_fini(*this); }

void lsm_init(lsm& tree, ar_io* io, const lsm_params& params) {
  KIV_ASSERT(tree.io == nullptr && params.nr_max_ctree <= LSM_MAX_LEVELS);
  tree.nr_max_ctree = params.nr_max_ctree ? static_cast<int>(params.nr_max_ctree) : LSM_MAX_LEVELS;
  KIV_ASSERT(tree.nr_max_ctree > LSM_FIRST_DISK_LEVEL);
  tree.io = io;
  tree.name = params.name;
  tree.id = params.id;
  tree.format.key_len = params.key_len;
  tree.format.val_len = params.val_len;
  tree.format.max_ext_len = params.max_ext_len;
  tree.max_ext_len_limit = params.max_ext_len_limit;
  tree.merge_fn = params.merge_fn ? params.merge_fn : lsm_merge_default;
  tree.space = params.space;
  lsm_set_order(tree, {params.cmp, params.head_decides}, params.check);
  lsm_set_merge_thresholds(tree, 1 << 20, 2);
  if (params.filter_value) lsm_golomb_alloc(tree, params.filter_value);
}

void lsm_fini(lsm& tree) {
  lsm_merge_abort(tree);
  KIV_ASSERT(!kiv_co_is_read_locked(tree.lock));
  if (tree.pending_iters != 0) {
    lsm_log(tree, KIV_LOG_ERROR, "lsm %s: %d pending iterators on lsm fini", tree.name.c_str(),
            tree.pending_iters);
    kiv_bug();
  }
  lsm_mem_tree_free(tree.c0);
  lsm_mem_tree_free(tree.frozen);
  for (lsm_level& level : tree.levels) level.root_page.reset();
  lsm_golomb_free(tree);
  tree.encrypted_c0.reset();
}

void lsm_set_cipher(lsm& tree, lsm_cipher cipher, bool encrypts_c0) {
  tree.cipher = std::move(cipher);
  tree.encrypts_c0 = encrypts_c0;
  tree.has_key = false;
}

void lsm_set_order(lsm& tree, lsm_order order, lsm_check_fn check) {
  KIV_ASSERT(tree.c0.count == 0 && tree.frozen.count == 0 && !tree.encrypted_c0);
  KIV_ASSERT(lsm_get_tree_sz(tree) == 0);
  tree.format.order = order;
  tree.format.check = check;
  for (lsm_mem_tree* entries : {&tree.c0, &tree.frozen}) {
    lsm_mem_tree_init(*entries, LSM_MEM_TREE_RB, order);
    entries->max_ext_len = tree.format.max_ext_len;
  }
}

void lsm_set_merge_thresholds(lsm& tree, uint32_t base, uint32_t factor) {
  tree.levels[0].threshold = tree.levels[1].threshold = base;
  for (int level = LSM_FIRST_DISK_LEVEL; level < LSM_MAX_LEVELS; ++level) {
    tree.levels[level].threshold = tree.levels[level - 1].threshold * factor;
  }
  tree.mem_limit = 4 * base;
}

void lsm_automerge_resume(lsm& tree) {
  KIV_ASSERT(tree.automerge_suspended != 0);
  --tree.automerge_suspended;
}

int lsm_add(lsm& tree, lsm_kv key, lsm_kv value) {
  return insert(tree, {key.data, key.len, false}, value);
}

int lsm_del(lsm& tree, lsm_kv key) { return insert(tree, {key.data, key.len, true}, {}); }

int lsm_insert_prepare(lsm& tree) {
  if (tree.error) return tree.error;
  if (int error = lsm_delayed_decrypt(tree)) return lsm_store_error(tree, error);
  if (tree.c0.bytes >= tree.mem_limit && tree.levels[LSM_FIRST_DISK_LEVEL].merging) {
    ar_timed_scope timed(tree.throttle_stat);
    return lsm_merge_wait(tree, LSM_FIRST_DISK_LEVEL);
  }
  return 0;
}

void lsm_insert_locked(lsm& tree, lsm_kv key, lsm_kv value) {
  KIV_ASSERT(kiv_co_is_write_locked(tree.lock) && has_possible_lengths(tree.format, key, value));
  lsm_mem_tree_add(tree.c0, key, value);
  lsm_level_changed(tree, 0);
}

int lsm_insert_finish(lsm& tree) {
  if (tree.error || tree.automerge_suspended != 0) return tree.error;
  do {
    const int level = lsm_need_merge(tree);
    if (level < 0) break;
    lsm_merge_async(tree, level);
  } while (tree.c0.bytes >= tree.mem_limit);
  return 0;
}

int lsm_clean(lsm& tree) {
  // As a merge of all levels it waits for the others, and none starts meanwhile.
  lsm_merge_async_with(tree, 0, tree.nr_max_ctree - 1, clean);
  return lsm_merge_wait(tree, 0);
}

int lsm_non_empty(lsm& tree) {
  lsm_iter iter(tree);
  return lsm_lookup_ge(iter, {});
}

int lsm_flush(lsm& tree) {
  const bool stays =
      tree.c0.bytes <= kSuperblockC0Bytes && (!tree.cipher.encrypt || tree.encrypts_c0);
  return stays ? lsm_merge_wait(tree, 0) : lsm_merge(tree, 0);
}

uint64_t lsm_get_tree_sz(const lsm& tree) { return sum_of_levels(tree, &lsm_ctree::size); }
uint64_t lsm_get_tree_nr(const lsm& tree) { return sum_of_levels(tree, &lsm_ctree::count); }

void lsm_stats_dump(int log_level, const lsm& tree) {
  if (tree.wr_pages != 0) lsm_log(tree, log_level, "writes: %" PRIu64 " pgs", tree.wr_pages);
  dump_time(log_level, tree, "merges", tree.merge_stat);
  dump_time(log_level, tree, "throttles", tree.throttle_stat);
}

void lsm_rd_stats_dump(int log_level, const lsm& tree) {
  const lsm_rd_stats& read = tree.rd_stats;
  if (read.rd_dir == 0 && read.rd_leaf == 0) return;
  lsm_log(tree, log_level, "reads: dir=%" PRIu64 " leaf=%" PRIu64 " ra=%" PRIu64 " (%.2f%%) pgs",
          read.rd_dir, read.rd_leaf, read.rd_ra, 100.0 * read.rd_ra / (read.rd_dir + read.rd_leaf));
}

void lsm_dump_ctrees(int log_level, const lsm& tree, const char* prefix) {
  if (kiv_log_quiet(log_level)) return;
  std::string line = kiv_format("%s 0:%u", prefix, tree.c0.bytes);
  for (int level = LSM_FIRST_DISK_LEVEL; level < tree.nr_ctree; ++level) {
    line += kiv_format(" %d:%" PRIu64, level, tree.levels[level].size);
  }
  kiv_log(log_level, "%s", line.c_str());
}

void lsm_set_root(lsm& tree, int level, const lsm_ctree& ctree) {
  KIV_ASSERT(level >= 1 && level < LSM_MAX_LEVELS && level <= tree.nr_ctree);
  if (level == 1) {
    KIV_ASSERT(ctree.root == LSM_NO_ROOT);
    return empty_memory_level(tree, 1);
  }
  static_cast<lsm_ctree&>(tree.levels[level]) = ctree;
  tree.levels[level].root_page.reset();
  tree.levels[level].depth = 0;
  tree.nr_ctree = std::max(tree.nr_ctree, level + 1);
  lsm_level_changed(tree, level);
}

ar_page_ref lsm_get_root(lsm& tree, int number) {
  KIV_ASSERT(number >= LSM_FIRST_DISK_LEVEL && number < LSM_MAX_LEVELS);
  lsm_level& level = tree.levels[number];
  // A read that failed is asked for again, since the cache may have dropped that page by now.
  if (level.root != LSM_NO_ROOT && (!level.root_page || level.root_page->error)) {
    level.root_page = ar_page_read_async(tree.io, level.root, LSM_IO_CLASS);
  }
  return level.root_page;
}

int lsm_space_alloc_and_write(lsm& tree, pagevec& pages) {
  if (tree.space.alloc_and_write) return tree.space.alloc_and_write(pages);
  const uint64_t offset = tree.io->allocated_size;
  tree.io->allocated_size += uint64_t{pages.size()} * AR_PAGE_SIZE;
  return pagevec_write(&pages, offset, LSM_IO_CLASS);
}

int lsm_space_persist(lsm& tree, uint64_t page, uint32_t count) {
  return tree.space.persist ? tree.space.persist(page, count) : 0;
}

int lsm_space_free(lsm& tree, uint64_t page, uint32_t count) {
  if (tree.space.free) return tree.space.free(page, count);
  const uint64_t offset = page * AR_PAGE_SIZE;
  const uint64_t length = uint64_t{count} * AR_PAGE_SIZE;
  ar_page_cache_invalidate_page_range(tree.io->file_index, offset, offset + length);
  // A storage that cannot punch only keeps more than it needs.
  ar_io_punch_hole(tree.io, length, offset, nullptr);
  return 0;
}
