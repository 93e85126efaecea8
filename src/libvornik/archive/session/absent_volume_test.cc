// What happens to the backups of an archive whose last volume is away, for a time or for good, and
// what does not look like it.
#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/pages/format.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/upkeep.h"

namespace {

namespace fs = std::filesystem;

constexpr uint64_t kMiB = 1 << 20;
constexpr uint32_t kAllModes[] = {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_REWRITE};
const Contents kFirst = {{"first", Noise(5 * kMiB, 1)}};
const Contents kThird = {{"third", Noise(8 * kMiB, 3)}};

// How the volume before the last one comes to its end.
enum End { kFull, kClosed };

std::string LastVolume(const TestStorage& storage) {
  return std::next(storage.Files().rbegin())->first;  // Volume 0 is listed behind the others.
}

// An archive of two backups, whose second one lies in its last volume too. In rewrite mode it has
// taken over space.
class TwoBackups {
 public:
  // What follows a closed volume fits into the next one.
  TwoBackups(ar_mode mode, End end)
      : second{{"second", Noise((end == kFull ? 8 : 3) * kMiB, 2)}},
        ar(storage, mode | AR_OPEN_CREATE, SplitAt(4 * kMiB)) {
    BackUp(ar, {{"removed", Noise(3 * kMiB)}});
    BackUp(ar, kFirst);
    EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
    EXPECT_EQ(archive_commit(ar), 0);
    const std::string last_before = LastVolume(storage);
    if (end == kClosed) {
      EXPECT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
    }
    BackUp(ar, second);
    EXPECT_EQ(ar.Close(), 0);
    last = LastVolume(storage);
    EXPECT_NE(last, last_before);
  }

  // Both ways there may be volumes between this one and that of the first backup's commit.
  void MoveLastAway() const { fs::rename(storage.Path(last), Elsewhere()); }
  void MoveLastBack() const { fs::rename(Elsewhere(), storage.Path(last)); }
  std::string Elsewhere() const { return disk.Path("volume"); }

  void ExpectShut() {
    const auto files = storage.Files();
    for (const uint32_t mode : kAllModes) {
      EXPECT_EQ(ar.Open(storage, mode), AR_ERR_FILE_NOT_FOUND) << mode;
      EXPECT_EQ(ar.error.path, storage.Path(last));
    }
    EXPECT_TRUE(storage.Files() == files);
  }

  // The second is slice 3, since the first is 2.
  void ExpectSlices(const std::map<uint32_t, Contents>& slices) {
    ar.Reopen(AR_MODE_READONLY);
    for (const auto& [id, contents] : slices) EXPECT_TRUE(Shown(ar, id) == contents) << id;
    EXPECT_EQ(Validate(ar), 0);
    EXPECT_EQ(ar.Close(), 0);
  }

  const Contents second;
  TestStorage storage, disk;
  TestArchive ar;
  std::string last;
};

CO_TEST(ArchiveAbsentVolume, KeepsTheArchiveShutUntilItIsBack) {
  for (const auto& [mode, end] : {std::pair(AR_MODE_APPEND, kClosed), {AR_MODE_REWRITE, kFull}}) {
    SCOPED_TRACE(mode);
    TwoBackups backups(mode, end);
    backups.MoveLastAway();
    backups.ExpectShut();

    // Its disk was not mounted, and is now.
    fs::create_symlink(backups.Elsewhere() + " of the disk", backups.storage.Path(backups.last));
    backups.ExpectShut();
    fs::rename(backups.Elsewhere(), backups.Elsewhere() + " of the disk");
    backups.ExpectSlices({{2, kFirst}, {3, backups.second}});
    backups.ar.Reopen(mode);
    BackUp(backups.ar, kThird);
    ASSERT_EQ(backups.ar.Close(), 0);
    backups.ExpectSlices({{2, kFirst}, {3, backups.second}, {4, kThird}});
  }
}

// As in an archive of an older version, or after a power cut.
CO_TEST(ArchiveAbsentVolume, IsKnownAgainOnceACommitHasMarkedTheOthers) {
  for (const bool is_torn : {false, true}) {
    TwoBackups backups(AR_MODE_APPEND, kFull);
    for (const auto& [name, bytes] : backups.storage.Files()) {
      if (name == backups.last) continue;
      fs::resize_file(backups.storage.Path(name), bytes.size() - AR_PAGE_SIZE);
      if (is_torn) fs::resize_file(backups.storage.Path(name), bytes.size());
    }
    backups.ar.Reopen(AR_MODE_APPEND);
    BackUp(backups.ar, {{"small", "text"}});
    ASSERT_EQ(backups.ar.Close(), 0);

    // Later writers leave them as they are.
    FaultyDir watched(backups.storage);
    ASSERT_EQ(backups.ar.Open(watched.get(), AR_MODE_APPEND), 0);
    BackUp(backups.ar, {{"small", "text"}});
    ASSERT_EQ(backups.ar.Close(), 0);
    EXPECT_THAT(watched.Trace({"write"}), testing::Each("write " + backups.last));
    backups.MoveLastAway();
    backups.ExpectShut();
  }
}

// The commits in the volumes before it are holes by now.
CO_TEST(ArchiveAbsentVolume, KeepsTheArchiveShutAlsoBehindVolumesThatWerePunched) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(4 * kMiB));
  for (int slice = 1; slice <= 3; ++slice) {
    BackUp(ar, {{"removed", Noise(kMiB, slice)}});
    ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  }
  const Contents kept = {{"kept", Noise(3 * kMiB)}};
  BackUp(ar, kept);
  for (uint32_t slice = 1; slice <= 3; ++slice) {
    ASSERT_EQ(archive_slice_rm(ar, slice, nullptr), 0);
  }
  ASSERT_EQ(archive_punch_holes(ar), 0);
  ASSERT_EQ(ar.Close(), 0);
  const auto files = storage.Files();
  const std::string last = storage.Path(LastVolume(storage));

  fs::rename(last, last + " away");
  for (const uint32_t mode : kAllModes) {
    EXPECT_EQ(ar.Open(storage, mode), AR_ERR_FILE_NOT_FOUND);
    EXPECT_EQ(ar.error.path, last);
  }
  fs::rename(last + " away", last);
  EXPECT_TRUE(storage.Files() == files);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar, 4) == kept);
  EXPECT_EQ(Validate(ar), 0);
}

// A power cut leaves zeros where the file had grown. They may end at any page, also where a volume
// is full.
CO_TEST(ArchiveAbsentVolume, IsNotSeenInWhatACrashLeaves) {
  for (const bool has_link : {false, true}) {
    for (const uint64_t end : {3 * kMiB, 4 * kMiB - AR_PAGE_SIZE, 4 * kMiB}) {
      const TestStorage storage, disk;
      TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(4 * kMiB));
      BackUp(ar, {{"small", "text"}});
      ASSERT_EQ(ar.Close(), 0);
      const uint64_t size = storage.Files().at(ar.name).size();
      fs::resize_file(storage.Path(ar.name), end);
      // Prepared for later, on a disk that need not be there yet.
      if (has_link) fs::create_symlink(disk.Path("volume"), storage.Path("test-0001.qmrf"));

      ar.Reopen(AR_MODE_APPEND);
      BackUp(ar, {{"next", "text"}});
      ASSERT_EQ(ar.Close(), 0);
      EXPECT_EQ(storage.Files().size(), 1u);
      EXPECT_LT(storage.Files().at(ar.name).size(), 2 * size);
      ar.Reopen(AR_MODE_APPEND);
      BackUp(ar, kFirst);
      ar.Reopen(AR_MODE_READONLY);
      EXPECT_TRUE(Shown(ar, 3) == kFirst);
      EXPECT_EQ(fs::exists(disk.Path("volume")), has_link);
    }
  }
}

// The lost volume is laid back one day, when the one before it holds another backup: nothing of
// that may look like the lost one's. It ends in the same volume, so that its commit is the newest.
CO_TEST(ArchiveAbsentVolume, CanBeGivenUp) {
  // Each "b" is a single segment, and both lie at the same place.
  const Contents lost = {{"b", Noise(150'000, 2)}, {"c", Noise(5 * kMiB, 4)}};
  const Contents next = {{"b", Noise(150'000, 3)}, {"c", Noise(5 * kMiB, 4)}};
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    for (const bool is_killed : {false, true}) {
      SCOPED_TRACE(testing::Message() << mode << ' ' << is_killed);
      const TestStorage storage, disk;
      TestArchive ar(storage, mode | AR_OPEN_CREATE, SplitAt(4 * kMiB));
      const Contents first = {{"a", Noise(kMiB)}};
      BackUp(ar, first);
      ASSERT_EQ(archive_commit(ar), 0);
      const uint64_t end_of_first = archive_get_size(ar);
      // As many commits come before the lost backup as will before the next one.
      ar.Reopen(mode);
      ASSERT_EQ(archive_set_meta(ar, AR_META_TYPE, "files"), 0);
      ASSERT_EQ(archive_commit(ar), 0);
      BackUp(ar, lost);
      ASSERT_EQ(ar.Close(), 0);
      const std::string volume = storage.Path("test-0001.qmrf");
      fs::rename(volume, disk.Path("volume"));
      ASSERT_EQ(ar.Open(storage, mode), AR_ERR_FILE_NOT_FOUND);

      ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY, 0), 0);
      EXPECT_TRUE(Shown(ar) == first);
      ASSERT_EQ(ar.Close(), 0);
      ASSERT_EQ(ar.Open(storage, mode, 0, end_of_first), 0);
      if (is_killed) ar.Abandon();
      ar.Reopen(mode);
      BackUp(ar, next);
      ar.Reopen(AR_MODE_READONLY);
      EXPECT_TRUE(Shown(ar, 1) == first);
      EXPECT_TRUE(Shown(ar, 2) == next);
      EXPECT_EQ(Validate(ar), 0);
      ASSERT_EQ(ar.Close(), 0);

      fs::rename(disk.Path("volume"), volume);
      EmptyPageCache();
      ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
      std::string bytes;
      EXPECT_EQ(Get(ar, "b", AR_LATEST_SLICE, &bytes), AR_ERR_CORRUPTED);
    }
  }
}

// A writer commits in a new volume while somebody else opens the archive.
CO_TEST(ArchiveAbsentVolume, IsNotSeenInOneThatHasJustBeenMade) {
  const Contents first = {{"first", "text"}}, second = {{"second", Noise(100'000)}};
  for (size_t meeting = 1;; ++meeting) {
    const TestStorage storage;
    TestArchive writer(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(64 << 10));
    BackUp(writer, first);
    ASSERT_EQ(archive_commit(writer), 0);
    FaultyDir slow(storage);
    bool have_met = false;
    slow.judge = [&](const FaultyDir::Call&) {
      if (slow.calls.size() == meeting) {
        have_met = true;
        BackUp(writer, second);
        EXPECT_EQ(archive_commit(writer), 0);
      }
      return FaultyDir::Fate{};
    };
    TestArchive reader;
    ASSERT_EQ(reader.Open(slow.get(), AR_MODE_READONLY), 0) << meeting;
    slow.judge = nullptr;
    EXPECT_TRUE(Shown(reader, 1) == first);
    if (have_met) continue;
    EXPECT_GT(meeting, 10u);
    return;
  }
}

}  // namespace
