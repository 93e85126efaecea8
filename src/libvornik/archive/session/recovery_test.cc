#include <filesystem>

#include "libkiv_io/format.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/engine/writes.h"
#include "libvornik/statistics.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/testing/volatile_disk.h"
#include "tests/support/stand_in.h"

namespace {

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

void AppendToFile(const std::string& path, size_t bytes) {
  TestSupport::WriteFile(path, TestSupport::ReadFile(path) + std::string(bytes, 'x'));
}

uint64_t UnusedBytes(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return usage.unused;
}

// Commits 50 entries, and then stops in the midst of so many more pages.
void CommitAndCrash(TestArchive& ar, uint32_t pages) {
  ASSERT_EQ(AddRawEntries(ar, 0, 50), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  for (uint32_t written = 0; written < pages; written += 100) WriteRawPages(ar, 100);
  ar_io_write_queue_wait_empty(ar->io.get());
  ar.Abandon();
  EmptyPageCache();
}

CO_TEST(ArchiveRecovery, AllLeftOverVolumesAreSearchedAndRemoved) {
  // The second is long enough for a checkpoint, which then lies in a left-over.
  for (const auto& [split, pages] : {std::pair(64 << 10, 500), {1 << 20, 4500}}) {
    const TestStorage storage;
    TestArchive ar(storage, kCreate, SplitAt(split));
    CommitAndCrash(ar, pages);
    ASSERT_GT(storage.Files().size(), 17u);

    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(CountRawEntries(ar), 50);
    ar.Reopen(AR_MODE_REWRITE);
    const auto files = storage.Files();
    size_t stored = 0;
    for (const auto& [name, bytes] : files) stored += bytes.size();
    EXPECT_EQ(stored, archive_get_size(ar) + (files.size() - 1) * AR_PAGE_SIZE);  // And marks.
    EXPECT_EQ(AddRawEntries(ar, 50, 50), 0);
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(CountRawEntries(ar), 100);
  }
}

CO_TEST(ArchiveRecovery, AWriteProtectedLeftOverStaysAndTheArchiveGoesOnBehindIt) {
  const TestStorage storage;
  FaultyDir protecting(storage);
  TestArchive ar(storage, kCreate, SplitAt(64 << 10));
  const Contents first = {{"first", Noise(100'000)}}, second = {{"second", Noise(100'000, 2)}};
  BackUp(ar, first);
  CommitAndCrash(ar, 100);
  const auto left = storage.Files();
  ar.configure = [](archive* it) { archive_io_enable_support_for_ro_volumes(it, true); };
  protecting.judge = [&](const FaultyDir::Call& call) {
    const bool changes = call.op == "unlink" || call.op == "trunc" || call.op == "write";
    return FaultyDir::Fate{.error = changes && left.contains(call.name) ? KIV_ERR_NOT_PERMITTED
                                                                        : KIV_ERR_OK};
  };
  ASSERT_EQ(ar.Open(protecting.get(), AR_MODE_APPEND), 0);
  BackUp(ar, second);
  for (const uint32_t mode : {AR_MODE_APPEND, AR_MODE_READONLY}) ar.Reopen(mode);
  EXPECT_TRUE(Shown(ar, 1) == first);
  EXPECT_TRUE(Shown(ar, 2) == second);
  EXPECT_EQ(Validate(ar), 0);
  for (const auto& [name, bytes] : left) EXPECT_TRUE(storage.Files().at(name) == bytes) << name;
}

// A file may have grown on the disk before its data has arrived there.
CO_TEST(ArchiveRecovery, ALeftOverMayHoldWhatTheDiskHadThereBefore) {
  const TestStorage storage;
  FaultyDir watched(storage);
  TestArchive ar(watched.get(), kCreate, SplitAt(1 << 20));
  uint64_t written = 0, durable = 0;
  watched.judge = [&](const FaultyDir::Call& call) {
    if (call.name == "test-0001.qmrf" && call.op == "write") written = call.offset + call.length;
    if (call.name == "test-0001.qmrf" && call.op == "sync") durable = written;
    return FaultyDir::Fate{};
  };
  CommitAndCrash(ar, 400);
  const std::string path = storage.Path("test-0001.qmrf");
  const std::string left = TestSupport::ReadFile(path);
  ASSERT_GT(left.size(), 400'000u);
  TestSupport::WriteFile(path, left.substr(0, durable) + Noise(left.size() - durable));

  ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), 0);
  BackUp(ar, {{"item", Noise(2 << 20)}});
  EXPECT_EQ(ar.Close(), 0);
}

CO_TEST(ArchiveRecovery, ACheckpointShortensTheSearch) {
  for (const Storage kind : {Storage::kFolder, Storage::kService}) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    FaultyDir watched(storage);
    TestArchive ar(storage);
    CommitAndCrash(ar, 9000);
    if (kind == Storage::kService) {
      // The next writer punches the tail, and is killed at once.
      ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), 0);
      EXPECT_GT(archive_get_deallocated_space(ar), 8990 * 4096u);
      EXPECT_TRUE(SpaceAddsUp(ar));
      ar.Abandon();
    }
    ASSERT_EQ(ar.Open(watched.get(), AR_MODE_READONLY), 0);
    uint64_t read = 0;
    for (const FaultyDir::Call& call : watched.calls) read += call.op == "read" ? call.length : 0;
    EXPECT_LT(read, 5u << 20);
    EXPECT_EQ(CountRawEntries(ar), 50);
    EXPECT_TRUE(SpaceAddsUp(ar));
  }
}

CO_TEST(ArchiveRecovery, ATailThatCannotBeCutIsPaddedAndBecomesUnused) {
  // In a folder it is the reader who keeps it. The service may punch its whole pages, or refuse.
  for (const auto& [kind, punched] :
       {std::pair(Storage::kService, 4096u), {Storage::kService, 0u}, {Storage::kFolder, 0u}}) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    FaultyDir refusing(storage);
    if (punched == 0) refusing.Every("punch", {.error = KIV_ERR_LOCKED});
    TestArchive ar(storage);
    ASSERT_EQ(ar.Close(), 0);
    const uint64_t size = storage.Files().at(ar.name).size();
    AppendToFile(storage.Path(ar.name), 5000);
    TestArchive reader(storage, AR_MODE_READONLY);
    EXPECT_EQ(archive_get_size(reader), size);
    if (kind == Storage::kService) {
      ASSERT_EQ(reader.Close(), 0);
    }

    ASSERT_EQ(ar.Open(refusing.get(), AR_MODE_APPEND), 0);
    EXPECT_EQ(archive_get_size(ar), size + 8192);
    EXPECT_EQ(archive_get_deallocated_space(ar), punched);
    EXPECT_EQ(AddRawEntries(ar, 0, 1), 0);
    ar.Reopen(AR_MODE_APPEND);
    // And the copies of both commit pages.
    EXPECT_EQ(UnusedBytes(ar), 8192u - punched + 2 * 4096);
    EXPECT_EQ(CountRawEntries(ar), 1);
  }
}

CO_TEST(ArchiveRecovery, AReturnToAnOlderCommitPunchesNoLaterOne) {
  const TestStorage storage(Storage::kService);
  TestArchive ar(storage);
  ASSERT_EQ(AddRawEntries(ar, 0, 1), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  const uint64_t end = archive_get_size(ar);
  ASSERT_EQ(AddRawEntries(ar, 1, 1), 0);
  ASSERT_EQ(ar.Close(), 0);
  const std::string before = storage.Files().at(ar.name);
  ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND, 0, end), 0);
  EXPECT_EQ(CountRawEntries(ar), 1);
  EXPECT_TRUE(storage.Files().at(ar.name).starts_with(before));
}

CO_TEST(ArchiveRecovery, AWriterSyncsTheCommitThatItFindsBeforeItChangesAnything) {
  const TestStorage storage;
  FaultyDir watched(storage);
  TestArchive ar(storage, kCreate, SplitAt(48 << 10));
  CommitAndCrash(ar, 100);
  ASSERT_EQ(ar.Open(watched.get(), AR_MODE_REWRITE), 0);

  std::vector<std::string> trace = watched.Trace({"sync", "sync_dir", "unlink", "trunc", "write"});
  ASSERT_GT(trace.size(), 3u);
  EXPECT_EQ(trace[0], "sync test-0001.qmrf");
  EXPECT_THAT(trace[1], testing::StartsWith("sync_dir"));
  // Reading only is looking whether it is a volume.
  std::map<std::string, int> opens;
  for (const FaultyDir::Call& call : watched.calls) {
    if (call.op != "open" || call.offset == KIV_O_RDONLY) continue;
    EXPECT_EQ(++opens[call.name], 1) << call.name;
  }
}

// Enough settings for a header of several pages, and perhaps the keys of many users.
void CommitForTheFirstTime(archive* ar, uint32_t keys = 0) {
  const std::string text(250, 't');
  for (uint32_t key = AR_META_TYPE; key <= AR_META_TENANT_ID; ++key) {
    archive_set_meta(ar, static_cast<ar_meta_key>(key), text.c_str());
  }
  AddRawEntries(ar, 0, keys);
  archive_commit(ar);
}

CO_TEST(ArchiveRecovery, AFirstCommitThatWasCutShortBlocksNoLaterOne) {
  int left_behind = 0;
  for (uint64_t seed = 0; seed < 400; ++seed) {
    // Also where a volume would hold less than the header.
    constexpr uint64_t kSplitSizes[] = {0, 4 << 10, 8 << 10, 16 << 10};
    SCOPED_TRACE(seed);
    VolatileDisk disk(VolatileDisk::kLocal, seed);
    disk.DieAfter(static_cast<int>(seed % 7));
    TestArchive ar;
    ar.configure = SplitAt(kSplitSizes[seed % 4]);
    if (ar.Open(disk.dir(), kCreate) == 0) {
      CommitForTheFirstTime(ar, seed % 8 == 0 ? 40 : 0);
      ar.Abandon();
    }
    seed % 3 == 0 ? disk.Revive() : disk.CutPower();
    if (ar.Open(disk.dir(), AR_MODE_APPEND) == AR_ERR_CORRUPTED) ++left_behind;
    if (archive_is_opened(ar)) ar.Abandon();
    ASSERT_EQ(ar.Open(disk.dir(), kCreate), 0);
    archive_set_dedup(ar, true);
    ASSERT_EQ(archive_commit(ar), 0);
    ar.Reopen(AR_MODE_READONLY);
  }
  EXPECT_GT(left_behind, 40);
}

CO_TEST(ArchiveRecovery, OfAFirstCommitAnySectorMayBeAllThatIsLeft) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  const std::string first_page = TestSupport::ReadFile(path).substr(0, AR_PAGE_SIZE);
  for (size_t sector = 0; sector < AR_PAGE_SIZE; sector += 512) {
    std::string left(AR_PAGE_SIZE, '\0');
    left.replace(sector, 512, first_page, sector, 512);
    TestSupport::WriteFile(path, left);
    EXPECT_EQ(ar.Open(storage, kCreate), 0) << sector;
    if (archive_is_opened(ar)) ar.Abandon();
  }
}

// Nothing of an earlier attempt may lie among the new pages, and the first says whose the others
// are.
CO_TEST(ArchiveRecovery, AFirstCommitReachesTheDiskInAnOrderThatTellsWhatIsLeftOfIt) {
  const TestStorage storage;
  TestSupport::WriteFile(storage.Path(TestArchive::kName), "");
  FaultyDir watched(storage);
  TestArchive ar(watched.get());
  CommitForTheFirstTime(ar);
  ASSERT_EQ(ar.Close(), 0);
  std::string order;
  for (const FaultyDir::Call& call : watched.calls) {
    if (call.op == "sync") order += "sync ";
    if (call.op == "write") order += kiv_format("%zu+%zu ", call.offset / 4096, call.length / 4096);
  }
  EXPECT_EQ(order, "sync 0+1 sync 1+2 sync 3+2 sync ");
}

// Under version 2 of its protocol, a file cannot be emptied.
CO_TEST(ArchiveRecovery, AFirstCommitThatTheServiceHasCutShortBlocksNoLaterOne) {
  for (const bool version2 : {false, true}) {
    const TestStorage service(Storage::kService);
    service.service().Tell("configure",
                           kiv_format(R"({"gateway": {"capabilities": {"proto_v2": %s}}})",
                                      version2 ? "true" : "false"));
    TestArchive ar(service);
    CommitForTheFirstTime(ar);
    ASSERT_EQ(ar.Close(), 0);
    const std::string path = service.Path(ar.name);
    const std::string whole = TestSupport::ReadFile(path);
    for (const size_t end : {size_t{1}, size_t{700}, size_t{5000}, whole.size() - 8000}) {
      SCOPED_TRACE(testing::Message() << version2 << ' ' << end);
      std::string left = whole.substr(0, end);
      // So may the next writer's.
      for (int crash = 0; crash < 2; ++crash) {
        TestSupport::WriteFile(path, left);
        ASSERT_EQ(ar.Open(service, kCreate), 0);
        ASSERT_EQ(archive_commit(ar), 0);
        EXPECT_TRUE(SpaceAddsUp(ar));
        ar.Reopen(AR_MODE_APPEND);
        BackUp(ar, {{"item", "text"}});
        ar.Reopen(AR_MODE_READONLY);
        EXPECT_EQ(Shown(ar), (Contents{{"item", "text"}}));
        EXPECT_EQ(Validate(ar), 0);
        const uint64_t end_of_header = ar->position->first_ci_offs;
        ASSERT_EQ(ar.Close(), 0);
        left = TestSupport::ReadFile(path).substr(0, end_of_header + 100);
      }
    }
  }
}

// The volume's beginning was given back, and at its end a power cut has left half a page.
CO_TEST(ArchiveRecovery, AVolumeWithoutAnIntactPageAtEitherEndIsStillOne) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate,
                 [](archive* each) { archive_set_punch_hole_thresholds(each, 0, 0, 4096); });
  ASSERT_EQ(archive_commit(ar), 0);
  ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  for (const uint64_t seed : {1, 2}) BackUp(ar, {{"item", Noise(200'000, seed)}});
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  ASSERT_EQ(ar.Close(), 0);

  const std::string path = storage.Path("test-0001.qmrf");
  const std::string left = TestSupport::ReadFile(path);
  ASSERT_GE(left.find_first_not_of('\0'), 64u << 10);
  std::string tail(20 * AR_PAGE_SIZE, '\0');
  tail.replace(tail.size() - 512, 512, Noise(512));
  TestSupport::WriteFile(path, left + tail);
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND}) {
    ASSERT_EQ(ar.Open(storage, mode), 0);
    EXPECT_TRUE(Shown(ar) == (Contents{{"item", Noise(200'000, 2)}}));
    ASSERT_EQ(ar.Close(), 0);
  }
}

// It has no pages but those of headers and commits, either.
CO_TEST(ArchiveRecovery, ABackupOfMereFoldersIsNotTakenForAFirstCommit) {
  const TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"folder", ""}});
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  std::string file = TestSupport::ReadFile(path);
  for (size_t page = 0; page < file.size(); page += AR_PAGE_SIZE) {
    if (file[page + 1] == AR_PAGE_CI) file.replace(page, AR_PAGE_SIZE, AR_PAGE_SIZE, '\0');
    ASSERT_LE(file[page + 1], AR_PAGE_HDR);
  }
  for (const size_t also_lost : {0, 1}) {
    file.replace(0, also_lost * AR_PAGE_SIZE, also_lost * AR_PAGE_SIZE, '\0');
    TestSupport::WriteFile(path, file);
    EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_CORRUPTED);
    EXPECT_TRUE(TestSupport::ReadFile(path) == file);
  }
}

// Archives of older writers may have their first commit page in a later volume, which began early
// if there was room for that page and not for its copy.
CO_TEST(ArchiveRecovery, AFirstVolumeWhoseFollowersWereMovedAwayIsNotEmptied) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_commit(ar), 0);
  const uint64_t end_of_header = ar->position->first_ci_offs;
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  const std::string whole = TestSupport::ReadFile(path);
  for (const uint32_t room : {0u, AR_PAGE_SIZE}) {
    TestSupport::WriteFile(path, whole);
    ForgeLastCommit(
        path, [&](ForgedCommit& commit) { commit.fixed.space.split_size = end_of_header + room; });
    const std::string header = TestSupport::ReadFile(path).substr(0, end_of_header);
    TestSupport::WriteFile(path, header);
    EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_CORRUPTED);
    EXPECT_TRUE(TestSupport::ReadFile(path) == header);
  }
}

// Nothing in them tells what they are, and the first open leaves an empty volume 0 to lock.
CO_TEST(ArchiveRecovery, NoArchiveIsBegunAmongVolumesWhoseFirstOnesWereMovedAway) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(64 << 10));
  BackUp(ar, {{"item", Noise(400'000)}});
  ASSERT_EQ(ar.Close(), 0);
  for (const char* moved : {"test.qmrf", "test-0001.qmrf"}) {
    std::filesystem::remove(storage.Path(moved));
  }
  std::filesystem::remove(storage.Path(storage.Files().rbegin()->first));
  ASSERT_GT(storage.Files().size(), 2u);
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_CORRUPTED);
}

}  // namespace
