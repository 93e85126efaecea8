#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/testing/content.h"

namespace {

std::size_t CountVersions(archive* ar, const std::string& name) {
  ar_item_versions_list versions{.name = name, .show_deleted = true, .show_incomplete = true};
  std::size_t count = 0;
  for (int found = ar_item_list_versions_start(ar, &versions); found > 0;
       found = ar_item_list_versions_next(&versions)) {
    ++count;
  }
  return count;
}

CO_TEST(Deletion, HidesOlderVersionsAndDropsThoseOfTheOpenSlice) {
  ArchiveWithSlice ar;
  const Contents first{{"changed", "1"}, {"untouched", "2"}};
  for (const auto& [name, bytes] : first) ASSERT_EQ(Put(ar, name, bytes), 0);
  NextSlice(ar);
  const uint64_t data = ar.Usage().data;
  Patch(ar, "changed", 0, Noise(700'000));
  Patch(ar, "changed", 0, "second stream", 1);
  ASSERT_EQ(Put(ar, "new", "3"), 0);
  for (const char* name : {"changed", "untouched", "new"}) {
    EXPECT_EQ(archive_item_del(ar, name, false), 0);
    EXPECT_EQ(archive_item_del(ar, name, false), AR_ERR_NOT_FOUND);
  }
  EXPECT_EQ(Shown(ar), Contents{});
  EXPECT_EQ(Shown(ar, 1), first);
  EXPECT_EQ(CountVersions(ar, "new"), 0);
  EXPECT_EQ(ar.Slice().items_removed, 2);
  EXPECT_EQ(ar.Usage().data, data);
}

CO_TEST(Deletion, AnOpenItemLivesUntilItsLastNameGoes) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  ASSERT_EQ(archive_item_link(ar, "b", "a"), 0);
  ASSERT_EQ(OpenStream(item, OpenStream::kWrite).Write(0, "queued"), 0);
  const OpenStream reader(item, OpenStream::kRead);
  ASSERT_EQ(archive_item_del(ar, archive_item_get_name(item), false), 0);
  EXPECT_EQ(archive_item_get_name(item), "b");
  EXPECT_EQ(reader.ReadAll(), "queued");

  ASSERT_EQ(archive_item_del(ar, "b", false), 0);
  ar_stream* stream = nullptr;
  EXPECT_EQ(archive_item_get_write_stream(item, 0, &stream), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_item_complete(item), AR_ERR_NOT_FOUND);
  EXPECT_EQ(reader.ReadAll(), ar_strerror(AR_ERR_NOT_FOUND));
  EXPECT_EQ(ar.Usage().user, 0);
  EXPECT_EQ(CountVersions(ar, "a") + CountVersions(ar, "b"), 0);
}

CO_TEST(Deletion, ARecursiveOneTakesAllBelowTheNameAndNothingBesideIt) {
  ArchiveWithSlice ar;
  const Contents beside{{"Dir/x", ""}, {"d\\ir/7a", ""}, {"dir2", ""}, {"dir2/x", ""}};
  for (const auto& [name, bytes] : beside) ASSERT_EQ(Put(ar, name, bytes), 0);
  ASSERT_EQ(Put(ar, "dir", ""), 0);
  for (int i = 0; i < 1100; ++i) ASSERT_EQ(Put(ar, "dir/" + std::to_string(i), ""), 0);
  NextSlice(ar);
  for (int i = 0; i < 1100; ++i) OpenItem(ar, "dir/deep/" + std::to_string(i));
  ASSERT_EQ(archive_item_del(ar, "dir", true), 0);
  EXPECT_EQ(Shown(ar), beside);
  EXPECT_EQ(CountVersions(ar, "dir/deep/999"), 0);
}

CO_TEST(Deletion, StopsAtAnItemThatIsBeingWritten) {
  ArchiveWithSlice ar;
  ar_item_batch* batch = archive_item_batch_create(3);
  for (const char* name : {"d/1", "d/2", "d/3", "d"}) {
    ASSERT_EQ(Put(ar, name, "old"), 0);
    ar_item_info info = InfoOf(ar, name);
    EXPECT_EQ(archive_item_batch_add(batch, &info), info.name != "d");
  }
  NextSlice(ar);
  uint32_t processed = 0;
  {
    const OpenItem item(ar, "d/2");
    const OpenStream stream(item, OpenStream::kWrite);
    ASSERT_EQ(stream.Write(0, "new"), 0);
    EXPECT_EQ(archive_item_del(ar, "d/2", false), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_item_del_batch(ar, batch, &processed), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(processed, 1);
    EXPECT_EQ(archive_item_del(ar, "d", true), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(Shown(ar), (Contents{{"d/3", "old"}}));
  }
  // The batch still tells of the older version, but the newer one's data must go too.
  EXPECT_EQ(archive_item_del_batch(ar, batch, &processed), 0);
  EXPECT_EQ(processed, 3);
  EXPECT_EQ(ar.Usage().user, 4 * 3);
  archive_item_batch_destroy(batch);
}

TEST(Deletion, ABatchTakesEmptyRecordsUpToItsCapacityAndMovesNone) {
  ar_item_batch* batch = archive_item_batch_create(100);
  ASSERT_EQ(archive_item_batch_add_init(batch, 1), 1);
  const ar_item_info* first = archive_item_batch_item(batch, 0);
  EXPECT_EQ(archive_item_batch_add_init(batch, UINT32_MAX), 99);
  EXPECT_EQ(archive_item_batch_size(batch), archive_item_batch_capacity(batch));
  EXPECT_EQ(archive_item_batch_item(batch, 0), first);
  archive_item_batch_destroy(batch);
}

CO_TEST(Deletion, OfAStreamLeavesItsOlderVersion) {
  ArchiveWithSlice ar;
  Patch(ar, "a", 0, "old", 5);
  NextSlice(ar);
  Patch(ar, "a", 0, "newer", 5);
  const OpenItem item(ar, "a", 2);
  EXPECT_EQ(archive_item_del_stream(item, 0), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_item_del_stream(item, 4), AR_ERR_NOT_FOUND);
  {
    const OpenStream open(item, OpenStream::kRead, 5);
    EXPECT_EQ(archive_item_del_stream(item, 5), AR_ERR_INVALID_PARAMS);
  }
  EXPECT_EQ(archive_item_del_stream(item, 5), 0);
  EXPECT_EQ(archive_item_exists(ar, "a", 2), 0);
  EXPECT_EQ(ar.Usage().user, 3);
  EXPECT_EQ(OpenStream(item, OpenStream::kWrite, 5).ReadAll(), "");
  const OpenItem older(ar, "a", 1);
  EXPECT_EQ(OpenStream(older, OpenStream::kRead, 5).ReadAll(), "old");
  EXPECT_EQ(archive_item_del_stream(older, 5), AR_ERR_NOT_CURRENT_SLICE);
}

CO_TEST(Deletion, UndoBringsTheOlderVersionBackAndNeedsASingleOwner) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "old"), 0);
  NextSlice(ar);
  EXPECT_EQ(archive_item_undo(OpenItem(ar, "a", 1).Release()), AR_ERR_NOT_CURRENT_SLICE);
  OpenItem item(ar, "a");
  ASSERT_EQ(OpenStream(item, OpenStream::kWrite).Write(0, Noise(700'000)), 0);
  ASSERT_EQ(archive_item_link(ar, "b", "a"), 0);
  EXPECT_EQ(archive_item_undo(OpenItem(ar, "b").Release()), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_item_undo(item.Release()), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"a", "old"}}));
  EXPECT_EQ(CountVersions(ar, "b"), 0);
  EXPECT_EQ(ar.Usage().user, 3);
}

}  // namespace
