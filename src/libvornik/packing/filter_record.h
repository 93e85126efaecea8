// The item of the archive header that tells where the filters of a tree's levels lie.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "libvornik/packing/superblock.h"

// No page has this number or a greater one: offsets are below 2^63.
inline constexpr uint64_t LSM_PAGE_END = uint64_t{1} << 51;

// Pages that follow each other.
struct lsm_page_run {
  bool operator==(const lsm_page_run&) const = default;

  uint64_t page;
  uint32_t count;
};
using lsm_nodes = std::vector<lsm_page_run>;

inline void lsm_nodes_add(lsm_nodes& nodes, uint64_t page, uint32_t count) {
  nodes.push_back({page, count});
}
// The same, but lengthens the last run where it can.
void lsm_nodes_join(lsm_nodes& nodes, uint64_t page, uint32_t count);

struct lsm_filter_record {
  // Spreads filter values of 40 bits so that those of the level are 256 apart on average.
  uint64_t scale(uint64_t filter_value) const { return filter_value * limit >> hash_shift; }

  uint64_t size = 0;  // Coded bytes; 0 if the level has no filter.
  uint64_t nr_items = 0;
  uint64_t limit = 0;
  uint8_t hash_shift = 0;
  lsm_nodes extents;
};
using lsm_filter_records = std::array<lsm_filter_record, LSM_DISK_LEVELS>;

// A record with the limit and the shift that suit so many keys.
lsm_filter_record lsm_filter_record_for(uint64_t keys);

std::vector<uint8_t> lsm_filter_records_to_bytes(const lsm_filter_records& records);
// Gives what is wrong, or nothing.
[[nodiscard]] std::string lsm_filter_records_from_bytes(std::span<const uint8_t> bytes,
                                                        lsm_filter_records& records);

// Both print a JSON member on standard output and give 0 or AR_ERR_CORRUPTED: the whole item with
// a comma behind it, and the first 30 bytes of a page as if they were a record.
int lsm_golomb_sb_print(std::span<const uint8_t> bytes);
int lsm_golomb_print(const char* prefix, uint64_t offset, const uint8_t* bytes);
