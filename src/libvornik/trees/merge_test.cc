#include "libvornik/trees/merge.h"

#include "libkiv_io/testing/co_test.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/testing/number_tree.h"
#include "libvornik/trees/validate.h"

namespace {

using Entries = NumberTree::Entries;

CO_TEST(Merge, WritesTreesOfEveryHeightThatReadBackInBothDirections) {
  // One leaf; a directory; several batches under two heights of directories.
  for (const int count : {1, 1000, 200000}) {
    TempEngine io;
    NumberTree tree(io);
    tree.Fill(0, count);
    tree.Sink(2);
    EXPECT_EQ(tree.c0.count + tree.frozen.count, 0u);
    EXPECT_EQ(lsm_get_tree_nr(tree), count);
    EXPECT_EQ(lsm_get_tree_sz(tree), io.allocated_size);
    EXPECT_EQ(lsm_get_tree_sz(tree) == AR_PAGE_SIZE, count == 1);
    ASSERT_EQ(ar_io_write_sync(&io), 0);

    NumberTree loaded(io);
    ASSERT_EQ(lsm_sb_read(loaded, tree.Save()), 0);
    lsm_nodes pages;
    EXPECT_EQ(lsm_validate(loaded, pages), 0);
    EXPECT_EQ(loaded.Count(false), count);
    EXPECT_EQ(loaded.Find(count - 1), 1);
    EXPECT_EQ(loaded.Find(count), 0);
  }
}

CO_TEST(Merge, MovesATreeIntoAnEmptyLevelWithoutWriting) {
  TempEngine io;
  NumberTree tree(io);
  tree.Add(1, 10);
  tree.Sink(2);
  const lsm_ctree written = tree.levels[2];
  EXPECT_EQ(lsm_merge(tree, 2), 0);
  EXPECT_EQ(tree.wr_pages, 1u);
  EXPECT_EQ(tree.nr_ctree, 4);
  EXPECT_EQ(tree.levels[3].root, written.root);
  EXPECT_EQ(tree.levels[2].root, LSM_NO_ROOT);
  EXPECT_EQ(tree.levels[2].seq, written.seq + 1);
  EXPECT_EQ(tree.Read(3), (Entries{{1, 10}}));
}

CO_TEST(Merge, KeepsDeletionMarkersUntilTheLastLevel) {
  TempEngine io;
  NumberTree tree(io);
  tree.Add(1, 10);
  tree.Add(2, 20);
  tree.Sink(4);
  tree.Del(1);
  tree.Sink(3);
  EXPECT_EQ(tree.Read(3), (Entries{{1, NumberTree::kMarker}}));
  EXPECT_EQ(tree.Find(1), 0);
  EXPECT_EQ(lsm_merge(tree, 3), 0);
  EXPECT_EQ(tree.Read(4), (Entries{{2, 20}}));

  tree.Del(2);
  EXPECT_EQ(lsm_non_empty(tree), 0);
  EXPECT_EQ(lsm_merge_all(tree), 0);
  EXPECT_EQ(tree.levels[4].root, LSM_NO_ROOT);
  EXPECT_EQ(lsm_get_tree_sz(tree), 0u);
}

CO_TEST(Merge, OfAllLevelsOpensANewOneOnlyBelowAFullOne) {
  TempEngine io;
  lsm_params params = NumberTree::Params();
  params.nr_max_ctree = 4;
  NumberTree tree(io, params);
  lsm_set_merge_thresholds(tree, AR_PAGE_SIZE, 2);
  for (const auto& [end, level] : {std::pair{1, 2}, {2000, 2}, {2001, 3}, {2002, 3}}) {
    tree.Fill(end / 2, end);
    EXPECT_EQ(lsm_merge_all(tree), 0);
    EXPECT_EQ(tree.nr_ctree, level + 1);
    EXPECT_EQ(tree.levels[level].count, tree.Count());
  }
}

CO_TEST(Merge, FreesEachOldPageOnceAndInRuns) {
  TempEngine io;
  lsm_nodes freed;
  uint64_t persisted = 0;
  lsm_params params = NumberTree::Params();
  params.space.persist = [&](uint64_t, uint32_t count) { return persisted += count, 0; };
  params.space.free = [&](uint64_t page, uint32_t count) {
    return lsm_nodes_add(freed, page, count), 0;
  };
  NumberTree tree(io, params);
  for (const int level : {3, 2}) {
    tree.Fill(0, 3000);
    tree.Sink(level);
  }
  const auto old_pages = static_cast<uint32_t>(tree.wr_pages);
  EXPECT_EQ(lsm_merge(tree, 2), 0);
  EXPECT_EQ(freed, (lsm_nodes{{0, old_pages}}));
  EXPECT_EQ(persisted, tree.wr_pages);

  // A clean waits for the merge that is under way, and frees what that has written too.
  freed.clear();
  tree.Add(1, 1);
  lsm_merge_async(tree, 0);
  EXPECT_EQ(lsm_clean(tree), 0);
  EXPECT_EQ(freed, (lsm_nodes{{old_pages, static_cast<uint32_t>(tree.wr_pages) - old_pages}}));
  EXPECT_EQ(lsm_non_empty(tree), 0);
  EXPECT_EQ(lsm_get_tree_sz(tree), 0u);
}

CO_TEST(Merge, ThatFailsOrIsAbortedInstallsNothingAndRefusesWhatFollows) {
  for (const int error : {AR_ERR_NO_SPACE, AR_ERR_CANCELED}) {
    TempEngine io;
    int told = 0;
    NumberTree tree(io);
    tree.Add(0, 0);
    tree.Sink(2);
    const uint64_t root = tree.levels[2].root;
    tree.space.merge_fini = [&](int result) { return told = result; };
    if (error == AR_ERR_NO_SPACE) tree.space.alloc_and_write = [&](pagevec&) { return error; };

    // Enough for a worker to have a batch when the merge ends.
    tree.Fill(1, 150000);
    lsm_merge_async(tree, 0);
    while (tree.frozen.count == 0) kiv_co_schedule();
    for (int turn = 0; turn < 7; ++turn) kiv_co_schedule();
    std::vector<uint8_t> superblock;
    EXPECT_EQ(lsm_sb_create(tree, superblock), AR_ERR_INTERNAL);
    if (error == AR_ERR_CANCELED) lsm_merge_abort(tree);

    EXPECT_EQ(lsm_flush(tree), error);
    EXPECT_EQ(told, error);
    EXPECT_EQ(lsm_add(tree, Number(1), Number(1)), error);
    EXPECT_EQ(lsm_sb_create(tree, superblock), error);
    EXPECT_EQ(tree.levels[2].root, root);
    EXPECT_EQ(tree.Count(), 150000);
  }
}

CO_TEST(Merge, OutlastsAReadThatFailsOnce) {
  Rig rig(AR_MODE_REWRITE, AR_IO_LOCAL | AR_IO_NO_READ_AHEAD);
  NumberTree tree(rig.io);
  tree.Fill(0, 1000);
  tree.Sink(3);
  tree.Fill(1000, 1500);
  tree.Sink(2);
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  for (const int nth : {1, 2, 3}) {
    SCOPED_TRACE(nth);
    ar_io_forget_pages(&rig.io);
    rig.dir.Nth("read", nth, {.error = KIV_ERR_IO});
    EXPECT_EQ(lsm_merge(tree, 2), 0);
    tree.Add(nth, 7);
    tree.Sink(2);
    ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  }
  ar_io_forget_pages(&rig.io);
  rig.dir.Every("read", {.error = KIV_ERR_IO});
  EXPECT_EQ(lsm_merge(tree, 2), AR_ERR_IO);
}

CO_TEST(Merge, WhosePagesWereNotPersistedIsNeverSaved) {
  TempEngine io;
  NumberTree tree(io);
  tree.space.persist = [](uint64_t, uint32_t) { return AR_ERR_IO; };
  tree.Add(1, 1);
  EXPECT_EQ(lsm_merge(tree, 0), AR_ERR_IO);
  std::vector<uint8_t> superblock;
  EXPECT_EQ(lsm_sb_create(tree, superblock), AR_ERR_IO);
}

}  // namespace
