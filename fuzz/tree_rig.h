// What the fuzzers of the index trees share: every kind of map, on a file in memory.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "input.h"
#include "libkiv_io/process.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/maps/unused_iterator.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/iterator.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/validate.h"

// Whatever the bytes are, nothing but this failure may come of them.
inline int Sound(int result) {
  if (result < 0 && result != AR_ERR_CORRUPTED) std::abort();
  return result;
}

struct MemoryFile : ar_io_file {
  MemoryFile() {
    process = kiv_current_process();
    path = "memory";
    ops.get_file_size = [](ar_io_file*, uint64_t* size, ar_error*) { return *size = 0, 0; };
    ops.pread = [](ar_io_file* file, void* to, uint32_t length, uint64_t offset, ar_error*) {
      const std::vector<uint8_t>& bytes = static_cast<MemoryFile*>(file)->bytes;
      if (offset >= bytes.size()) return 0;
      const auto count = static_cast<int>(std::min<uint64_t>(length, bytes.size() - offset));
      std::copy_n(&bytes[offset], count, static_cast<uint8_t*>(to));
      return count;
    };
    ops.pwrite = [](ar_io_file* file, uint8_t, const void* from, uint32_t length, uint64_t offset,
                    ar_error*) {
      std::vector<uint8_t>& bytes = static_cast<MemoryFile*>(file)->bytes;
      bytes.resize(std::max<uint64_t>(bytes.size(), offset + length));
      std::copy_n(static_cast<const uint8_t*>(from), length, &bytes[offset]);
      return static_cast<int>(length);
    };
    ops.sync = [](ar_io_file*, uint32_t, ar_error*) { return 0; };
    ops.close = [](ar_io_file*, ar_error*) { return 0; };
  }

  std::vector<uint8_t> bytes;
};

enum class MapKind {
  kKeys,
  kPaths,
  kNames,
  kData,
  kLinks,
  kSegments,
  kDedup,
  kUnused,
  kNotary,
  kMaxValue = kNotary
};

class TreeRig {
 public:
  explicit TreeRig(MapKind kind) : kind_(kind) {
    if (ar_io_set_file(&io_, AR_MODE_REWRITE, &file_) != 0) std::abort();
    tree_ = Make({.name = "fuzz", .id = 'F', .space = {.free = [](auto, auto) { return 0; }}});
    const auto unchanged = [](uint8_t* to, std::span<const uint8_t> from) {
      return static_cast<int>(std::copy(from.begin(), from.end(), to) - to);
    };
    lsm_set_cipher(*tree_, {.overhead = [] { return 0; }, .decrypt = unchanged}, true);
  }
  ~TreeRig() {
    tree_.reset();
    ar_io_fini(&io_, nullptr);
    ar_page_cache_purge(io_.cache);
  }

  lsm& tree() { return *tree_; }

  // Appends pages whose checksums are right, and gives their offset.
  uint64_t Write(uint8_t type, const std::vector<uint8_t>& bytes) {
    pagevec pages(&io_);
    if (pagevec_from_buf(&pages, type, bytes.data(), bytes.size()) != 0) std::abort();
    const uint64_t offset = io_.allocated_size;
    if (lsm_space_alloc_and_write(*tree_, pages) != 0) std::abort();
    return offset;
  }

  // Reads the tree in every way, and merges it. What a merge has written must be sound.
  void Exercise() {
    Walk();
    Validate();
    if (Sound(lsm_merge_all(*tree_)) < 0) return;
    Walk();
    // A damaged record may have given a filter to a level that is not in use.
    tree_->nr_ctree = tree_->nr_max_ctree;
    if (kind_ == MapKind::kUnused || Sound(lsm_merge_rewrite(*tree_)) < 0) return;
    // A c0 that cannot be unpacked takes no part in merges: it stays, and so does the finding.
    if ((Validate() != 0) != tree_->encrypted_c0.has_value()) std::abort();
  }

 private:
  std::unique_ptr<lsm> Make(const lsm_params& params) {
    switch (kind_) {
      case MapKind::kKeys:
        return lsm_create(&io_, params);
      case MapKind::kPaths:
        return lsm_name_map_create(&io_, params, false);
      case MapKind::kNames:
        return lsm_name_map_create(&io_, params, true);
      case MapKind::kData:
        return lsm_dmap_create(&io_, params);
      case MapKind::kLinks:
        return lsm_nlink_map_create(&io_, params);
      case MapKind::kSegments:
        return lsm_segment_map_create(&io_, params);
      case MapKind::kDedup:
        return dedup_map_create(&io_, params);
      case MapKind::kUnused:
        return lsm_umap_create(&io_, params);
      case MapKind::kNotary:
        return lsm_notary_map_create(&io_, params);
    }
    std::abort();
  }

  int Validate() {
    if (ar_io_write_sync(&io_) != 0) std::abort();
    lsm_nodes pages;
    return Sound(lsm_validate(*tree_, pages));
  }

  void Walk() {
    if (kind_ == MapKind::kUnused) {
      lsm_umap_iter pieces(lsm2umap(tree_.get()));
      for (int found = lsm_umap_lookup_ge(&pieces, 0); Sound(found) > 0;) {
        found = lsm_umap_lookup_next(&pieces);
      }
    }
    lsm_iter forward(*tree_);
    lsm_iter other(*tree_);
    for (int found = lsm_lookup_ge(forward, {}); Sound(found) > 0;
         found = lsm_lookup_next(forward)) {
      if (kind_ == MapKind::kPaths) {
        ar_item_info info;
        lsm_key2item_info(forward.key, &info);
        lsm_val2item_info(forward.value, &info);
      }
      other.selective = true;
      Sound(lsm_lookup_eq(other, forward.key));
      other.selective = false;
      if (Sound(lsm_lookup_lt(other, forward.key)) > 0) Sound(lsm_lookup_next(other));
    }
    while (Sound(lsm_lookup_next(other)) > 0) {
    }
  }

  const MapKind kind_;
  MemoryFile file_;
  ar_io io_;
  std::unique_ptr<lsm> tree_;
};

// Overwrites a few of the bytes, or none.
inline void Damage(FuzzInput& input, std::vector<uint8_t>& bytes) {
  for (int count = input.Pick(0, 7); count > 0; --count) {
    const size_t at = input.Pick<size_t>(0, bytes.size() - 1);
    bytes[at] = input.Pick<uint8_t>(0, 255);
  }
}

// One entry or more in byte order, of the right lengths and any content. A directory's name pages
// 0 to 7.
inline lsm_mem_tree MakeEntries(FuzzInput& input, const lsm_entry_format& format, bool directory) {
  // Few bytes are chosen and the others are zero, so that keys meet and fields are small.
  const auto bytes = [&](uint32_t length) {
    std::vector<uint8_t> made(length);
    if (length != 0) Damage(input, made);
    return made;
  };
  const bool fixed = format.key_len != 0;
  lsm_mem_tree entries(LSM_MEM_TREE_RB);
  for (int count = input.Pick(1, 4); count > 0; --count) {
    const auto key = bytes(fixed ? format.key_len : input.Pick(1, 24));
    const bool deleted = !directory && input.Coin();
    std::vector<uint8_t> value(directory ? LSM_DIR_VALUE_LEN : 0);
    if (directory) {
      store_be64(value.data(), input.Pick(0, 7) * AR_PAGE_SIZE);
    } else if (!deleted) {
      value = bytes(fixed ? format.val_len : input.Pick(0, 300));
    }
    lsm_mem_tree_add(entries, {key.data(), key.size(), deleted}, {value.data(), value.size()});
  }
  return entries;
}

// In most cases the bytes stay right, or few inputs would get past the first check.
inline void SometimesDamage(FuzzInput& input, std::vector<uint8_t>& bytes) {
  if (input.Pick(0, 3) == 3) Damage(input, bytes);
}

// Runs one input on the event loop.
inline int FuzzTree(const uint8_t* data, size_t size, void (*run)(FuzzInput&)) {
  static kiv_process* const process = [] {
    auto* started = new kiv_process;
    if (kiv_process_start(*started, "fuzz") != 0) std::abort();
    return started;
  }();
  FuzzInput input({data, size});
  run_in(*process, [&] { run(input); });
  return 0;
}
