#include "libvornik/maps/unused_map.h"

#include <gmock/gmock.h>

#include <shared_mutex>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/maps/unused_iterator.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/temp_dir.h"

namespace {

// "start-end@sequence", with "x" if it is deleted and "d" if it is deallocated.
std::string TextOf(const umap_ext& ext) {
  return std::to_string(ext.offset) + '-' + std::to_string(ext.end()) + '@' +
         std::to_string(ext.commit_seq) + (ext.deleted ? "x" : "") + (ext.deallocated ? "d" : "") +
         ' ';
}

std::string Walk(lsm_umap_iter& iter, uint64_t start = 0, uint64_t end = UINT64_MAX) {
  std::string text;
  int found = lsm_umap_lookup_ge_in_range(&iter, start, start, end);
  for (; found > 0; found = lsm_umap_lookup_next_in_range(&iter, start, end)) {
    text += TextOf(iter.piece);
  }
  EXPECT_EQ(found, 0);
  return text;
}

// Records of at most 100 pages.
struct Unused {
  void Add(const std::vector<umap_ext>& records) {
    for (const umap_ext& ext : records) EXPECT_EQ(lsm_umap_add_entry(map.get(), ext), 0);
  }
  std::string Level(int level) {
    lsm_umap_iter iter;
    lsm_umap_iter_init_ex(map.get(), &iter, level, level, false);
    return Walk(iter);
  }

  TempEngine engine;
  std::unique_ptr<lsm_umap> map = lsm_umap_create(&engine, {.max_ext_len = 100});
};

CO_TEST(UnusedMap, NewRecordsJoinTheirLikeAndCutTheOthers) {
  const std::pair<std::vector<umap_ext>, const char*> cases[] = {
      {{{10, 10, 5}, {20, 10, 5}}, "10-30@5 "},
      {{{10, 10, 5}, {30, 10, 5}, {41, 1, 5}, {20, 10, 5}}, "10-40@5 41-42@5 "},
      {{{10, 10, 5}, {15, 10, 6}}, "10-15@5 15-25@6 "},
      {{{0, 10, 1}, {20, 10, 2}, {12, 2, 3}, {10, 10, 4}}, "0-10@1 10-20@4 20-30@2 "},
      {{{0, 100, 1, false, true}, {40, 20, 1}}, "0-40@1d 40-60@1 60-100@1d "},
      {{{0, 100, 1}, {40, 20, 1, true}}, "0-40@1 40-60@1x 60-100@1 "},
      {{{0, 90, 1}, {90, 120, 1}}, "0-100@1 100-200@1 200-210@1 "},
      {{{0, 90, 1}, {5, 0, 2}}, "0-90@1 "},
  };
  for (const auto& [records, expected] : cases) {
    Unused unused;
    unused.Add(records);
    EXPECT_EQ(unused.Level(0), expected);
  }
}

CO_TEST(UnusedMap, TheNewestLevelCountsAtEachPage) {
  Unused unused;
  lsm_umap* map = unused.map.get();
  lsm_umap_set_commit_seq(map, 3, 0);
  ASSERT_EQ(lsm_umap_add(map, 0, 150, false), 0);
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  lsm_umap_set_commit_seq(map, 9, 0);
  ASSERT_EQ(lsm_umap_del(map, {10, 10}), 0);
  ASSERT_EQ(lsm_umap_add(map, 30, 40, true), 0);
  ASSERT_EQ(lsm_umap_del(map, {90, 20}), 0);

  lsm_umap_iter iter(map);
  EXPECT_EQ(Walk(iter, 5, 50), "5-10@3 20-30@3 30-40@9d 40-50@3 ");
  EXPECT_EQ(Walk(iter, 12, 18), "");
  EXPECT_EQ(lsm_umap_lookup_ge_in_range(&iter, 4, 5, 50), 0);
  // Nothing of an unfinished walk is left in the next.
  ASSERT_EQ(lsm_umap_lookup_ge(&iter, 35), 1);
  EXPECT_EQ(Walk(iter), "0-10@3 20-30@3 30-40@9d 40-90@3 110-150@3 ");

  // An open iterator sees what changes ahead of it, and gives nothing twice.
  ASSERT_EQ(lsm_umap_lookup_ge(&iter, 20), 1);
  ASSERT_EQ(lsm_umap_del(map, {25, 20}), 0);
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  ASSERT_EQ(lsm_umap_lookup_next(&iter), 1);
  EXPECT_EQ(TextOf(iter.piece), "45-90@3 ");
}

CO_TEST(UnusedMap, MergesMakeNoPageReusableEarlier) {
  const std::tuple<umap_ext, uint64_t, const char*> cases[] = {
      {{10, 10, 5}, 6, "10-30@5 "},          {{10, 10, 5}, 4, "10-30@5 "},
      {{10, 10, 5}, 5, "10-20@5 20-30@4 "},  {{10, 10, 5, false, true}, 6, "10-20@5d 20-30@4 "},
      {{30, 95, 5}, 6, "20-30@4 30-125@5 "}, {{22, 2, 5, true}, 6, "20-22@4 24-30@4 "},
  };
  for (const auto& [newer, reuse_seq, expected] : cases) {
    Unused unused;
    unused.Add({{20, 10, 4}});
    ASSERT_EQ(lsm_merge(*unused.map, 0), 0);
    unused.Add({newer});
    unused.map->reuse_seq = reuse_seq;
    ASSERT_EQ(lsm_merge(*unused.map, 0), 0);
    EXPECT_EQ(unused.Level(2), expected);
  }
}

CO_TEST(UnusedMap, WithdrawalsOutliveMergesAboveOlderLevelsAndAReload) {
  constexpr uint64_t kRecords = 30'000;
  const TestSupport::TempDir folder;
  TreeOwner owner(folder.Path(), lsm_umap_create);
  lsm_set_merge_thresholds(owner.tree(), 20'000, 2);
  for (uint64_t i = 0; i < kRecords; ++i) {
    ASSERT_EQ(lsm_umap_add(lsm2umap(owner.get()), i * 10, i * 10 + 5, i % 2 != 0), 0);
  }
  for (uint64_t i = 0; i < kRecords; i += 7) {
    ASSERT_EQ(lsm_umap_del(lsm2umap(owner.get()), {i * 10, 2}), 0);
  }
  ASSERT_EQ(owner.Save(), 0);
  owner.CheckPages();
  owner.Reload();
  EXPECT_GT(owner.tree().nr_ctree, 3);

  lsm_umap_iter iter(lsm2umap(owner.get()));
  int found = lsm_umap_lookup_ge(&iter, 0);
  for (uint64_t i = 0; i < kRecords; ++i, found = lsm_umap_lookup_next(&iter)) {
    const uint32_t taken = i % 7 == 0 ? 2 : 0;
    ASSERT_EQ(found, 1);
    ASSERT_EQ(iter.piece, (umap_ext{i * 10 + taken, 5 - taken, 0, false, i % 2 != 0}));
  }
  EXPECT_EQ(found, 0);
}

CO_TEST(UnusedMap, GluingWaitsForReaders) {
  Unused unused;
  unused.Add({{0, 10, 1}});
  std::shared_lock reader(unused.map->lock);
  const kiv_co_ref writer = spawn([&] { unused.Add({{10, 10, 1}}); });
  settle();
  EXPECT_EQ(unused.map->c0.count, 1u);
  reader.unlock();
  kiv_co_join(writer);
  EXPECT_EQ(unused.Level(0), "0-20@1 ");
}

CO_TEST(UnusedMap, AHeadersRecordsAreLoadedAllOrNone) {
  Unused unused;
  const auto load = [&](umap_ext second, size_t size = 42) {
    std::vector<uint8_t> bytes = lsm_umap_mem_nodes_save(std::array{umap_ext{0, 9, 1}, second});
    bytes.resize(size);
    return lsm_umap_mem_tree_read(unused.map.get(), bytes);
  };
  EXPECT_EQ(load({3, 2, 4, true}, 43), AR_ERR_CORRUPTED);
  for (const umap_ext bad : {umap_ext{3, 0}, {3, 101}, {UINT64_MAX, 2}, {3, 2, 4, true, true}}) {
    EXPECT_EQ(load(bad), AR_ERR_CORRUPTED);
  }
  // Counted in bytes, this would be page 3. Nor does it get in to be saved.
  const umap_ext alias = {(uint64_t{1} << 52) + 3, 1};
  EXPECT_EQ(load(alias), AR_ERR_CORRUPTED);
  EXPECT_EQ(lsm_umap_add_entry(unused.map.get(), alias), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(unused.Level(0), "");
  EXPECT_EQ(load({3, 2, 4, true}), 0);
  EXPECT_EQ(unused.Level(0), "0-3@1 3-5@4x 5-9@1 ");
}

TEST(UnusedMap, DumpsAHeadersRecords) {
  std::vector<uint8_t> bytes = lsm_umap_mem_nodes_save(std::array{umap_ext{1, 2, 3, false, true}});
  bytes.resize(25);
  testing::internal::CaptureStdout();
  const int result = lsm_umap_hdr_dump(bytes);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            R"([{"offset": 1, "length": 2147483650, "commit_seq": 3, "deleted": 0}, )"
            R"({"error": "not enough data left: 4 available, 21 needed"}])");
  EXPECT_EQ(result, AR_ERR_CORRUPTED);
}

TEST(UnusedMap, ABareTreeGivesItsFirstFreeRunInARange) {
  lsm_mem_tree tree;
  umap_mem_tree_init(&tree, 100);
  umap_mem_tree_add(&tree, {10, 50, 1});
  umap_mem_tree_del(&tree, {20, 10, 1});
  const auto first = [&](uint64_t offset, uint64_t start, uint64_t end) {
    umap_ext ext;
    return umap_mem_tree_lookup_ge(&tree, offset, start, end, &ext) ? TextOf(ext) : "";
  };
  EXPECT_EQ(first(15, 0, 100), "15-20@1 ");
  EXPECT_EQ(first(20, 0, 40), "30-40@1 ");
  EXPECT_EQ(first(20, 0, 30), "");
  EXPECT_EQ(first(15, 16, 100), "");
}

}  // namespace
