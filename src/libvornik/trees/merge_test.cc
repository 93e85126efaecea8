#include "libvornik/trees/merge.h"

#include "libkiv_io/testing/co_test.h"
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

}  // namespace
