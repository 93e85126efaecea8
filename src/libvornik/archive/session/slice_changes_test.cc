#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/statistics.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/testing/name_entry.h"
#include "libvornik/trees/lsm.h"

namespace {

using testing::ElementsAre;

constexpr auto kFull = AR_SLICE_FULL;
constexpr auto kIncremental = AR_SLICE_INCREMENTAL;
constexpr auto kDifferential = AR_SLICE_DIFFERENTIAL;

ar_slice Record(archive* ar, uint32_t slice_id) {
  ar_slice slice;
  EXPECT_EQ(archive_slice_query(ar, slice_id, &slice), 0);
  return slice;
}

// Each as "id:base".
std::vector<std::string> Listed(archive* ar, uint32_t from = 0) {
  std::vector<std::string> listed;
  ar_slice_list list{.start_slice_id = from};
  int found = ar_slice_list_start(ar, &list);
  for (; found > 0; found = ar_slice_list_next(&list)) {
    listed.push_back(std::to_string(list.slice.id) + ':' + std::to_string(list.slice.base_id));
  }
  ar_slice_list_release(&list);
  EXPECT_EQ(found, 0);
  return listed;
}

int Last(archive* ar, bool also_open, bool full_only) {
  ar_slice slice;
  const int result = ar_slice_last(ar, &slice, also_open, full_only);
  return result < 0 ? result : static_cast<int>(slice.id);
}

uint64_t DataSize(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return usage.data;
}

CO_TEST(Slices, KeepWhatTheyWereGivenAndWhatTheyHaveAdded) {
  TestStorage storage;
  TestArchive ar(storage);
  const ar_uuid uuid = {1, 2, 3};
  const uint64_t created = 1000;
  const uint64_t finished = 2000;
  ASSERT_EQ(archive_slice_create_ex(ar, kFull, 7, 0x55, &uuid, &created), 0);
  ASSERT_EQ(Put(ar, "first", Noise(70'000)), 0);

  ar.Reopen(AR_MODE_APPEND);
  ASSERT_TRUE(archive_slice_unfinished(ar));
  ASSERT_EQ(Put(ar, "second", Noise(100)), 0);
  ar_slice slice = Record(ar, 1);
  EXPECT_FALSE(slice_is_complete(ar, &slice));
  EXPECT_EQ(slice.items_added, 2);
  ASSERT_EQ(archive_slice_finish_ex(ar, &finished), 0);
  BackUp(ar, {}, kIncremental);

  ar.Reopen(AR_MODE_READONLY);
  ASSERT_EQ(archive_slice_query_by_uuid(ar, &uuid, &slice), 0);
  EXPECT_TRUE(slice_is_complete(ar, &slice));
  EXPECT_EQ(slice, (ar_slice{.id = 1,
                             .base_id = 1,
                             .uuid = uuid,
                             .type = kFull,
                             .user_type = 7,
                             .features = 0x55,
                             .ctime = created,
                             .ftime = finished,
                             .user_size = 70'100,
                             .compr_size = (18 + 1) * 4096UL,
                             .data_size = (18 + 1) * 4096UL,
                             .last_segment_id = 2,
                             .items_added = 2}));
  EXPECT_EQ(Record(ar, 2).user_size, 0);
}

CO_TEST(Slices, ARefusalChangesNothing) {
  TestStorage storage;
  TestArchive ar(storage);
  for (const uint8_t type : {0, 2, 3, 4}) {
    EXPECT_EQ(archive_slice_create(ar, type), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_slice_start_chain(ar, type), AR_ERR_INVALID_PARAMS);
  }
  EXPECT_EQ(archive_slice_finish(ar), AR_ERR_NOT_CURRENT_SLICE);
  EXPECT_EQ(Last(ar, true, false), AR_ERR_NOT_FOUND);

  ASSERT_EQ(archive_slice_create(ar, kFull), 0);
  EXPECT_EQ(archive_slice_create(ar, kFull), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_slice_start_chain(ar, kFull), AR_ERR_INVALID_PARAMS);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  const ar_uuid taken = Record(ar, 1).uuid;
  EXPECT_EQ(archive_slice_create_ex(ar, kFull, 0, 0, &taken, nullptr), AR_ERR_EXISTS);

  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_slice_create(ar, kFull), AR_ERR_READ_ONLY);
  EXPECT_THAT(Listed(ar), ElementsAre("1:1"));
}

CO_TEST(Slices, QueriesTellOpenFinishedAndRemovedOnesApart) {
  TestStorage storage;
  TestArchive ar(storage);
  for (const uint8_t type : {kFull, kIncremental, kFull, kDifferential, kIncremental}) {
    BackUp(ar, {}, type);
  }
  ASSERT_EQ(archive_slice_create(ar, kFull), 0);
  EXPECT_THAT(Listed(ar), ElementsAre("1:1", "2:1", "3:3", "4:3", "5:3", "6:6"));
  EXPECT_EQ(archive_get_slice_cnt(ar), 6);
  EXPECT_THAT((std::array{Last(ar, false, false), Last(ar, false, true), Last(ar, true, true)}),
              ElementsAre(5, 3, 6));

  // As a removal leaves them: slice 3 stays for those above it, slices 5 and 6 go.
  ar_slice slice = Record(ar, 3);
  slice.deleted = true;
  ar_transaction transaction(ar);
  EXPECT_EQ(ar->slices->store(slice), 0);
  EXPECT_EQ(ar->slices->erase(5), 0);
  EXPECT_EQ(ar->slices->erase(6), 0);
  EXPECT_EQ(transaction.finish(ar->slices->recount()), 0);

  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(archive_get_slice_cnt(ar), 3);
  EXPECT_EQ(Last(ar, true, true), 1);
  EXPECT_EQ(archive_slice_query(ar, 3, &slice), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_slice_query(ar, 5, &slice), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_slice_query_by_uuid(ar, &slice.uuid, &slice), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_slice_query_prev_or_eq(ar, 3, &slice), 0);
  EXPECT_TRUE(slice.id == 3 && slice.deleted);
  EXPECT_EQ(archive_slice_create(ar, kDifferential), AR_ERR_INVALID_PARAMS);
  BackUp(ar, {}, kIncremental);
  EXPECT_THAT(Listed(ar, 2), ElementsAre("2:1", "4:3", "7:3"));
}

CO_TEST(Slices, WhatOldVersionsLackIsMadeUpFor) {
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"first", Noise(70'000)}});
  BackUp(ar, {{"second", Noise(100)}}, kIncremental);
  ASSERT_EQ(ar.Close(), 0);
  ForgeLastCommit(storage.Path(ar.name), [](ForgedCommit& commit) {
    commit.fixed.version = commit.ci.version = 1;
    commit.fixed.sizes.user = commit.fixed.sizes.compr = 0;
    commit.fixed.slices.last_segment_id = 9;
  });

  ar.Reopen(AR_MODE_APPEND);
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  EXPECT_EQ(usage.user, 70'100);
  EXPECT_EQ(usage.compressed, usage.data);
  BackUp(ar, {}, kIncremental);
  EXPECT_EQ(Record(ar, 2).last_segment_id, 9);
}

CO_TEST(Slices, AnUpgradeMarksTheLinkedNamesOfTheOpenOne) {
  TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_slice_create(ar, kFull), 0);
  for (const char* name : {"alone", "first"}) ASSERT_EQ(Put(ar, name, name), 0);
  ASSERT_EQ(archive_item_link(ar, "second", "first"), 0);
  for (const char* name : {"first", "second"}) {
    ar_item_info unmarked = InfoOf(ar, name);
    unmarked.linked = false;
    ASSERT_EQ(PutEntry(ar->maps->items, unmarked), 0);
  }
  ASSERT_EQ(ar.Close(), 0);
  ForgeLastCommit(storage.Path(ar.name),
                  [](ForgedCommit& commit) { commit.fixed.version = commit.ci.version = 2; });

  ar.Reopen(AR_MODE_APPEND);
  EXPECT_FALSE(InfoOf(ar, "first").linked);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  EXPECT_TRUE(InfoOf(ar, "first").linked);
  EXPECT_TRUE(InfoOf(ar, "second").linked);
  EXPECT_FALSE(InfoOf(ar, "alone").linked);
}

CO_TEST(Slices, ADifferentialStartsOutEqualToItsBase) {
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"of the chain before", "old"}});
  ASSERT_EQ(archive_slice_create(ar, kFull), 0);
  for (const char* name : {"changed", "deleted", "kept", "m", "renamed"}) {
    ASSERT_EQ(Put(ar, name, Noise(name[0] == 'd' ? 100 : 200'000, name[0])), 0);
  }
  ASSERT_EQ(archive_item_link(ar, "a link of m", "m"), 0);
  ASSERT_EQ(archive_item_link(ar, "z link of m", "m"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  const Contents base = Shown(ar);
  ASSERT_EQ(base.size(), 7);

  BackUp(ar, {{"changed", "short"}, {"m", "other"}, {"added", "1"}, {"passing", "2"}},
         kIncremental);
  ASSERT_EQ(archive_slice_create(ar, kIncremental), 0);
  for (const char* name : {"deleted", "passing", "z link of m"}) {
    ASSERT_EQ(archive_item_del(ar, name, false), 0);
  }
  ASSERT_EQ(archive_item_rename(ar, "new name", "renamed"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  const Contents incremental = Shown(ar);

  const uint64_t data_size = DataSize(ar);
  BackUp(ar, {}, kDifferential);
  EXPECT_EQ(DataSize(ar), data_size);
  ASSERT_EQ(archive_slice_create(ar, kDifferential), 0);
  EXPECT_TRUE(Shown(ar) == base);
  // The three names are one item again.
  ASSERT_EQ(Put(ar, "z link of m", "through the link"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);

  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar, 2) == base);
  EXPECT_TRUE(Shown(ar, 4) == incremental);
  EXPECT_TRUE(Shown(ar, 5) == base);
  Contents last = base;
  last["a link of m"] = last["m"] = last["z link of m"] = "through the link";
  EXPECT_TRUE(Shown(ar, 6) == last);
}

CO_TEST(Slices, ANewChainSharesNeitherSegmentsNorVolumesWithWhatItDoesNotBuildOn) {
  const std::string in_full = Noise(100'000, 1);
  const std::string in_incremental = Noise(100'000, 2);
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    TestStorage storage(kind);
    TestArchive ar(storage);
    archive_set_dedup(ar, true);
    BackUp(ar, {{"a", in_full}});
    const uint64_t one = DataSize(ar);
    BackUp(ar, {{"b", in_incremental}}, kIncremental);

    ASSERT_EQ(archive_slice_start_chain(ar, kDifferential), 0);
    ar.Reopen(AR_MODE_APPEND);
    BackUp(ar, {{"c", in_full}, {"d", in_incremental}, {"e", in_incremental}}, kDifferential);
    EXPECT_EQ(Record(ar, 3).data_size, one);
    ASSERT_EQ(archive_slice_start_chain(ar, kFull), 0);
    const Contents last = {{"f", in_full}, {"g", in_incremental}, {"h", in_full}};
    BackUp(ar, last);
    EXPECT_EQ(Record(ar, 4).data_size, 2 * one);

    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) == last);
    if (kind == Storage::kFolder) {
      EXPECT_GT(storage.Files()["test-0002.qmrf"].size(), 2 * one);
    }
  }
}

CO_TEST(Differential, NobodySeesItBeforeItShowsItsBase) {
  const TestStorage storage;
  FaultyDir faulty(storage);
  TestArchive ar(faulty.get());
  lsm_set_merge_thresholds(*ar->maps->items, 200, 2);
  Contents base;
  Contents last;
  for (int i = 0; i < 50; ++i) base[std::to_string(i)] = "first", last[std::to_string(i)] = "later";
  BackUp(ar, base);
  BackUp(ar, last, kIncremental);
  // With the trees on the storage, the start has to wait for reads.
  archive_set_flush_on_commit(ar, true);
  ASSERT_EQ(archive_commit(ar), 0);
  ar.Reopen(AR_MODE_APPEND);
  EmptyPageCache();
  faulty.judge = [&](const FaultyDir::Call&) {
    return FaultyDir::Fate{.held = archive_slice_unfinished(ar) != 0};
  };

  const kiv_co_ref creator =
      kiv_co_create(kiv_co_ctx(), [&] { return archive_slice_create(ar, kDifferential); });
  while (!archive_slice_unfinished(ar)) kiv_co_sleep(1);
  faulty.judge = nullptr;
  faulty.Release();
  std::string bytes;
  EXPECT_EQ(Get(ar, "9", 3, &bytes), AR_ERR_INVALID_PARAMS);
  ar_item_list list;
  std::vector<uint32_t> versions;
  int found = ar_item_list_start(ar, &list);
  for (; found > 0; found = ar_item_list_next(&list)) versions.push_back(list.item.slice_id);
  ar_item_list_release(&list);
  EXPECT_EQ(versions, std::vector<uint32_t>(last.size(), 2));
  EXPECT_EQ(kiv_co_join(creator), 0);
  EXPECT_TRUE(Shown(ar) == base);
}

}  // namespace
