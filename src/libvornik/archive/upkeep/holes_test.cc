#include "libvornik/archive/testing/disk_use.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "tests/support/stand_in.h"

namespace {

constexpr uint64_t kMiB = 1 << 20;

// Slice n has the noise of seed n.
void RewriteOneItem(archive* ar, uint32_t slices, uint64_t size) {
  for (uint32_t id = 1; id <= slices; ++id) {
    BackUp(ar, {{"item", Noise(size, id)}}, id == 1 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL);
  }
  ASSERT_EQ(archive_commit(ar), 0);
}

CO_TEST(Holes, NineOfTenSlicesGoBackToTheStorage) {
  const std::tuple<Storage, ar_mode, uint64_t> kCases[] = {
      {Storage::kFolder, AR_MODE_APPEND, 0},
      {Storage::kFolder, AR_MODE_REWRITE, 5 * kMiB},
      {Storage::kService, AR_MODE_APPEND, 0},
      {Storage::kObjects, AR_MODE_APPEND, 2 * kMiB}};
  for (const auto& [kind, mode, split_size] : kCases) {
    SCOPED_TRACE(testing::Message() << kind << ' ' << ar_mode_to_string(mode));
    const TestStorage storage(kind);
    TestArchive ar(storage, mode | AR_OPEN_CREATE, SplitAt(split_size));
    RewriteOneItem(ar, 10, 8 * kMiB);
    for (const uint32_t id : {5, 1, 9, 2, 3, 8, 4, 7, 6}) {
      ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
    }
    EXPECT_EQ(UsageOf(ar).user, 8 * kMiB);
    EXPECT_LT(UsageOf(ar).data, 8 * kMiB + kMiB / 4);
    EXPECT_GT(AllocatedBytes(storage), 80 * kMiB);

    ASSERT_EQ(archive_punch_holes(ar), 0);
    EXPECT_LT(AllocatedBytes(storage), 9 * kMiB);
    EXPECT_LT(UsageOf(ar).unused, kMiB / 4);

    // In rewrite mode this goes into the holes.
    BackUp(ar, {{"more", Noise(3 * kMiB, 11)}}, AR_SLICE_INCREMENTAL);
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) ==
                (Contents{{"item", Noise(8 * kMiB, 10)}, {"more", Noise(3 * kMiB, 11)}}));
    EXPECT_EQ(Validate(ar), 0);
  }
}

// What the second process does, while the first one reads.
void RemoveFirstSlice(const TestStorage& storage) {
  const TestArchive ar(storage, AR_MODE_APPEND);
  EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  EXPECT_EQ(archive_punch_holes(ar), 0);
}

CO_TEST(Holes, AReaderInAnotherProcessKeepsItsSlices) {
  if (const auto address = FirstProcessSays()) return RemoveFirstSlice(TestStorage(*address));
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(kMiB));
    RewriteOneItem(ar, 2, 2 * kMiB);
    ar.Reopen(AR_MODE_READONLY);
    RunInSecondProcess(storage.address());
    EXPECT_GT(AllocatedBytes(storage), 4 * kMiB);
    EXPECT_TRUE(Shown(ar, 1)["item"] == Noise(2 * kMiB, 1));
    EXPECT_EQ(Validate(ar), 0);

    ar.Reopen(AR_MODE_APPEND);
    ASSERT_EQ(archive_punch_holes(ar), 0);
    EXPECT_LT(AllocatedBytes(storage), 3 * kMiB);
  }
}

// Such a gateway knows no lock for readers, so none can keep the holes from being punched.
CO_TEST(Holes, UnderProtocolVersion2AReaderIsToldThatItHasLostItsSlices) {
  if (const auto address = FirstProcessSays()) return RemoveFirstSlice(TestStorage(*address));
  for (const bool session_is_lost : {false, true}) {
    const TestStorage storage(Storage::kService);
    storage.service().Tell("configure", R"({"gateway": {"capabilities": {"proto_v2": true}}})");
    TestArchive ar(storage);
    RewriteOneItem(ar, 2, 2 * kMiB);
    ar.Reopen(AR_MODE_READONLY);
    RunInSecondProcess(storage.address());
    EXPECT_LT(AllocatedBytes(storage), 3 * kMiB);
    if (session_is_lost) storage.service().Tell("forget_sessions");
    for (int attempt = 0; attempt < 3; ++attempt) {
      std::string bytes;
      EXPECT_EQ(Get(ar, "item", 1, &bytes), AR_ERR_LOCKED);
    }

    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) == (Contents{{"item", Noise(2 * kMiB, 2)}}));
    EXPECT_EQ(Validate(ar), 0);
  }
}

CO_TEST(Holes, ARemovalHeedsAllThresholdsAndACallOnlyTheHoleSize) {
  struct Case {
    uint32_t percent;
    uint64_t size;
    uint64_t min_hole_size;
    bool by_removal;
    bool by_call;
  };
  for (const Case& one :
       {Case{40, kMiB / 2, 4096, true, true}, Case{60, 0, 4096, false, true},
        Case{0, 2 * kMiB, kMiB / 2, false, true}, Case{0, 0, 2 * kMiB, false, false}}) {
    SCOPED_TRACE(testing::Message() << one.percent << ' ' << one.size << ' ' << one.min_hole_size);
    const TestStorage storage;
    const TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* each) {
      archive_set_punch_hole_thresholds(each, one.percent, one.size, one.min_hole_size);
    });
    RewriteOneItem(ar, 2, kMiB);
    ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
    EXPECT_EQ(UsageOf(ar).deallocated > kMiB, one.by_removal);
    ASSERT_EQ(archive_punch_holes(ar), 0);
    EXPECT_EQ(UsageOf(ar).deallocated > kMiB, one.by_call);
  }
}

CO_TEST(Holes, SpaceThatTheStorageDoesNotTakeBackStaysUnused) {
  const std::tuple<Storage, const char*, kiv_err, int> kCases[] = {
      {Storage::kFolder, "punch", KIV_ERR_NOT_SUPPORTED, AR_ERR_NOT_SUPPORTED},
      {Storage::kObjects, "unlink", KIV_ERR_NO_SPACE, AR_ERR_NO_SPACE},
      {Storage::kObjects, "unlink_commit", KIV_ERR_NO_SPACE, AR_ERR_NO_SPACE}};
  for (const auto& [kind, op, error, code] : kCases) {
    SCOPED_TRACE(op);
    const TestStorage storage(kind);
    FaultyDir faulty(storage);
    const TestArchive ar(faulty.get(), AR_MODE_APPEND | AR_OPEN_CREATE, [](archive* each) {
      archive_set_split_size(each, kMiB / 2);
      archive_set_punch_hole_thresholds(each, 0, 0, 4096);
    });
    RewriteOneItem(ar, 2, kMiB);
    // What a failed request has deleted all the same counts as deleted the next time.
    faulty.Every(op, {.error = error, .carried_out = true});
    EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), code == AR_ERR_NOT_SUPPORTED ? 0 : code);
    EXPECT_EQ(archive_punch_holes(ar), code);
    EXPECT_GT(UsageOf(ar).unused, kMiB);
    EXPECT_EQ(Validate(ar), 0);

    faulty.judge = nullptr;
    EXPECT_EQ(archive_punch_holes(ar), 0);
    EXPECT_LT(UsageOf(ar).unused, kMiB / 4);
  }
}

// Neither has a removal, which writes new trees, room before something was punched.
CO_TEST(Holes, AFullDiskCanBeEmptied) {
  const TestStorage storage;
  FaultyDir disk(storage);
  TestArchive ar(disk.get());
  RewriteOneItem(ar, 3, kMiB);
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  ar.Reopen(AR_MODE_APPEND);
  LimitTo(AllocatedBytes(storage), disk, storage);
  EXPECT_EQ(archive_punch_holes(ar), 0);
  EXPECT_EQ(archive_slice_rm(ar, 2, nullptr), 0);
  EXPECT_EQ(archive_punch_holes(ar), 0);
  EXPECT_LT(AllocatedBytes(storage), kMiB + kMiB / 4);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar) == (Contents{{"item", Noise(kMiB, 3)}}));
  EXPECT_EQ(Validate(ar), 0);
}

// There may be hundreds of thousands, and a disk may take milliseconds for each.
CO_TEST(Holes, WritersGoOnWhileTheyArePunched) {
  const TestStorage storage;
  FaultyDir slow(storage);
  const TestArchive ar(slow.get());
  RewriteOneItem(ar, 2, kMiB);
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  slow.Nth("punch", 1, {.held = true});
  const kiv_co_ref punching = spawn([&] { EXPECT_EQ(archive_punch_holes(ar), 0); });
  while (!slow.Holds()) kiv_co_schedule();
  const kiv_co_ref writing = spawn([&] {
    EXPECT_EQ(Put(ar, "more", Noise(kMiB, 3)), 0);
    EXPECT_EQ(archive_commit(ar), 0);
  });
  for (int waits = 0; waits < 1000 && !kiv_co_is_done(writing); ++waits) kiv_co_sleep(10);
  EXPECT_TRUE(kiv_co_is_done(writing));
  slow.Release();
  kiv_co_join(punching);
  EXPECT_GT(UsageOf(ar).deallocated, kMiB);
  EXPECT_EQ(Validate(ar), 0);
}

// On a share, holes have at least 1 MiB.
CO_TEST(Holes, ARemovalWithoutALongEnoughHoleWritesNoMoreThanItsOwnCommit) {
  const TestStorage storage;
  const TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE,
                       [](archive* each) { archive_set_punch_hole_thresholds(each, 10, 0, kMiB); });
  RewriteOneItem(ar, 3, kMiB / 4);
  const uint64_t before = archive_get_commit_seq(ar);
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  EXPECT_EQ(archive_get_commit_seq(ar), before + 1);
}

}  // namespace
