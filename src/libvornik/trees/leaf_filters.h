// What a directory remembers of the leaves below it, so that an exact search need not read one
// again to find that it lacks the key. Nothing of it is stored: each leaf is noted when such a
// search first meets it, at 12 bits a key, and forgotten with its directory.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "libvornik/packing/mem_tree.h"

class lsm_leaf_filters {
 public:
  // Of keys that are numbers of eight bytes.
  static constexpr uint32_t kKeyLen = 8;

  bool knows(uint32_t child) const { return child < leaves_.size() && leaves_[child]; }
  // `children` is how many the directory has.
  void note(uint32_t child, uint32_t children, const lsm_mem_tree& leaf);
  // False only if the leaf is known to lack the key. It is wrongly true for one key in a hundred.
  bool may_have(uint32_t child, lsm_kv key) const {
    if (!knows(child)) return true;
    const uint64_t* words = leaves_[child].get();
    const place at = place_of(key, words[0]);
    return (words[at.word] & at.bits) == at.bits;
  }
  uint64_t size() const { return bytes_; }

 private:
  struct place {
    uint64_t word;
    uint64_t bits;
  };
  // All bits of a key lie in one word, which costs one cache miss.
  static place place_of(lsm_kv key, uint64_t words) {
    const uint64_t hash = load_be64(key.data) * 0x9E3779B97F4A7C15;
    const uint64_t bits = (hash ^ hash >> 32) * 0xD6E8FEB86659FD93;
    return {1 + ((hash >> 32) * words >> 32),
            uint64_t{1} << (bits >> 58) | uint64_t{1} << (bits >> 52 & 63) |
                uint64_t{1} << (bits >> 46 & 63) | uint64_t{1} << (bits >> 40 & 63)};
  }

  // The first word of each is the number of the others.
  std::vector<std::unique_ptr<uint64_t[]>> leaves_;
  uint64_t bytes_ = 0;
};
