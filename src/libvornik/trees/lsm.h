// A log-structured merge tree: an ordered map that outgrows memory (docs/index-trees.md).
//
// Entries go into level 0, "c0". When that is full it becomes level 1, the frozen tree, and a
// coroutine merges it into the trees that levels 2 and up have in the archive (merge.h). Readers
// see all levels as one, where the lowest level wins (iterator.h). What lasts is the superblock,
// which the owner stores, and the nodes that it names.
//
// Everything runs in a coroutine on the event loop and gives 0 or an archive code. Merges write
// pages at any time: the owner keeps them apart from its syncs.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "libkiv_io/locks.h"
#include "libkiv_io/log.h"
#include "libkiv_io/waits.h"
#include "libvornik/base/time_stat.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/packing/entries.h"
#include "libvornik/packing/superblock.h"

struct lsm;
struct lsm_golomb;

// The read flags and the write class of the trees' pages.
inline constexpr uint8_t LSM_IO_CLASS = 3;

// How a tree gets and gives up space, in pages. Each may wait, and `free` may add to another tree.
// Without them a tree appends and punches holes.
struct lsm_space_hooks {
  // Finds a place for the pages and queues them with `pagevec_write`.
  std::function<int(pagevec& pages)> alloc_and_write;
  // One whole range of `alloc_and_write` has become part of the tree.
  std::function<int(uint64_t page, uint32_t count)> persist;
  std::function<int(uint64_t page, uint32_t count)> free;
  // Told the result of every merge that has begun to write; gives the final one.
  std::function<int(int result)> merge_fini;
};

// Each may wait for the key, and gives a length or, as without the key, an archive code.
struct lsm_cipher {
  // How many bytes encryption adds at most, up to 255. Needed whenever `decrypt` is there.
  std::function<int()> overhead;
  // `to` has room for the overhead. Without it the tree is written in the clear.
  std::function<int(uint8_t* to, std::span<const uint8_t> from)> encrypt;
  // `to` is as long as `from`.
  std::function<int(uint8_t* to, std::span<const uint8_t> from)> decrypt;
};

using lsm_merge_fn = int (*)(lsm& tree, int from, int to);
// A number of 40 bits that never descends while the keys ascend.
using lsm_filter_value_fn = uint64_t (*)(lsm_kv key);

struct lsm_params {
  std::string name;           // For log lines.
  uint8_t id = 0;             // A letter that every node carries.
  uint32_t nr_max_ctree = 0;  // 3 to 12 levels; 0 is 12.
  uint32_t key_len = 0;       // 0: keys and values of any length.
  uint32_t val_len = 0;
  uint32_t max_ext_len = 0;  // The map's own; the superblock keeps it.
  // Unless 0, a superblock's `max_ext_len` must be between 1 and this.
  uint32_t max_ext_len_limit = 0;
  lsm_cmp_fn cmp = nullptr;                    // Null is byte order, which is the fastest.
  bool head_decides = false;                   // As in `lsm_order`.
  lsm_check_fn check = nullptr;                // Asked of what is read, and of what is inserted.
  lsm_filter_value_fn filter_value = nullptr;  // With one, the levels have filters (filters.h).
  lsm_merge_fn merge_fn = nullptr;             // Null is `lsm_merge_default`.
  lsm_space_hooks space;
};

struct lsm_level : lsm_ctree {
  ar_page_ref root_page;   // Once somebody has asked for it.
  uint64_t threshold = 0;  // The size from which the level is merged into the next.
  uint64_t version = 0;    // The tree's `version` at the level's last change.
  uint32_t depth = 0;      // The most nodes from the root to a leaf that a look-up has met.
  bool merging = false;    // A merge that covers it is queued or running.
  kiv_co_waitqueue waitq;  // For the end of that.
};

// Pages that were decoded.
struct lsm_rd_stats {
  uint64_t rd_leaf = 0;
  uint64_t rd_dir = 0;
  uint64_t rd_ra = 0;  // Those of them that were read ahead.
};

// A map may derive from it; if it has a merge of its own, its destructor calls `lsm_fini`.
struct lsm {
  lsm();  // `lsm_init` comes next.
  lsm(ar_io* engine, const lsm_params& params);
  lsm(const lsm&) = delete;
  lsm& operator=(const lsm&) = delete;
  virtual ~lsm();  // Does `lsm_fini`.

  ar_io* io = nullptr;  // Outlives the tree; its `id` is the number in log lines.
  std::string name;
  uint8_t id = 0;
  lsm_entry_format format;
  uint32_t max_ext_len_limit = 0;
  lsm_merge_fn merge_fn = nullptr;
  lsm_space_hooks space;
  lsm_cipher cipher;
  bool encrypts_c0 = false;  // The superblock may hold c0 although nodes are encrypted.
  bool has_key = false;      // The cipher has once told its overhead.

  // The first failure of a merge, a clean or an insertion's decryption. It refuses all later ones.
  int error = 0;
  bool unpersisted = false;  // That failure has left a level with pages that are not its own.
  uint8_t sb_version = 0;    // Of the superblock that was read.
  uint32_t seq = 0;          // Every merge takes the next.
  uint64_t version = 0;      // Grows with every change of a level.

  lsm_mem_tree c0;
  lsm_mem_tree frozen;
  std::optional<lsm_packed_c0> encrypted_c0;  // Read, and not decrypted yet; c0 is empty then.
  std::array<lsm_level, LSM_MAX_LEVELS> levels;
  int nr_ctree = 3;  // The levels in use, 0 and 1 included. It never shrinks.
  int nr_max_ctree = LSM_MAX_LEVELS;
  std::unique_ptr<lsm_golomb> golomb;  // Null without filters.

  uint32_t mem_limit = 0;  // With so many bytes in c0, insertions wait for level 2's merge.
  uint32_t automerge_suspended = 0;
  bool aborting = false;
  uint32_t pending_iters = 0;

  // Held for writing while a level changes, and for reading during each call of an iterator.
  kiv_co_rwlock lock;
  // Held, before `lock`, while a merge installs its tree and settles its space. The owner holds it
  // from `lsm_sb_create` until the superblock is stored.
  kiv_co_mutex merge_mutex;

  ar_perf_time_stat throttle_stat;
  ar_perf_time_stat merge_stat;
  lsm_rd_stats rd_stats;
  uint64_t wr_pages = 0;
};

// Logs a line behind "lsm#1: name ". `text` is a literal.
#define lsm_log(tree, level, text, ...) \
  kiv_log(level, "lsm#%u: %s " text, (tree).io->id, (tree).name.c_str() __VA_OPT__(, ) __VA_ARGS__)

// The life of a tree.

void lsm_init(lsm& tree, ar_io* io, const lsm_params& params);
inline std::unique_ptr<lsm> lsm_create(ar_io* io, const lsm_params& params) {
  return std::make_unique<lsm>(io, params);
}
// Aborts the merges, waits for them and lets go of all pages. An iterator that is still there is a
// fatal report. Safe twice.
void lsm_fini(lsm& tree);
inline void lsm_free(std::unique_ptr<lsm>& tree) { tree.reset(); }

void lsm_set_cipher(lsm& tree, lsm_cipher cipher, bool encrypts_c0);
// For a tree that holds nothing yet, not even a deletion marker.
void lsm_set_order(lsm& tree, lsm_order order, lsm_check_fn check);
// Levels 0 and 1 get `base`, each further one `factor` times more, and `mem_limit` four times
// `base`. At first 1 MiB and 2.
void lsm_set_merge_thresholds(lsm& tree, uint32_t base, uint32_t factor);
// Insertions start no merges between the two. They nest.
inline void lsm_automerge_suspend(lsm& tree) { ++tree.automerge_suspended; }
void lsm_automerge_resume(lsm& tree);

// Changing it. A key or value of an impossible length is a fatal report, and an entry that the
// map's check refuses is AR_ERR_INVALID_PARAMS.

int lsm_add(lsm& tree, lsm_kv key, lsm_kv value);
// Inserts a deletion marker.
int lsm_del(lsm& tree, lsm_kv key);

// The three steps of an insertion, for a map that edits c0 itself. The first gives the stored
// error, decrypts c0 and throttles. The second needs `lock` held for writing, never waits, and
// takes `key.deleted` as it is. The third, without the lock, starts the merges that are due.
int lsm_insert_prepare(lsm& tree);
void lsm_insert_locked(lsm& tree, lsm_kv key, lsm_kv value);
int lsm_insert_finish(lsm& tree);

// Waits for the running merges, empties the tree and frees all its pages.
int lsm_clean(lsm& tree);
// 1 if a live entry is visible, else 0; or an error.
int lsm_non_empty(lsm& tree);

// Saving and loading.

// Waits until the frozen tree is written, and has c0 written too unless the superblock can hold
// it. Gives the stored error.
int lsm_flush(lsm& tree);
// After `lsm_flush`. It fails while the frozen tree holds entries, which no superblock has room
// for, and after `persist` has failed: with the stored error, else AR_ERR_INTERNAL. It waits only
// for the cipher.
int lsm_sb_create(lsm& tree, std::vector<uint8_t>& bytes);
// Into a new tree, which stays new after a failure. An encrypted c0 is kept as it is.
int lsm_sb_read(lsm& tree, std::span<const uint8_t> bytes);
// Decrypts such a c0, if there is one. Insertions and look-ups do it first.
int lsm_delayed_decrypt(lsm& tree);

// Figures.

// Size and number of entries, without what is in memory.
uint64_t lsm_get_tree_sz(const lsm& tree);
uint64_t lsm_get_tree_nr(const lsm& tree);

inline lsm_rd_stats* lsm_get_rd_stats(lsm& tree) { return &tree.rd_stats; }
inline uint64_t* lsm_get_wr_stats(lsm& tree) { return &tree.wr_pages; }
void lsm_stats_dump(int log_level, const lsm& tree);
void lsm_rd_stats_dump(int log_level, const lsm& tree);
void lsm_dump_ctrees(int log_level, const lsm& tree, const char* prefix);

// For cursors and merges.

// Keeps `result` as the tree's error if it is the first failure, and gives it back.
inline int lsm_store_error(lsm& tree, int result) {
  if (tree.error == 0) tree.error = result;
  return result;
}
// Makes the level's cursors stale.
inline void lsm_level_changed(lsm& tree, int level) { tree.levels[level].version = ++tree.version; }
// Gives a level from 2 on its tree, or empties level 1. `lock` is held for writing.
void lsm_set_root(lsm& tree, int level, const lsm_ctree& ctree);
// The root page of a level from 2 on, whose read may only have begun; none if the level is empty.
ar_page_ref lsm_get_root(lsm& tree, int level);
// The hooks, or what stands in for them.
int lsm_space_alloc_and_write(lsm& tree, pagevec& pages);
int lsm_space_persist(lsm& tree, uint64_t page, uint32_t count);
int lsm_space_free(lsm& tree, uint64_t page, uint32_t count);
