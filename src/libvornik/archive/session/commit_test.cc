#include "libvornik/archive/session/commit.h"

#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/trees/merge.h"

namespace {

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

// Lets the nth call fail that a commit needs for its pages to last. False if there were fewer.
bool FailOneStepOfACommit(const TestStorage& storage, ar_mode mode, int nth, bool carried_out) {
  FaultyDir faulty(storage);
  TestArchive ar;
  ar.name = "step" + std::to_string(nth) + (carried_out ? "done" : "") + ".qmrf";
  ar.configure = SplitAt(32 << 10);
  EXPECT_EQ(ar.Open(faulty.get(), mode | AR_OPEN_CREATE), 0);
  EXPECT_EQ(AddRawEntries(ar, 0, 20), 0);
  EXPECT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(AddRawEntries(ar, 20, 20), 0);

  const uint64_t commit_seq = archive_get_commit_seq(ar);
  faulty.judge = [&](const FaultyDir::Call& call) {
    const bool counts = call.op == "write" || call.op == "sync" || call.op == "sync_dir";
    const bool is_durable = archive_get_commit_seq(ar) != commit_seq;  // Marks may follow.
    if (!counts || is_durable || --nth != 0) return FaultyDir::Fate{};
    return FaultyDir::Fate{.error = KIV_ERR_IO, .carried_out = carried_out};
  };
  const int result = archive_commit(ar);
  faulty.judge = nullptr;
  EXPECT_EQ(result, nth > 0 ? 0 : AR_ERR_IO);
  EXPECT_EQ(archive_commit(ar), result);
  EXPECT_EQ(archive_check_write_allowed(ar), result);
  EXPECT_EQ(ar.Close(), result);

  ar.Reopen(mode);
  const int count = CountRawEntries(ar);
  EXPECT_TRUE(count == 40 || (count == 20 && result != 0)) << count;
  EXPECT_EQ(AddRawEntries(ar, count, 1), 0);
  return nth <= 0;
}

CO_TEST(ArchiveCommit, AFailureAtAnyStepSticksAndLeavesOneWholeCommit) {
  for (const auto& [kind, mode] : {std::pair(Storage::kFolder, AR_MODE_APPEND),
                                   {Storage::kFolder, AR_MODE_REWRITE},
                                   {Storage::kService, AR_MODE_APPEND},
                                   {Storage::kObjects, AR_MODE_APPEND}}) {
    const TestStorage storage(kind);
    for (const bool carried_out : {false, true}) {
      int step = 1;
      for (;; ++step) {
        SCOPED_TRACE(testing::Message() << kind << ", mode " << mode << ", step " << step);
        if (!FailOneStepOfACommit(storage, mode, step, carried_out)) break;
      }
      EXPECT_GT(step, 2);
    }
  }
}

CO_TEST(ArchiveCommit, TheCommitPageAndItsCopyAreWrittenAloneBetweenTwoSyncs) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    const TestStorage storage;
    FaultyDir watched(storage);
    TestArchive ar(watched.get(), mode | AR_OPEN_CREATE);
    ASSERT_EQ(archive_commit(ar), 0);
    ASSERT_EQ(AddRawEntries(ar, 0, 20), 0);
    watched.calls.clear();
    ASSERT_EQ(archive_commit(ar), 0);

    std::erase_if(watched.calls,
                  [](const auto& call) { return call.op != "write" && call.op != "sync"; });
    ASSERT_THAT(watched.Trace({"write", "sync"}),
                testing::ElementsAre("write test.qmrf", "sync test.qmrf", "write test.qmrf",
                                     "sync test.qmrf"));
    EXPECT_EQ(watched.calls[2].offset, archive_get_size(ar) - 8192);
  }
}

CO_TEST(ArchiveCommit, TheCopyLiesInTheVolumeOfItsPageWhichStaysWithinItsSize) {
  constexpr size_t kSplit = 5 * AR_PAGE_SIZE;
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(kSplit));
  for (uint32_t round = 0; round < 20; ++round) {
    ASSERT_EQ(AddRawEntries(ar, round, 1), 0);
    ASSERT_EQ(archive_commit(ar), 0);
    const uint64_t commit_page = ar->position->committed.offs;
    EXPECT_EQ(vol_find(ar->io.get(), commit_page),
              vol_find(ar->io.get(), commit_page + AR_PAGE_SIZE));
  }
  constexpr size_t kMark = AR_PAGE_SIZE;
  for (const auto& [name, bytes] : storage.Files()) EXPECT_LE(bytes.size(), kSplit + kMark) << name;
}

CO_TEST(ArchiveCommit, WhatARunningMergeHasWrittenIsNotLostInACrash) {
  for (const Storage kind : {Storage::kFolder, Storage::kObjects}) {
    const TestStorage storage(kind);
    TestArchive ar(storage, kCreate, SplitAt(64 << 10));
    // As a merge does it: written now, and persisted only when its tree is whole.
    pagevec pages(ar->io.get());
    ASSERT_EQ(pagevec_from_buf(&pages, AR_PAGE_LSM_LEAF, std::string(9000, 'l').data(), 9000), 0);
    ASSERT_EQ(lsm_space_alloc_and_write(*ar->maps->data, pages), 0);
    const uint64_t start = pages[0]->offset / AR_PAGE_SIZE;
    pagevec_fini(&pages);
    ASSERT_EQ(archive_commit(ar), 0);
    ar.Abandon();

    ar.Reopen(AR_MODE_APPEND);
    EXPECT_TRUE(SpaceAddsUp(ar));
    const uint64_t copy = kind == Storage::kFolder ? AR_PAGE_SIZE : 0;  // Of the commit page.
    EXPECT_EQ(ar->space->unused_bytes(), 3 * AR_PAGE_SIZE + copy);
    EXPECT_EQ(ar_reuse(ar, {start, start + 3}, false), 0);  // The map has them too.
    ar.Abandon();
  }
}

CO_TEST(ArchiveCommit, CommitsGoOnBesideMergesAndTheSpaceAddsUp) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    const TestStorage storage;
    TestArchive ar(storage, mode | AR_OPEN_CREATE, SplitAt(4 << 20));
    int beside_a_merge = 0;
    for (uint32_t round = 0; round < 12; ++round) {
      ASSERT_EQ(AddRawEntries(ar, round * 900, 900), 0);
      ASSERT_EQ(archive_commit(ar), 0);
      if (const int due = lsm_need_merge(*ar->maps->keys); due > 0) {
        lsm_merge_async(*ar->maps->keys, due);
        WriteRawPages(ar, 1);
        ASSERT_EQ(archive_commit(ar), 0);
        beside_a_merge += ar_is_merging(ar);
      }
      const TestArchive reader(storage, AR_MODE_READONLY);
      EXPECT_TRUE(SpaceAddsUp(reader));
    }
    EXPECT_GT(beside_a_merge, 0);
    ar.Reopen(mode);
    EXPECT_EQ(CountRawEntries(ar), 12 * 900);
  }
}

CO_TEST(ArchiveCommit, TheFirstHeaderMayBeginALaterVolume) {
  const TestStorage storage;
  // The pages of the entries fill volume 0.
  TestArchive ar(storage, kCreate, SplitAt(5 * AR_PAGE_SIZE));
  ASSERT_EQ(AddRawEntries(ar, 0, 20), 0);
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(ar->position->first_hdr_offs, 5 * AR_PAGE_SIZE);
  EXPECT_EQ(CountRawEntries(ar), 20);
}

CO_TEST(ArchiveCommit, AHeaderMayLieInManyVolumesButOnlyInOneObject) {
  {
    const TestStorage storage;
    TestArchive ar(storage);
    ASSERT_EQ(archive_commit(ar), 0);
    archive_set_split_size(ar, 4096);
    // With a volume for each page, the table passes the end of one of the header's pages.
    ASSERT_EQ(AddRawEntries(ar, 0, 15), 0);
    for (int round = 0; round < 60; ++round) {
      ASSERT_EQ(commit(ar, "test", AR_COMMIT_ADVANCE_REUSE), 0);
    }
    ar.Reopen(AR_MODE_APPEND);
    EXPECT_EQ(CountRawEntries(ar), 15);
  }
  const TestStorage storage(Storage::kObjects);
  TestArchive ar(storage, kCreate, SplitAt(12 << 10));
  ASSERT_EQ(archive_commit(ar), 0);
  ASSERT_EQ(AddRawEntries(ar, 0, 4), 0);
  EXPECT_EQ(archive_commit(ar), AR_ERR_SPACE_ALLOC);
  EXPECT_EQ(ar.Close(), AR_ERR_SPACE_ALLOC);
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(CountRawEntries(ar), 0);
}

CO_TEST(ArchiveCommit, WaitsForTransactionsAndLearnsOfTheirFailure) {
  const TestStorage storage;
  TestArchive ar(storage);
  ar_transaction transaction(ar);
  const kiv_co_ref committer = kiv_co_create(nullptr, [&] { return archive_commit(ar); });
  settle();
  EXPECT_FALSE(kiv_co_is_done(committer));
  transaction.finish(AR_ERR_NO_SPACE);
  EXPECT_EQ(kiv_co_join(committer), AR_ERR_NO_SPACE);
  EXPECT_EQ(archive_cancel(ar), AR_ERR_NO_SPACE);
  EXPECT_EQ(ar.Close(), AR_ERR_NO_SPACE);
}

CO_TEST(ArchiveCommit, AnInjectedFailureOrACancelEndsAllWriting) {
  const TestStorage storage;
  TestArchive ar(storage);
  archive_set_autocommit_params(ar, 1 << 20, 1000, 2);
  EXPECT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(archive_commit(ar), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(ar.Close(), AR_ERR_SIMULATED_FAULT);

  ar.Reopen(AR_MODE_APPEND);
  ASSERT_EQ(AddRawEntries(ar, 0, 3000), 0);  // Merges are running.
  EXPECT_EQ(archive_cancel(ar), 0);
  EXPECT_EQ(archive_cancel(ar), AR_ERR_CANCELED);
  EXPECT_EQ(ar.Close(), AR_ERR_CANCELED);
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(CountRawEntries(ar), 0);
}

CO_TEST(ArchiveCommit, AutocommitFollowsTheThresholdAndEndsWithTheClose) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_commit(ar), 0);
  archive_set_autocommit_params(ar, 10 * 4096, 1, 0);
  WriteRawPages(ar, 9);
  kiv_co_sleep(20);
  EXPECT_TRUE(ar->transactions->dirty());
  WriteRawPages(ar, 1);
  for (int waited = 0; waited < 30'000 && archive_get_commit_seq(ar) == 0; ++waited)
    kiv_co_sleep(1);
  EXPECT_EQ(archive_get_commit_seq(ar), 1u);

  // The close meets the next one under way.
  WriteRawPages(ar, 10);
  while (!ar->transactions->commit_lock.writer && ar->transactions->dirty()) kiv_co_sleep(0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_get_commit_seq(ar), 2u);
}

}  // namespace
