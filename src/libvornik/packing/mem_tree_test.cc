#include "libvornik/packing/mem_tree.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using namespace std::string_view_literals;

TEST(MemTree, OrdersUnsignedBytesAndShorterKeysFirst) {
  const std::string_view keys[] = {""sv,          "\0"sv,   "\0\0"sv,     "ab"sv,
                                   "abc"sv,       "abd"sv,  "abdefghi"sv, "abdefghi\0"sv,
                                   "abdefghij"sv, "\x7F"sv, "\x80"sv};
  const lsm_order order;
  for (size_t i = 0; i < std::size(keys); ++i) {
    for (size_t j = 0; j < std::size(keys); ++j) {
      EXPECT_EQ(lsm_key_cmp(keys[i], keys[j]) <=> 0, i <=> j) << i << " " << j;
      EXPECT_EQ(order.compare(order.head(keys[i]), keys[i], order.head(keys[j]), keys[j]) <=> 0,
                i <=> j);
    }
  }
}

TEST(MemTree, BothKindsFindTheNeighboursOfAKey) {
  const struct {
    lsm_lookup_mode mode;
    std::string key;
    std::string found;
  } cases[] = {{LSM_LOOKUP_GE, "20", "20"}, {LSM_LOOKUP_GT, "20", "30"},
               {LSM_LOOKUP_GE, "05", "10"}, {LSM_LOOKUP_LE, "25", "20"},
               {LSM_LOOKUP_LE, "20", "20"}, {LSM_LOOKUP_LT, "20", "10"},
               {LSM_LOOKUP_LT, "10", ""},   {LSM_LOOKUP_GE, "31", ""},
               {LSM_LOOKUP_GT, "30", ""},   {LSM_LOOKUP_LE, "05", ""}};
  const lsm_order without_heads([](lsm_kv a, lsm_kv b) { return lsm_key_cmp(a, b); });
  for (const lsm_mem_tree_kind kind : {LSM_MEM_TREE_RB, LSM_MEM_TREE_ARRAY}) {
    for (const lsm_order& order : {lsm_order(), without_heads}) {
      // Keys that differ within their heads, and behind them.
      for (const std::string front : {"", "same head"}) {
        lsm_mem_tree tree(kind, order);
        lsm_mem_node node;
        EXPECT_FALSE(lsm_mem_node_first(tree, node) || lsm_mem_node_last(tree, node) ||
                     lsm_mem_tree_lookup_le(tree, "x"sv, node));
        for (const std::string_view key : {"10", "20", "30"}) {
          lsm_mem_tree_add(tree, std::string_view(front + key.data()), key);
        }
        for (const auto& [mode, key, found] : cases) {
          EXPECT_EQ(lsm_mem_tree_lookup(tree, mode, std::string_view(front + key), node),
                    !found.empty());
          EXPECT_EQ(node.value.text(), found) << mode << " " << key;
        }
        ASSERT_TRUE(lsm_mem_node_last(tree, node) && lsm_mem_node_prev(node));
        EXPECT_EQ(node.value.text(), "20");
        EXPECT_TRUE(lsm_mem_node_prev(node) && !lsm_mem_node_prev(node) && node.empty());
      }
    }
  }
}

TEST(MemTree, RedBlackKindReplacesRemovesAndCounts) {
  lsm_mem_tree tree(LSM_MEM_TREE_RB);
  lsm_mem_tree_add(tree, "a"sv, "value"sv);
  lsm_mem_tree_add(tree, {"a", 1, true}, {});
  lsm_mem_node node;
  ASSERT_TRUE(lsm_mem_node_first(tree, node));
  EXPECT_TRUE(node.key.deleted);
  EXPECT_EQ(tree.count, 1u);
  EXPECT_EQ(tree.bytes, 41u);

  lsm_mem_tree other(LSM_MEM_TREE_RB);
  lsm_mem_tree_move(tree, other);
  EXPECT_FALSE(lsm_mem_node_first(tree, node));
  lsm_mem_tree_del(other, "b"sv);
  ASSERT_TRUE(lsm_mem_node_first(other, node));
  lsm_mem_tree_del(other, node.key);
  EXPECT_EQ(other.count + other.bytes, 0u);
}

}  // namespace
