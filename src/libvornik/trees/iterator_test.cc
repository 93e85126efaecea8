#include "libvornik/trees/iterator.h"

#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/testing/number_tree.h"

namespace {

using Keys = std::vector<uint64_t>;

// The keys from the current one on.
Keys Rest(lsm_iter& iter, int found) {
  Keys keys;
  for (; found > 0; found = lsm_lookup_next(iter)) keys.push_back(load_be64(iter.key.data));
  EXPECT_EQ(found, 0);
  return keys;
}

CO_TEST(Iterator, ShowsEachKeyOnceUpToItsLimit) {
  TempEngine io;
  NumberTree tree(io);
  tree.Fill(1, 7);
  tree.Sink(2);
  tree.Add(2, 22);
  tree.Del(4);
  lsm_iter iter(tree);
  const Number two(2), five(5);
  const lsm_kv low = two, high = five;
  EXPECT_EQ(Rest(iter, lsm_lookup_ge(iter, low, &high)), (Keys{2, 3, 5}));
  EXPECT_EQ(Rest(iter, lsm_lookup_gt(iter, low)), (Keys{3, 5, 6}));
  EXPECT_EQ(Rest(iter, lsm_lookup_le(iter, high, &low)), (Keys{5, 3, 2}));
  EXPECT_EQ(Rest(iter, lsm_lookup_lt(iter, high)), (Keys{3, 2, 1}));
  EXPECT_EQ(Rest(iter, lsm_lookup_le(iter, Number(0))), Keys{});
  EXPECT_EQ(Rest(iter, lsm_lookup_eq(iter, Number(4))), Keys{});
  ASSERT_EQ(lsm_lookup_eq(iter, low), 1);
  EXPECT_EQ(load_be64(iter.value.data), 22u);
  EXPECT_EQ(Rest(iter, lsm_lookup_eq(iter, iter.key)), Keys{2});
}

CO_TEST(Iterator, FollowsInsertionsAndMergesBetweenItsCalls) {
  TempEngine io;
  NumberTree tree(io);
  for (const uint64_t key : {10, 20, 30}) tree.Add(key, 0);
  tree.Sink(2);
  lsm_iter stepping(tree);
  lsm_iter positioned(tree);
  ASSERT_EQ(lsm_lookup_ge(stepping, {}), 1);
  ASSERT_EQ(lsm_lookup_ge(positioned, {}), 1);

  tree.Add(5, 0);
  tree.Add(15, 0);
  ASSERT_EQ(lsm_lookup_next(stepping), 1);
  EXPECT_EQ(load_be64(stepping.key.data), 15u);
  // The only level that stands on the key is among those that change.
  tree.Del(20);
  tree.Sink(3);
  EXPECT_EQ(Rest(stepping, lsm_lookup_next(stepping)), Keys{30});
  EXPECT_EQ(Rest(positioned, lsm_lookup_ge(positioned, {})), (Keys{5, 10, 15, 30}));
}

CO_TEST(Iterator, ReadsItsLevelsSideBySide) {
  TempEngine io;
  NumberTree tree(io);
  for (const int level : {4, 3, 2}) {
    tree.Add(level, 0);
    tree.Sink(level);
  }
  ASSERT_EQ(ar_io_write_sync(&io), 0);
  ar_io_forget_pages(&io);
  const kiv_co_ref reader = spawn([&] { EXPECT_EQ(tree.Count(), 3); });
  kiv_co_schedule();
  EXPECT_EQ(io.cache->nr_reading, 3u);
  kiv_co_join(reader);
}

CO_TEST(Iterator, ReadsAheadOfExactAndFilteredLookUpsOnlyOnceTheyGoOnInARow) {
  for (const bool filtered : {false, true}) {
    TempEngine io;
    lsm_params params = NumberTree::Params();
    if (filtered) params.filter_value = [](lsm_kv key) { return load_be64(key.data); };
    NumberTree tree(io, params);
    tree.Fill(0, 60000);
    tree.Sink(2);
    ASSERT_EQ(ar_io_write_sync(&io), 0);
    lsm_iter iter(tree);
    iter.selective = filtered;
    const auto find = [&](uint64_t key) {
      return filtered ? lsm_lookup_ge(iter, Number(key)) : lsm_lookup_eq(iter, Number(key));
    };
    EXPECT_EQ(find(0), 1);
    ar_io_forget_pages(&io);
    // Of what is not a leaf, the tree holds the root, and this reads the filter.
    EXPECT_EQ(find(uint64_t{1} << 39), 0);

    const ar_io_stats before = io.stats;
    const uint64_t bytes_before = io.cache->lru_bytes;
    for (const uint64_t key : {10000, 50000, 30000, 20000}) EXPECT_EQ(find(key), 1);
    EXPECT_EQ(io.stats.pages_read - before.pages_read, 4u);
    for (uint64_t key = 0; key < 60000; key += 100) ASSERT_EQ(find(key), 1);
    EXPECT_GT(io.stats.pages_read - before.pages_read, 100u);
    EXPECT_LT(io.stats.read_requests - before.read_requests, 25u);
    // Decoded leaves stand in for their pages.
    lsm_iter_reset(iter);
    EXPECT_LT(io.cache->lru_bytes, bytes_before + 100 * AR_PAGE_SIZE);
  }
}

CO_TEST(Iterator, ReadsNoLeafAgainThatLacksTheKey) {
  constexpr uint64_t kKeys = 30000;
  TempEngine io;
  NumberTree tree(io);
  for (const int level : {4, 3, 2}) {
    for (uint64_t key = level; key < kKeys; key += 5) {
      if (level == 2) tree.Del(key + 1);  // Hides one of level 3.
      tree.Add(key, level);
    }
    tree.Sink(level);
  }
  ASSERT_EQ(ar_io_write_sync(&io), 0);

  const auto found = [](uint64_t key) { return key % 5 == 2 || key % 5 == 4; };
  constexpr uint64_t kLevelsWithIt[] = {0, 0, 1, 2, 1};
  for (uint64_t key = 5; key < kKeys; ++key) ASSERT_EQ(tree.Find(key), found(key)) << key;
  uint64_t reads = 0;  // Of leaves without the key.
  for (uint64_t i = 1; i <= 300; ++i) {
    const uint64_t key = i * 7919 % kKeys;
    ar_io_forget_pages(&io);
    const uint64_t before = io.stats.pages_read;
    ASSERT_EQ(tree.Find(key), found(key)) << key;
    reads += io.stats.pages_read - before - kLevelsWithIt[key % 5];
  }
  EXPECT_LT(reads, 20u);  // For a few keys a leaf has to be read to be sure.
}

CO_TEST(Iterator, LetsOthersRunDuringALongWalk) {
  TempEngine io;
  NumberTree tree(io);
  for (uint64_t key = 0; key < 10001; ++key) tree.Del(key);
  const kiv_co_ref other = spawn([] {});
  EXPECT_EQ(lsm_non_empty(tree), 0);
  EXPECT_TRUE(kiv_co_is_done(other));
}

}  // namespace
