#include <sys/resource.h>

#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/local.h"
#include "libvornik/orvel.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/upkeep.h"
#include "platform/file_control.h"

namespace {

using TestSupport::WriteFile;

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

void Describe(archive* ar, const std::string& text) {
  EXPECT_EQ(archive_set_meta(ar, AR_META_DESCRIPTION, text.c_str()), 0);
  EXPECT_EQ(archive_commit(ar), 0);
}

std::string Description(archive* ar) { return archive_get_meta(ar, AR_META_DESCRIPTION); }

void ExpectWhatTheFirstProcessWrote(archive* ar) {
  EXPECT_EQ(Description(ar), hex_encode(archive_get_uuid(ar)));
  EXPECT_EQ(archive_get_meta(ar, AR_META_CENTRALIZED_PLAN_ID), std::string(256, 'p'));
  EXPECT_STREQ(archive_get_meta(ar, AR_META_TYPE), "");
  EXPECT_EQ(archive_get_compr_lvl(ar), AR_COMPR_HIGH);
  EXPECT_TRUE(archive_get_dedup(ar));
  EXPECT_EQ(archive_get_commit_seq(ar), 2u);
  EXPECT_GT(archive_get_mtime(ar), archive_get_ctime(ar) + 3'000'000);
  EXPECT_EQ(CountRawEntries(ar), 200);
  EXPECT_EQ(archive_set_meta(ar, AR_META_TYPE, "other"), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_commit(ar), 0);
}

CO_TEST(ArchiveOpen, ASecondProcessReadsWhatWasCommittedAndChangesNoByte) {
  if (const auto address = FirstProcessSays()) {
    const TestStorage storage(*address);
    return ExpectWhatTheFirstProcessWrote(TestArchive(storage, AR_MODE_READONLY | AR_OPEN_CREATE));
  }
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    TestArchive ar(storage, kCreate, SplitAt(64 << 10));
    archive_set_meta(ar, AR_META_TYPE, "to be removed");
    archive_set_meta(ar, AR_META_CENTRALIZED_PLAN_ID, std::string(300, 'p').c_str());
    archive_set_compr_lvl(ar, AR_COMPR_HIGH);
    archive_set_dedup(ar, true);
    ASSERT_EQ(AddRawEntries(ar, 0, 100), 0);
    ASSERT_EQ(archive_commit(ar), 0);
    ASSERT_EQ(archive_commit(ar), 0);  // Has nothing to record.

    ar.Reopen(kCreate);
    ASSERT_EQ(AddRawEntries(ar, 100, 100), 0);
    Describe(ar, hex_encode(archive_get_uuid(ar)));
    archive_set_time_shift(ar, 3'600'000);
    archive_set_meta(ar, AR_META_TYPE, nullptr);
    ASSERT_EQ(ar.Close(), 0);

    const auto files = storage.Files();
    RunInSecondProcess(storage.address());
    EXPECT_TRUE(storage.Files() == files);
    if (kind != Storage::kObjects) continue;

    // The objects can also be read as a folder.
    const TestStorage folder("0\n" + storage.Path(""));
    EmptyPageCache();
    ExpectWhatTheFirstProcessWrote(TestArchive(folder, AR_MODE_READONLY));
  }
}

CO_TEST(ArchiveOpen, OnlyAMissingOrEmptyFileBecomesAnArchive) {
  const TestStorage storage;
  TestArchive ar;
  const std::string path = storage.Path(ar.name);
  EXPECT_EQ(ar.Open(storage, AR_MODE_APPEND), AR_ERR_FILE_NOT_FOUND);
  EXPECT_EQ(ar.error.path, path);
  EXPECT_EQ(ar.Open(storage, AR_MODE_READONLY | AR_OPEN_CREATE), AR_ERR_FILE_NOT_FOUND);
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  ar.Abandon();
  EXPECT_TRUE(storage.Files().empty());

  for (const std::string& strange :
       {Noise(1), Noise(4096), Noise(3'000'000), std::string(512, '\0') + Noise(1000),
        std::string(5000, '\0') + Noise(1000)}) {
    WriteFile(path, strange);
    EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_CORRUPTED);
    EXPECT_TRUE(TestSupport::ReadFile(path) == strange);
  }
  WriteFile(path, "");
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND}) {
    EXPECT_EQ(ar.Open(storage, mode), AR_ERR_CORRUPTED);
  }
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_NE(archive_get_uuid(ar), ar_uuid{});
}

CO_TEST(ArchiveOpen, ASecondWriterIsRefusedAndHarmsNothing) {
  if (const auto address = FirstProcessSays()) {
    const TestStorage storage(*address);
    // The service's client waits for a lock until its deadline, which may also fall into a request.
    if (storage.kind() == Storage::kService)
      ar_io_orvel_get_dir_timeout(storage)[AR_ORVEL_OPEN] = 300;
    int result = AR_ERR_NET_TIMEOUT;
    for (int attempt = 0; attempt < 100 && result == AR_ERR_NET_TIMEOUT; ++attempt) {
      result = TestArchive().Open(storage, kCreate);
    }
    EXPECT_EQ(result, AR_ERR_LOCKED);
    return;
  }
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    TestArchive ar(storage, kCreate, SplitAt(64 << 10));
    RunInSecondProcess(storage.address());
    if (kind != Storage::kService) {
      EXPECT_EQ(TestArchive().Open(storage, kCreate), AR_ERR_LOCKED);
      // Another archive of the folder comes and goes, which leaves this one locked.
      TestArchive neighbour;
      neighbour.name = "other.qmrf";
      ASSERT_EQ(neighbour.Open(storage, kCreate), 0);
    }
    ASSERT_EQ(AddRawEntries(ar, 0, 200), 0);
    ASSERT_EQ(archive_commit(ar), 0);
    RunInSecondProcess(storage.address());
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(CountRawEntries(ar), 200);
  }
}

CO_TEST(ArchiveOpen, OfTwoCreatorsOneWinsWhereverTheyMeet) {
  for (size_t meeting = 1;; ++meeting) {
    const TestStorage storage;
    FaultyDir slow(storage);
    TestArchive first, second;
    std::optional<int> of_second;
    slow.judge = [&](const FaultyDir::Call&) {
      if (slow.calls.size() == meeting) of_second = second.Open(storage, kCreate);
      return FaultyDir::Fate{};
    };
    const int of_first = first.Open(slow.get(), kCreate);
    slow.judge = nullptr;
    if (!of_second) {
      EXPECT_GT(meeting, 4u);
      return;
    }

    EXPECT_THAT((std::array{of_first, *of_second}),
                testing::UnorderedElementsAre(0, AR_ERR_LOCKED));
    TestArchive& winner = of_first == 0 ? first : second;
    Describe(winner, "won");
    winner.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(Description(winner), "won");
  }
}

CO_TEST(ArchiveOpen, ALockOnADeletedFileIsNone) {
  for (const bool is_made_anew : {false, true}) {
    const TestStorage storage;
    FaultyDir slow(storage);
    TestArchive first(storage), second, third;
    slow.judge = [&](const FaultyDir::Call& call) {
      if (call.op != "lock" || !archive_is_opened(first)) return FaultyDir::Fate{};
      first.Abandon();
      if (is_made_anew) {
        EXPECT_EQ(third.Open(storage, kCreate), 0);
      }
      return FaultyDir::Fate{};
    };
    EXPECT_EQ(second.Open(slow.get(), kCreate), AR_ERR_LOCKED) << is_made_anew;
  }
}

CO_TEST(ArchiveOpen, ModesThatTheStorageOrTheCallerRulesOutAreRefused) {
  TestArchive ar;
  for (const Storage kind : {Storage::kService, Storage::kObjects}) {
    const TestStorage storage(kind);
    EXPECT_EQ(ar.Open(storage, AR_MODE_REWRITE | AR_OPEN_CREATE), AR_ERR_NOT_SUPPORTED);
    EXPECT_TRUE(storage.Files().empty());
  }
  const TestStorage storage;
  ar.configure = [](archive* it) { archive_set_allow_write_mode_change(it, false); };
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  ASSERT_EQ(ar.Close(), 0);
  EXPECT_EQ(ar.Open(storage, AR_MODE_REWRITE), AR_ERR_READ_ONLY);
  ar.configure = [](archive* it) { archive_set_compatibility(it, AR_COMPAT_STABLE_1_7); };
  EXPECT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
  ASSERT_EQ(ar.Close(), 0);
  EXPECT_EQ(ar.Open(storage, AR_MODE_APPEND), AR_ERR_VERSION);
}

CO_TEST(ArchiveOpen, AnOlderCommitCanBeReadAndReturnedTo) {
  const TestStorage storage;
  TestArchive ar(storage);
  Describe(ar, "old");
  const uint64_t end_of_old = archive_get_size(ar);
  archive_set_split_size(ar, 2 * end_of_old);
  Describe(ar, "newer");
  Describe(ar, "newest");
  ASSERT_EQ(ar.Close(), 0);
  ASSERT_EQ(storage.Files().size(), 2u);

  EXPECT_EQ(ar.Open(storage, AR_MODE_READONLY, AR_ANY_VOLUME, end_of_old), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(ar.Open(storage, AR_MODE_READONLY, 7), AR_ERR_FILE_NOT_FOUND);
  EXPECT_EQ(ar.Open(storage, AR_MODE_READONLY, 0, end_of_old - 4097), AR_ERR_CORRUPTED);

  ar_io_file* file = nullptr;
  ASSERT_EQ(ar_io_open_local_file(storage.Path(ar.name), 0, nullptr, &file, nullptr), 0);
  archive* single = archive_alloc();
  ASSERT_EQ(archive_open_single_file(single, file, AR_NO_OFFSET, nullptr), 0);
  EXPECT_EQ(Description(single), "newer");
  EXPECT_EQ(archive_close(single, nullptr), 0);
  archive_free(single);

  ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND, 0, end_of_old), 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(Description(ar), "old");
  EXPECT_EQ(storage.Files().size(), 1u);
}

// An older copy was put back and went another way, up to the commit number that the cache knows.
CO_TEST(ArchiveOpen, ACommitOfTheSameNumberFromAnotherWriterIsReadAnew) {
  const TestStorage storage, elsewhere;
  TestArchive ar(storage);
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  WriteFile(elsewhere.Path(ar.name), TestSupport::ReadFile(path));

  const auto back_up = [](ar_io_dir* dir, const Contents& contents) {
    TestArchive writer(dir, AR_MODE_APPEND);
    BackUp(writer, contents);
  };
  const Contents first = {{"a", std::string(90, 'a')}, {"b", std::string(90, 'b')}};
  const Contents second = {{"a", std::string(90, 'c')}, {"b", std::string(90, 'd')}};
  back_up(storage, first);
  back_up(elsewhere, second);

  TestArchive reader(storage, AR_MODE_READONLY);
  std::string bytes;
  EXPECT_EQ(Get(reader, "a", AR_LATEST_SLICE, &bytes), 0);
  std::filesystem::rename(elsewhere.Path(ar.name), path);
  const TestArchive newcomer(storage, AR_MODE_READONLY);
  ASSERT_EQ(archive_get_commit_seq(newcomer), archive_get_commit_seq(reader));
  // Whoever still has the old file open goes on there, and neither sees the other's pages.
  EXPECT_EQ(Shown(reader), first);
  EXPECT_EQ(Shown(newcomer), second);
  EXPECT_EQ(Shown(reader), first);
}

// The same, but the copy is no older: only its writer moves on.
CO_TEST(ArchiveOpen, AWriterOfACopyInTheFilesPlaceLeavesTheOldFilesReaderAlone) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  const Contents before = {{"a", Noise(1 << 20, 1)}};
  BackUp(ar, before);
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  TestArchive reader(storage, AR_MODE_READONLY);
  std::filesystem::copy_file(path, path + ".new");
  std::filesystem::rename(path + ".new", path);

  ar.Reopen(AR_MODE_REWRITE);
  BackUp(ar, {{"b", Noise(1 << 20, 2)}});
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  BackUp(ar, {{"c", Noise(1 << 20, 3)}});  // Where the first lay.
  EXPECT_TRUE(Shown(reader) == before);
}

CO_TEST(ArchiveOpen, AWriteProtectedVolumeIsFollowedByANewOne) {
  const TestStorage storage;
  FaultyDir protecting(storage);
  TestArchive ar(storage);
  Describe(ar, "before");
  ASSERT_EQ(ar.Close(), 0);
  const std::string before = storage.Files().at(ar.name);

  ar.configure = [](archive* it) { archive_io_enable_support_for_ro_volumes(it, true); };
  protecting.judge = [&](const FaultyDir::Call& call) {
    if (call.op != "write" || call.name != ar.name) return FaultyDir::Fate{};
    *archive_get_io_error(ar) = {.code = EACCES, .kind = AR_ERROR_KIND_ERRNO};
    return FaultyDir::Fate{.error = KIV_ERR_AUTH};
  };
  ASSERT_EQ(ar.Open(protecting.get(), AR_MODE_APPEND), 0);
  Describe(ar, "after");
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(Description(ar), "after");
  EXPECT_TRUE(storage.Files().at(ar.name) == before);
}

// As on a FAT file system, at 4 GiB.
CO_TEST(ArchiveOpen, AnArchiveGoesOnInItsNextVolumeWhereItsFileMayNotGrow) {
  constexpr rlim_t kLimit = 3'000'000;
  for (const uint32_t mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    const TestStorage storage;
    TestArchive ar(storage, mode | AR_OPEN_CREATE);
    const Contents first = {{"a", Noise(2'000'000, 1)}}, second = {{"b", Noise(5'000'000, 2)}};
    BackUp(ar, first);
    ASSERT_EQ(ar.Close(), 0);

    Platform::IgnoreFileSizeSignal();
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit limited = {kLimit, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limited);
    ar.Reopen(mode);
    BackUp(ar, second);
    EXPECT_EQ(ar.Close(), 0);
    setrlimit(RLIMIT_FSIZE, &usual);

    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar, 1) == first);
    EXPECT_TRUE(Shown(ar, 2) == second);
    EXPECT_EQ(storage.Files().size(), 3u);
  }
}

}  // namespace
