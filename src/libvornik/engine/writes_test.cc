#include "libvornik/engine/writes.h"

#include <filesystem>

#include "libvornik/engine/testing/rig.h"
#include "tests/object_store/object_store.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using TestSupport::ObjectStore;

const std::set<std::string> kDurability = {"write", "sync", "sync_dir", "unlink"};

CO_TEST(Writes, BeginAtTheThresholdOrWhenKicked) {
  Rig rig;
  int done = 0;
  rig.io.write.done = [&] { ++done; };
  ASSERT_EQ(WritePages(rig.io, 0, 1023), 0);
  settle();
  EXPECT_TRUE(ar_io_write_is_starving(&rig.io));
  EXPECT_THAT(rig.dir.calls, IsEmpty());

  ASSERT_EQ(WritePages(rig.io, 1023, 3), 0);
  AwaitThat([&] { return done == 1; });
  EXPECT_EQ(ar_io_write_queue_sz(), 2 * kPage);
  ar_io_write_kick(&rig.io);
  AwaitThat([&] { return done == 2; });
  EXPECT_THAT(rig.Requests("write"), ElementsAre("0+1024", "1024+2"));
  ASSERT_EQ(WritePages(rig.io, 1026, 1), 0);
  EXPECT_TRUE(ar_io_write_is_starving(&rig.io));
}

CO_TEST(Writes, MetadataGoesFirstAndRequestsEndAtGapsAndClasses) {
  Rig rig(AR_MODE_REWRITE, 0x7 | AR_IO_SEPARATE_WRITE_CLASSES);
  rig.io.data_area_start = 10 * kPage;
  WritePages(rig.io, 10, 2);
  WritePages(rig.io, 13, 1);
  WritePages(rig.io, 14, 1, 0, /*write_class=*/3);
  WritePages(rig.io, 0, 1);
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  EXPECT_THAT(rig.Requests("write"), ElementsAre("0+1", "10+2", "13+1", "14+1"));
}

CO_TEST(Writes, InRewriteModeOnlyThoseOfOnePageWaitForEachOther) {
  Rig rig(AR_MODE_REWRITE);
  rig.dir.Nth("write", 1, {.held = true});
  WritePages(rig.io, 0, 2, 1);
  WritePages(rig.io, 5, 1);
  WritePages(rig.io, 1, 1, 2);
  ar_io_write_kick(&rig.io);
  AwaitThat(
      [&] { return rig.io.stats.write_requests == 3 && rig.io.write.in_flight <= 3 * kPage; });
  EXPECT_THAT(rig.Requests("write"), ElementsAre("0+2", "5+1"));
  rig.dir.Release();
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  ar_io_forget_pages(&rig.io);
  EXPECT_EQ(CheckPages(rig.io, 1, 1, 2), 0);
}

CO_TEST(Writes, AFailureDuringTheSyncFailsItAndAllThatFollows) {
  const std::tuple<const char*, FaultyDir::Fate, int> cases[] = {
      {"write", {.error = KIV_ERR_IO}, AR_ERR_IO},
      {"write", {.error = KIV_ERR_NO_SPACE}, AR_ERR_NO_SPACE},
      {"write", {.count = 2048}, AR_ERR_NO_SPACE},
      {"open", {.error = KIV_ERR_NOT_PERMITTED}, AR_ERR_ACCESS},
      {"sync", {.error = KIV_ERR_IO}, AR_ERR_IO},
      {"sync_dir", {.error = KIV_ERR_IO}, AR_ERR_IO}};
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    for (const auto& [op, fate, expected] : cases) {
      SCOPED_TRACE(op);
      Rig rig(mode);
      ar_io_set_split_size(&rig.io, 4 * kPage);
      rig.dir.Nth(op, op == std::string("sync_dir") ? 1 : 2, fate);
      ASSERT_EQ(WritePages(rig.io, 0, 10), 0);
      EXPECT_EQ(ar_io_write_sync(&rig.io), expected);
      EXPECT_EQ(ar_io_write_sync(&rig.io), expected);
      EXPECT_EQ(WritePages(rig.io, 10, 1), expected);
      EXPECT_EQ(rig.io.error.code, -fate.error);
    }
  }
}

CO_TEST(Writes, OnlyAFullDiskGivesWayToALaterError) {
  for (const auto& errors :
       {std::pair(KIV_ERR_NO_SPACE, KIV_ERR_IO), {KIV_ERR_IO, KIV_ERR_NO_SPACE}}) {
    Rig rig(AR_MODE_REWRITE);
    rig.dir.judge = [&](const FaultyDir::Call& call) -> FaultyDir::Fate {
      if (call.op != "write") return {};
      return {.error = call.offset == 0 ? errors.first : errors.second, .held = true};
    };
    for (int first : {0, 2}) WritePages(rig.io, first, 1);
    ar_io_write_kick(&rig.io);
    AwaitThat([&] { return rig.Requests("write").size() == 2; });
    rig.dir.Release();
    EXPECT_EQ(ar_io_write_sync(&rig.io), AR_ERR_IO);
  }
}

CO_TEST(Writes, OnAFolderTheBarrierIsASyncAndNewNamesAreSyncedOnce) {
  Rig rig;
  ar_io_set_split_size(&rig.io, 4 * kPage);
  for (int first : {0, 3}) {
    WritePages(rig.io, first, 2);
    ASSERT_EQ(ar_io_write_barrier(&rig.io), 0);
    WritePages(rig.io, first + 2, 1);
    ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  }
  ASSERT_EQ(vol_unlink(&rig.io, 1, nullptr), 0);
  // The first page of a later volume is there before the others.
  EXPECT_THAT(
      rig.dir.Trace(kDurability),
      ElementsAre("write a.qmrf", "sync a.qmrf", "sync_dir", "write a.qmrf", "sync a.qmrf",
                  "write a.qmrf", "write a-0001.qmrf", "sync a-0001.qmrf", "write a-0001.qmrf",
                  "sync a.qmrf", "sync a-0001.qmrf", "sync_dir", "write a-0001.qmrf",
                  "sync a-0001.qmrf", "unlink a-0001.qmrf", "sync_dir"));
}

CO_TEST(Writes, ElsewhereTheBarrierSyncsOnlyWhatMayBeReordered) {
  const std::tuple<ar_mode, uint32_t, uint64_t> cases[] = {
      {AR_MODE_APPEND, 0, 0}, {AR_MODE_REWRITE, 0, 1}, {AR_MODE_REWRITE, AR_IO_OBJECT_STORAGE, 0}};
  for (const auto& [mode, features, syncs] : cases) {
    Rig rig(mode, features);
    EXPECT_EQ(ar_io_write_barrier(&rig.io), 0);
    EXPECT_EQ(rig.io.stats.syncs, syncs);
  }
}

CO_TEST(Writes, AFileGrowsInStepsWhereTheStorageAsksForIt) {
  for (const auto& [split, size] : {std::pair(0, 128 << 20), {1 << 20, 1 << 20}}) {
    Rig rig(AR_MODE_REWRITE, 0x7 | AR_IO_GROW_IN_STEPS);
    ar_io_set_split_size(&rig.io, split);
    for (int first : {1, 3}) WritePages(rig.io, first, 1);
    ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
    EXPECT_EQ(std::filesystem::file_size(rig.path), size);
    EXPECT_EQ(rig.Requests("trunc").size(), 1u);
  }
}

CO_TEST(Writes, AnObjectIsWrittenWholeAndNeverEarly) {
  Rig rig(AR_MODE_APPEND, {}, OpenObjectStore);
  ar_io_set_split_size(&rig.io, 1500 * kPage);
  rig.io.write.threshold = 1;
  ASSERT_EQ(WritePages(rig.io, 0, 1503), 0);
  ar_io_write_queue_wait_empty(&rig.io);
  EXPECT_THAT(rig.Requests("write"), ElementsAre("0+1500"));
  EXPECT_EQ(ar_io_write_waiting_bytes(&rig.io), 3 * kPage);
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  EXPECT_EQ(std::filesystem::file_size(rig.path + "/00000000005dc"), 3 * kPage);
}

CO_TEST(Writes, AnObjectThatFailsFailsTheSyncAndStopsThoseBehindIt) {
  for (const bool at_close : {false, true}) {
    Rig rig(AR_MODE_APPEND, {}, OpenObjectStore);
    ar_io_set_split_size(&rig.io, 4 * kPage);
    if (at_close) rig.dir.Nth("close", 1, {.error = KIV_ERR_IO});
    ObjectStore::Load().SetJudge([at_close](const ObjectStore::Request& request) {
      return ObjectStore::Fate{.Fails = !at_close && request.Operation == "WriteObject"};
    });
    ASSERT_EQ(WritePages(rig.io, 0, 6), 0);
    EXPECT_LT(ar_io_write_sync(&rig.io), 0);
    EXPECT_EQ(rig.Requests("write").size(), 1u);
    ObjectStore::Load().SetJudge([](const auto&) { return ObjectStore::Fate(); });
  }
}

CO_TEST(Writes, ASyncDoesNotCountOnADirectorySyncThatIsStillUnderWay) {
  Rig rig;
  ASSERT_EQ(WritePages(rig.io, 0, 1), 0);
  ar_io_write_queue_wait_empty(&rig.io);
  rig.dir.Nth("sync_dir", 1, {.held = true});
  const kiv_co_ref other = kiv_co_create(nullptr, [&] { return ar_io_sync_dir(&rig.io, nullptr); });
  AwaitThat([&] { return rig.dir.Holds(); });
  EXPECT_EQ(ar_io_write_sync(&rig.io), 0);
  EXPECT_EQ(rig.dir.Trace({"sync_dir"}).size(), 2u);
  rig.dir.Release();
  EXPECT_EQ(kiv_co_join(other), 0);
}

CO_TEST(Writes, APageThatWasNotWrittenNeverComesBackAsTheOneBeforeIt) {
  Rig rig(AR_MODE_REWRITE);
  rig.Fill(4);
  rig.dir.Nth("write", 1, {.error = KIV_ERR_NO_SPACE});
  WritePages(rig.io, 1, 2, 1);
  ASSERT_EQ(ar_io_write_sync(&rig.io), AR_ERR_NO_SPACE);
  ar_io_forget_pages(&rig.io);
  for (int number = 0; number < 4; ++number) {
    EXPECT_EQ(CheckPages(rig.io, number, 1), number % 3 == 0 ? 0 : AR_ERR_NO_SPACE) << number;
  }
}

}  // namespace
