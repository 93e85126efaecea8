#include "libkiv_io/rbtree.h"

#include <gtest/gtest.h>

#include <set>

#include "libkiv_io/list.h"
#include "libkiv_io/random.h"

namespace {

struct Item {
  int key;
  rb_node node;
};

Item* item_of(rb_node* node) { return kiv_container_of(node, &Item::node); }
int compare(rb_node* node, int key) { return key - item_of(node)->key; }

// Checks the two rules of the colours on the way.
int black_height(const rb_node* node, bool below_red) {
  if (!node) return 0;
  const bool red = !(node->parent_and_colour & 1);
  EXPECT_FALSE(red && below_red);
  const int height = black_height(node->left, red);
  EXPECT_EQ(black_height(node->right, red), height);
  return height + !red;
}

TEST(RbTree, StaysOrderedAndBalancedLikeAMultiset) {
  kiv_rng rng;
  rb_tree tree;
  std::multiset<int> model;
  for (int step = 0; step < 5000; ++step) {
    const int key = kiv_rand_range(rng, 0, 200);
    rb_node* found = rb_search_node(&tree, compare, key);
    ASSERT_EQ(found != nullptr, model.contains(key));
    const Item* next = item_of(rb_find_next_or_eq(&tree, compare, key));
    ASSERT_EQ(next ? next->key : -1,
              model.lower_bound(key) == model.end() ? -1 : *model.lower_bound(key));
    if (found && step % 4 != 0) {
      rb_delete(&tree, found);
      delete item_of(found);
      model.erase(model.find(key));
    } else {
      rb_node* added = &(new Item{key})->node;
      const rb_node* equal = rb_insert_node(&tree, added, compare, key);
      ASSERT_EQ(equal, found ? rb_next(added) : nullptr);
      model.insert(key);
    }
    black_height(tree.root, /*below_red=*/true);
  }
  std::vector<int> walked;
  for (rb_node* node = rb_first(&tree); node; node = rb_next(node))
    walked.push_back(item_of(node)->key);
  EXPECT_EQ(walked, std::vector(model.begin(), model.end()));

  static std::vector<int> freed;
  freed.clear();
  rb_destroy(&tree,
             [](rb_node* node) { freed.push_back(std::unique_ptr<Item>(item_of(node))->key); });
  EXPECT_EQ(freed, walked);
}

}  // namespace
