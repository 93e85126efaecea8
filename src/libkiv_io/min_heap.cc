#include "libkiv_io/min_heap.h"

#include "libkiv_io/bug.h"

namespace {

void place(min_heap& heap, mh_node& node, std::size_t index) {
  heap.nodes[index] = &node;
  node.index = index;
}

// Puts `node` where it belongs, starting from the vacant place `index`.
void settle(min_heap& heap, mh_node& node, std::size_t index) {
  const std::vector<mh_node*>& nodes = heap.nodes;
  while (index > 0) {
    const std::size_t parent = (index - 1) / 2;
    if (!heap.less(&node, nodes[parent])) break;
    place(heap, *nodes[parent], index);
    index = parent;
  }
  for (std::size_t child = 2 * index + 1; child < nodes.size(); child = 2 * index + 1) {
    if (child + 1 < nodes.size() && heap.less(nodes[child + 1], nodes[child])) ++child;
    if (!heap.less(nodes[child], &node)) break;
    place(heap, *nodes[child], index);
    index = child;
  }
  place(heap, node, index);
}

}  // namespace

void mh_insert(min_heap& heap, mh_node& node) {
  KIV_ASSERT(!mh_is_linked(node));
  heap.nodes.push_back(&node);
  settle(heap, node, heap.nodes.size() - 1);
}

void mh_remove(min_heap& heap, mh_node& node) {
  KIV_ASSERT(mh_is_linked(node));
  mh_node& last = *heap.nodes.back();
  heap.nodes.pop_back();
  if (&last != &node) settle(heap, last, node.index);
  node.index = mh_node::NOT_IN_HEAP;
}

void mh_update(min_heap& heap, mh_node& node) {
  KIV_ASSERT(mh_is_linked(node));
  settle(heap, node, node.index);
}
