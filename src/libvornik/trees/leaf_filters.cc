#include "libvornik/trees/leaf_filters.h"

namespace {

constexpr uint32_t kBitsPerKey = 12;

}  // namespace

void lsm_leaf_filters::note(uint32_t child, uint32_t children, const lsm_mem_tree& leaf) {
  if (leaves_.empty()) {
    leaves_.resize(children);
    bytes_ = children * sizeof(leaves_[0]);
  }
  const uint64_t words = leaf.count * kBitsPerKey / 64 + 1;
  leaves_[child] = std::make_unique<uint64_t[]>(1 + words);
  leaves_[child][0] = words;
  bytes_ += (1 + words) * sizeof(uint64_t);

  lsm_mem_node entry;
  for (uint32_t i = 0; i < leaf.count; ++i) {
    arr_mem_tree_at(leaf, i, entry);
    const place at = place_of(entry.key, words);
    leaves_[child][at.word] |= at.bits;
  }
}
