// An intrusive min-heap: any element can be removed or re-sorted in O(log n).
#pragma once

#include <cstddef>
#include <vector>

#include "platform/export.h"

// Lies inside the element; `kiv_container_of` leads back to it.
struct mh_node {
  static constexpr std::size_t NOT_IN_HEAP = static_cast<std::size_t>(-1);
  std::size_t index = NOT_IN_HEAP;
};

// True if `a` belongs nearer the top than `b`.
using mh_less = bool (*)(mh_node* a, mh_node* b);

struct min_heap {
  std::vector<mh_node*> nodes;
  mh_less less = nullptr;
};

inline void mh_init(min_heap& heap, mh_less less) { heap = {{}, less}; }
inline bool mh_empty(const min_heap& heap) { return heap.nodes.empty(); }
inline bool mh_is_linked(const mh_node& node) { return node.index != mh_node::NOT_IN_HEAP; }
// The least element; null if there is none.
inline mh_node* mh_top(const min_heap& heap) {
  return mh_empty(heap) ? nullptr : heap.nodes.front();
}

TRELVIK_EXPORT void mh_insert(min_heap& heap, mh_node& node);
TRELVIK_EXPORT void mh_remove(min_heap& heap, mh_node& node);
// Re-sorts an element whose key has changed.
TRELVIK_EXPORT void mh_update(min_heap& heap, mh_node& node);
