// The bytes of a tree's superblock: its levels, and the entries that are still in memory.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "libvornik/packing/entries.h"

// Levels 0 and 1 are in memory, the others in the archive.
inline constexpr int LSM_MAX_LEVELS = 12;
inline constexpr int LSM_FIRST_DISK_LEVEL = 2;
inline constexpr int LSM_DISK_LEVELS = LSM_MAX_LEVELS - LSM_FIRST_DISK_LEVEL;
inline constexpr uint64_t LSM_NO_ROOT = ~uint64_t{0};

inline constexpr uint8_t LSM_SB_VERSION = 2;
inline constexpr uint32_t LSM_SB_FIXED_SIZE = 376;
// No header could hold more.
inline constexpr uint32_t LSM_SB_MAX_C0_BYTES = 16 << 20;

// The tree of one level.
struct lsm_ctree {
  uint64_t root = LSM_NO_ROOT;  // An archive offset.
  uint64_t size = 0;            // The bytes of its pages.
  uint64_t count = 0;           // The entries of its leaves.
  uint32_t seq = 0;             // Of the merge that wrote it; its nodes carry it too.
};

struct lsm_packed_c0 {
  lsm_payload_info info;
  std::vector<uint8_t> bytes;
};

struct lsm_superblock {
  uint8_t version = LSM_SB_VERSION;
  int nr_ctree = 3;  // Both count levels 0 and 1 too.
  int nr_max_ctree = LSM_MAX_LEVELS;
  uint32_t seq = 0;
  uint32_t max_ext_len = 0;
  uint32_t key_len = 0;
  uint32_t val_len = 0;
  std::array<lsm_ctree, LSM_DISK_LEVELS> ctrees;
  lsm_packed_c0 c0;
};

// Packs a red-black tree of at most LSM_MAX_PACKED_ENTRIES and LSM_SB_MAX_C0_BYTES.
lsm_packed_c0 lsm_pack_c0(const lsm_mem_tree& c0, bool fixed_lengths);

std::vector<uint8_t> lsm_sb_to_bytes(const lsm_superblock& superblock);
// Checks all that needs neither the map nor the packed entries. Gives what is wrong, or nothing.
[[nodiscard]] std::string lsm_sb_from_bytes(std::span<const uint8_t> bytes,
                                            lsm_superblock& superblock);

// Prints any bytes as the JSON member `name` on standard output.
void lsm_dump_sb(std::span<const uint8_t> bytes, const char* name);
