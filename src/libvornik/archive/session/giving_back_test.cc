#include "libkiv_io/clock.h"
#include "libvornik/archive/testing/disk_use.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/testing/content.h"
#include "libvornik/upkeep.h"
#include "tests/support/stand_in.h"

namespace {

constexpr uint64_t kMiB = 1 << 20;
constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

CO_TEST(GivingBack, AFailedBackupLeavesADiskAsFullAsItWas) {
  for (const uint64_t split_size : {uint64_t{0}, kMiB}) {
    const TestStorage storage;
    FaultyDir disk(storage);
    TestArchive ar(disk.get(), kCreate, SplitAt(split_size));
    BackUp(ar, {{"first", Noise(kMiB)}});
    ar.Reopen(AR_MODE_APPEND);
    const uint64_t before = AllocatedBytes(storage);

    LimitTo(before + 6 * kMiB, disk, storage);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
    Put(ar, "too much", Noise(16 * kMiB, 2));
    EXPECT_EQ(archive_commit(ar), AR_ERR_NO_SPACE);
    EXPECT_GT(AllocatedBytes(storage), before + kMiB);
    EXPECT_EQ(ar.Close(), AR_ERR_NO_SPACE);
    EXPECT_LT(AllocatedBytes(storage), before + kMiB / 8);

    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) == (Contents{{"first", Noise(kMiB)}}));
    EXPECT_EQ(Validate(ar), 0);
  }
}

CO_TEST(GivingBack, ADiskWithoutRoomForTheNextVolumeCanBeEmptied) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    const TestStorage storage;
    FaultyDir disk(storage);
    TestArchive ar(disk.get(), mode | AR_OPEN_CREATE, SplitAt(kMiB));
    BackUp(ar, {{"first", Noise(kMiB / 2)}});
    ar.Reopen(mode);
    disk.judge = [](const FaultyDir::Call& call) -> FaultyDir::Fate {
      const bool fits = call.op != "write" || call.name == TestArchive::kName;
      return {.error = fits ? KIV_ERR_OK : KIV_ERR_NO_SPACE};
    };
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
    Put(ar, "too much", Noise(kMiB, 2));
    EXPECT_EQ(ar.Close(), AR_ERR_NO_SPACE);
    ASSERT_EQ(ar.Open(disk.get(), mode), 0);
    EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  }
}

// On the service an open waits for the lock for minutes.
CO_TEST(GivingBack, AFailedBackupDoesNotWaitLongForTheNextWriter) {
  const TestStorage storage(Storage::kService);
  const TestStorage elsewhere(storage.address());
  FaultyDir disk(storage);
  TestArchive ar(disk.get()), other;
  BackUp(ar, {{"item", Noise(kMiB)}});
  disk.judge = [&](const FaultyDir::Call& call) -> FaultyDir::Fate {
    if (call.op == "open" && other.get() == nullptr) {
      EXPECT_EQ(other.Open(elsewhere, kCreate), 0);
    }
    return {.error = call.op == "write" ? KIV_ERR_NO_SPACE : KIV_ERR_OK};
  };
  const uint64_t began = get_abs_time_ms();
  EXPECT_EQ(ar.Close(), AR_ERR_NO_SPACE);
  EXPECT_LT(get_abs_time_ms() - began, 60'000u);
  EXPECT_NE(other.get(), nullptr);
}

// Each night changes a few of many files, and nothing is ever removed.
CO_TEST(GivingBack, FinishedSlicesGiveSupersededIndexPagesBack) {
  constexpr int kFiles = 3000;
  const TestStorage storage;
  TestArchive ar(storage, kCreate,
                 [](archive* each) { archive_set_punch_hole_thresholds(each, 50, kMiB, 4096); });
  const auto write = [&](int number, int night) {
    return Put(ar, std::to_string(number) + std::string(200, 'x'), std::to_string(night));
  };
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  for (int number = 0; number < kFiles; ++number) ASSERT_EQ(write(number, 0), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  for (int night = 1; night <= 40; ++night) {
    ar.Reopen(AR_MODE_APPEND);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
    for (int number = night % 10; number < kFiles; number += 10) ASSERT_EQ(write(number, night), 0);
    ASSERT_EQ(archive_slice_finish(ar), 0);
  }
  ASSERT_EQ(ar.Close(), 0);
  ar.Reopen(AR_MODE_READONLY);
  const ar_space_usage usage = UsageOf(ar);
  EXPECT_LT(AllocatedBytes(storage), 2 * (usage.data + usage.meta) + kMiB);
  EXPECT_EQ(Validate(ar), 0);
}

// Stores a file of its own, and keeps the last five slices.
int BackUpAndPrune(archive* ar, uint64_t night) {
  int result = 0;
  if (!archive_slice_unfinished(ar)) {
    result = archive_slice_create(ar, night == 1 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL);
  }
  if (result == 0) result = Put(ar, "item", Noise(kMiB / 2, night));
  if (result == 0) result = archive_slice_finish(ar);
  if (result == 0) result = archive_commit(ar);
  ar_slice_list list;
  int more = result == 0 ? ar_slice_list_start(ar, &list) : result;
  while (more > 0 && archive_get_slice_cnt(ar) > 5) {
    more = archive_slice_rm(ar, list.slice.id, nullptr);
    if (more == 0) more = ar_slice_list_next(&list);
  }
  ar_slice_list_release(&list);
  return std::min(more, 0);
}

// It has room for one and a half times what the slices need. The default thresholds would need
// more.
CO_TEST(GivingBack, AFullStorageTakesTheNextBackupAtTheSecondTry) {
  for (const int protocol : {0, 1, 2}) {
    SCOPED_TRACE(protocol);
    const TestStorage storage(protocol == 0 ? Storage::kFolder : Storage::kService);
    if (protocol == 2) {
      storage.service().Tell("configure", R"({"gateway": {"capabilities": {"proto_v2": true}}})");
    }
    FaultyDir disk(storage);
    LimitTo(4 * kMiB, disk, storage);
    TestArchive ar(disk.get());
    int failures = 0;
    for (uint64_t night = 1; night <= 20; ++night) {
      if (BackUpAndPrune(ar, night) != 0) {
        ++failures;
        EXPECT_EQ(ar.Close(), AR_ERR_NO_SPACE);
        ASSERT_EQ(ar.Open(disk.get(), AR_MODE_APPEND), 0);
        ASSERT_EQ(BackUpAndPrune(ar, night), 0) << night;
      }
      ar.Reopen(AR_MODE_APPEND);
    }
    EXPECT_GT(failures, 0);
    EXPECT_TRUE(Shown(ar) == (Contents{{"item", Noise(kMiB / 2, 20)}}));
    EXPECT_EQ(Validate(ar), 0);
  }
}

// Merges write index pages anew again and again, and need many times the room of what is left.
CO_TEST(GivingBack, AFirstBackupOfManySmallFilesTakesLittleMoreThanItNeeds) {
  constexpr int kFiles = 100'000;
  const TestStorage storage;
  FaultyDir disk(storage);
  const TestArchive ar(disk.get(), kCreate, [](archive* each) {
    archive_set_autocommit_params(each, kMiB / 4, 300'000, 0);
    archive_set_punch_hole_thresholds(each, 50, kMiB, 4096);
  });
  uint64_t most = 0;
  disk.judge = [&](const FaultyDir::Call& call) -> FaultyDir::Fate {
    if (call.op == "write") most = std::max(most, AllocatedBytes(storage));
    return {};
  };
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  for (int i = 0; i < kFiles; ++i) {
    ASSERT_EQ(Put(ar, std::to_string(int64_t{i} * 7919 % kFiles) + std::string(200, 'x'), "bytes"),
              0);
  }
  ASSERT_EQ(archive_slice_finish(ar), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  const ar_space_usage usage = UsageOf(ar);
  EXPECT_LT(most, 5 * (usage.data + usage.meta));
  EXPECT_EQ(Validate(ar), 0);
}

CO_TEST(GivingBack, WhatAKilledWriterHasUploadedIsDeleted) {
  const TestStorage storage(Storage::kObjects);
  FaultyDir watched(storage);
  TestArchive ar(watched.get(), kCreate, SplitAt(kMiB / 4));
  // Also before the first commit.
  for (const Contents& kept : {Contents(), Contents{{"kept", Noise(kMiB)}}}) {
    if (!kept.empty()) BackUp(ar, kept);
    ar.Reopen(kCreate);
    const auto before = storage.Files();
    BackUp(ar, {{"lost", Noise(3 * kMiB, 2)}});
    // All that is missing is the header.
    watched.judge = [](const FaultyDir::Call& call) -> FaultyDir::Fate {
      const bool is_header = call.op == "write" && call.name.ends_with("/0000000000000");
      return {.error = is_header ? KIV_ERR_IO : KIV_ERR_OK};
    };
    EXPECT_EQ(archive_commit(ar), AR_ERR_IO);
    ar.Abandon();
    watched.judge = nullptr;
    EXPECT_GT(storage.Files().size(), before.size() + 12);
    ASSERT_EQ(ar.Open(watched.get(), kCreate), 0);
    EXPECT_TRUE(storage.Files() == before);
  }
  EXPECT_TRUE(Shown(ar) == (Contents{{"kept", Noise(kMiB)}}));
}

}  // namespace
