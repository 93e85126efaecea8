#include "libkiv_io/min_heap.h"

#include <gtest/gtest.h>

#include <set>

#include "libkiv_io/list.h"
#include "libkiv_io/random.h"

namespace {

struct Item {
  std::uint64_t key = 0;
  mh_node node;
};

std::uint64_t key_of(mh_node* node) { return kiv_container_of(node, &Item::node)->key; }

TEST(MinHeap, KeepsTheLeastOnTopThroughInsertsUpdatesAndRemovals) {
  kiv_rng rng;
  min_heap heap;
  mh_init(heap, [](mh_node* a, mh_node* b) { return key_of(a) < key_of(b); });
  Item items[50];
  std::set<std::uint64_t> model;
  for (int step = 0; step < 5000; ++step) {
    Item& item = items[kiv_rand_range(rng, 0, 49)];
    model.erase(std::exchange(item.key, kiv_random(rng)));
    if (mh_is_linked(item.node) && step % 2 == 0) {
      mh_remove(heap, item.node);
    } else {
      (mh_is_linked(item.node) ? mh_update : mh_insert)(heap, item.node);
      model.insert(item.key);
    }
    ASSERT_EQ(mh_empty(heap) ? 0 : key_of(mh_top(heap)), model.empty() ? 0 : *model.begin());
  }
}

}  // namespace
