#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/slice.h"

CO_TEST(ArchiveMaps, PlainOrderChosenAfterTheOpenHoldsAtOnceAndLater) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_commit(ar), 0);
  archive_set_plain_sort(ar);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  // Path order has each of these pairs the other way round.
  const Contents written = {{"B", "1"}, {"a", "2"}, {"a-b", "3"}, {"a/b", "4"}};
  for (const auto& [name, bytes] : written) ASSERT_EQ(Put(ar, name, bytes), 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(archive_get_plain_sort(ar));
  EXPECT_EQ(Shown(ar), written);
}
