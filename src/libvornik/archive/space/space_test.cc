#include "libvornik/archive/space/space.h"

#include <mutex>

#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"

namespace {

constexpr uint32_t kRewrite = AR_MODE_REWRITE | AR_OPEN_CREATE;

// A committed run of 1000 pages that is freed, and not yet committed as such.
ar_page_range FreedRun(archive* ar) {
  const ar_page_range run = WriteRawPages(ar, 1000);
  EXPECT_EQ(archive_commit(ar), 0);
  FreeRawPages(ar, run);
  return run;
}

bool ReusesSpace(archive* ar) {
  const uint64_t size = archive_get_size(ar);
  return WriteRawPages(ar, 10).start * AR_PAGE_SIZE < size;
}

ar_page_range Reserve(archive* ar, uint32_t pages) {
  const std::lock_guard lock(ar->space->write_mutex);
  uint64_t start = 0;
  EXPECT_EQ(ar_space_preallocate(ar, pages, AR_SPACE_META, &start), 0);
  return {start, start + pages};
}

CO_TEST(Space, FreedPagesComeBackOnlyInRewriteModeAndAfterTheirCommit) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  const ar_page_range run = FreedRun(ar);
  EXPECT_FALSE(ReusesSpace(ar));
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_FALSE(ReusesSpace(ar));
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_EQ(WriteRawPages(ar, 10).start, run.start);
  EXPECT_EQ(WriteRawPages(ar, 700).start, run.start + 10);

  // The two pages of the header go there too, and no later session takes their place.
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_EQ(WriteRawPages(ar, 10).start, run.start + 712);
}

CO_TEST(Space, AReservationThatMustNotGrowTheArchiveTakesFreedPagesOrNone) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  const ar_page_range run = FreedRun(ar);
  uint64_t start = 0;
  const auto reserve = [&] {
    const std::lock_guard lock(ar->space->write_mutex);
    return ar_space_preallocate_notail(ar, 10, &start);
  };
  EXPECT_EQ(reserve(), AR_SPACE_NOTHING_REUSABLE);
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_EQ(reserve(), 0);
  EXPECT_EQ(start, run.start);
  EXPECT_EQ(WriteRawPages(ar, 10).start, run.start + 10);
  ar.Abandon();
}

CO_TEST(Space, AReaderKeepsFreedPagesAlsoWithSeveralVolumes) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite, SplitAt(1 << 20));
  FreedRun(ar);
  TestArchive reader(storage, AR_MODE_READONLY);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_FALSE(ReusesSpace(ar));
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_FALSE(ReusesSpace(ar));
  ASSERT_EQ(reader.Close(), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_TRUE(ReusesSpace(ar));
}

// Sessions that commit so many seconds from now, and whether each uses freed space again.
std::vector<bool> ReuseAt(TestArchive& ar, std::initializer_list<int64_t> times) {
  std::vector<bool> reuses;
  for (const int64_t seconds : times) {
    ar.configure = [=](archive* each) { archive_set_time_shift(each, seconds * 1000); };
    ar.Reopen(AR_MODE_REWRITE);
    ar->transactions->mark_dirty();
    EXPECT_EQ(archive_commit(ar), 0);
    reuses.push_back(ReusesSpace(ar));
  }
  return reuses;
}

CO_TEST(Space, AReuseDelayHoldsAcrossSessions) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  archive_set_reuse_delay(ar, 6000);
  FreedRun(ar);
  // The step at 7000 s notes the commit of 3000 s, for which the run was free, and the last one
  // releases it.
  EXPECT_THAT(ReuseAt(ar, {3000, 7000, 8000, 10'000}),
              testing::ElementsAre(false, false, false, true));
}

CO_TEST(Space, AClockThatWasYearsAheadHoldsReuseUpForNoLongerThanTheDelay) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite,
                 [](archive* each) { archive_set_time_shift(each, int64_t{315'360'000} * 1000); });
  archive_set_reuse_delay(ar, 6000);
  FreedRun(ar);
  EXPECT_THAT(ReuseAt(ar, {0, 7000, 14'000}), testing::ElementsAre(false, testing::_, true));
}

CO_TEST(Space, AShortRestInTheCacheHidesNoOtherRun) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  const ar_page_range later = WriteRawPages(ar, 500);
  WriteRawPages(ar, 1);
  FreedRun(ar);
  ASSERT_EQ(archive_commit(ar), 0);
  WriteRawPages(ar, 900);
  FreeRawPages(ar, later);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(WriteRawPages(ar, 129).start, later.start);
}

CO_TEST(Space, ReservedPagesAreGivenToNobodyElseThoughTheMapShowsThemAsUnused) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  const ar_page_range first = Reserve(ar, 300);
  const ar_page_range second = Reserve(ar, 300);
  ASSERT_EQ(ar_space_persist(ar, second), 0);
  EXPECT_EQ(ar->space->unused_bytes(), 300 * AR_PAGE_SIZE);
  ASSERT_EQ(ar_space_free(ar, {second.start, 1'000'000}), 0);  // It is cut at the end.
  EXPECT_THAT(ar->space->unreserved({100, 700}), testing::ElementsAre(ar_page_range{300, 700}));

  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(WriteRawPages(ar, 10).start, second.start);
  ASSERT_EQ(ar_space_persist(ar, first), 0);
  EXPECT_EQ(ar->space->unused_bytes(), 291 * AR_PAGE_SIZE);  // With the copy of the commit page.
  ASSERT_EQ(ar_space_free(ar, first), 0);
}

CO_TEST(Space, ANewChainUsesNothingOfTheOldOnes) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  FreedRun(ar);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_TRUE(ReusesSpace(ar));
  ar_space_start_chain(ar);
  EXPECT_FALSE(ReusesSpace(ar));
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_FALSE(ReusesSpace(ar));
}

CO_TEST(Space, FreeingTwiceIsAnErrorThatSticks) {
  const TestStorage storage;
  TestArchive ar(storage, kRewrite);
  const ar_page_range run = FreedRun(ar);
  EXPECT_EQ(ar_space_free(ar, {run.end - 1, run.end + 1}), AR_ERR_CORRUPTED);
  EXPECT_EQ(ar_reuse(ar, {run.end - 1, run.end + 1}, false), AR_ERR_CORRUPTED);
  EXPECT_EQ(ar_reuse(ar, {run.start, run.start + 2}, true), AR_ERR_CORRUPTED);
  EXPECT_EQ(ar.Close(), AR_ERR_CORRUPTED);
}

CO_TEST(Space, BothAreasOfObjectStorageArePaddedAtACommit) {
  const TestStorage storage(Storage::kObjects);
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(16 * AR_PAGE_SIZE));
  const ar_page_range data = WriteRawPages(ar, 20);
  EXPECT_EQ(data.start, uint64_t{1} << 48);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(archive_get_deallocated_space(ar), 12 * AR_PAGE_SIZE);
  ASSERT_EQ(AddRawEntries(ar, 0, 20), 0);
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_GT(archive_get_deallocated_space(ar), 12 * AR_PAGE_SIZE);
  EXPECT_EQ(WriteRawPages(ar, 1).start, data.start + 32);
  EXPECT_TRUE(storage.Files().contains("test.qmrf/0000000000010"));
}

}  // namespace
