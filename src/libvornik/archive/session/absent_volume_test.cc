// What happens to the backups of an archive whose last volume is away for a time.
#include <filesystem>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/pages/format.h"
#include "libvornik/testing/content.h"
#include "libvornik/upkeep.h"

namespace {

namespace fs = std::filesystem;

constexpr uint64_t kMiB = 1 << 20;
const Contents kFirst = {{"first", Noise(5 * kMiB, 1)}};
const Contents kSecond = {{"second", Noise(8 * kMiB, 2)}};
const Contents kThird = {{"third", Noise(8 * kMiB, 3)}};

// How the volume before the last one comes to its end.
enum End { kFull, kClosed, kClosedByOlderWriter };

// Of a page that closes its volume.
void TakeMarkAway(const std::string& path) {
  std::string bytes = TestSupport::ReadFile(path);
  auto* page = reinterpret_cast<uint8_t*>(&bytes[bytes.size() - AR_PAGE_SIZE]);
  uint8_t& flags = page[AR_PAGE_HEADER_SIZE + 11];
  if (page[1] != AR_PAGE_CI || (flags & AR_CI_CLOSES_VOLUME) == 0) return;
  flags &= ~AR_CI_CLOSES_VOLUME;
  ar_page_fill_header(page, AR_PAGE_CI);
  TestSupport::WriteFile(path, bytes);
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
    const std::string last_before = LastVolume();
    if (end != kFull) {
      EXPECT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
    }
    BackUp(ar, second);
    EXPECT_EQ(ar.Close(), 0);
    if (end == kClosedByOlderWriter) {
      for (const auto& [name, bytes] : storage.Files()) TakeMarkAway(storage.Path(name));
    }
    last = LastVolume();
    EXPECT_NE(last, last_before);
  }

  // Both ways there may be volumes between this one and that of the first backup's commit.
  void MoveLastAway() const { fs::rename(storage.Path(last), Elsewhere()); }
  void MoveLastBack() const { fs::rename(Elsewhere(), storage.Path(last)); }

  // The second is slice 3, since the first is 2.
  void ExpectSlices(const std::map<uint32_t, Contents>& slices) {
    ar.Reopen(AR_MODE_READONLY);
    for (const auto& [id, contents] : slices) EXPECT_TRUE(Shown(ar, id) == contents) << id;
    EXPECT_EQ(Validate(ar), 0);
    EXPECT_EQ(ar.Close(), 0);
  }

  const Contents second;
  TestStorage storage;
  TestArchive ar;
  std::string last;

 private:
  // Volume 0 is listed behind the others.
  std::string LastVolume() const { return std::next(storage.Files().rbegin())->first; }
  std::string Elsewhere() const { return disk_.Path() + "/volume"; }

  TestSupport::TempDir disk_;
};

CO_TEST(ArchiveAbsentVolume, LosesNothingBeforeAnotherCommitTakesItsPlace) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    for (const End end : {kFull, kClosed}) {
      SCOPED_TRACE(testing::Message() << mode << ' ' << end);
      TwoBackups backups(mode, end);
      TestArchive& ar = backups.ar;
      backups.MoveLastAway();
      // Writers come, and are killed before they have committed anything. What they leave reaches
      // beyond the volume that is put back, and has a checkpoint there.
      for (const int parts : {1, 3}) {
        ASSERT_EQ(ar.Open(backups.storage, mode), 0);
        EXPECT_TRUE(Shown(ar, 2) == kFirst);
        ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
        for (int part = 0; part < parts; ++part) {
          ASSERT_EQ(Put(ar, std::to_string(part), Noise(6 * kMiB, 10 + part)), 0);
        }
        ar.Abandon();
      }
      backups.MoveLastBack();
      backups.ExpectSlices({{2, kFirst}, {3, backups.second}});
      ar.Reopen(mode);
      ASSERT_EQ(ar.Close(), 0);
      backups.ExpectSlices({{2, kFirst}, {3, backups.second}});

      backups.MoveLastAway();
      ar.Reopen(mode);
      BackUp(ar, kThird);
      ASSERT_EQ(ar.Close(), 0);
      EXPECT_TRUE(fs::exists(backups.storage.Path(backups.last)));
      backups.ExpectSlices({{2, kFirst}, {3, kThird}});
    }
  }
}

// The pages that closed the volumes before it are holes by now, and so are the commits in these.
CO_TEST(ArchiveAbsentVolume, LosesNothingBehindVolumesThatWerePunched) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(4 * kMiB));
  for (int slice = 1; slice <= 3; ++slice) {
    BackUp(ar, {{"removed", Noise(kMiB, slice)}});
    ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  }
  BackUp(ar, kSecond);
  for (uint32_t slice = 1; slice <= 3; ++slice) {
    ASSERT_EQ(archive_slice_rm(ar, slice, nullptr), 0);
  }
  ASSERT_EQ(archive_punch_holes(ar), 0);
  ASSERT_EQ(ar.Close(), 0);
  const auto files = storage.Files();
  const std::string last = storage.Path(std::next(files.rbegin())->first);

  fs::rename(last, last + " away");
  ar.Reopen(AR_MODE_APPEND);
  ar.Abandon();
  fs::rename(last + " away", last);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar, 4) == kSecond);
  EXPECT_EQ(Validate(ar), 0);
}

CO_TEST(ArchiveAbsentVolume, IsFoundAgainAlsoIfAKilledWriterHasFilledIt) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(4 * kMiB));
  BackUp(ar, kFirst);
  ASSERT_EQ(ar.Close(), 0);
  const std::string last = storage.Path("test-0001.qmrf");
  ar.Reopen(AR_MODE_APPEND);
  BackUp(ar, {{"small", "text"}});
  ASSERT_EQ(ar.Close(), 0);
  fs::resize_file(last, 4 * kMiB);  // As by a writer who was killed.

  fs::rename(last, last + " away");
  ar.Reopen(AR_MODE_APPEND);
  ar.Abandon();
  fs::resize_file(last, 4 * kMiB);
  ar.Reopen(AR_MODE_APPEND);
  ar.Abandon();
  ASSERT_TRUE(fs::exists(storage.Path("test-0002.qmrf")));
  fs::rename(last + " away", last);
  for (const ar_mode mode : {AR_MODE_READONLY, AR_MODE_APPEND}) {
    ar.Reopen(mode);
    EXPECT_TRUE(Shown(ar, 2) == (Contents{{"small", "text"}})) << mode;
    EXPECT_EQ(Validate(ar), 0);
  }
}

CO_TEST(ArchiveAbsentVolume, KeepsTheArchiveShutWhileItsLinkLeadsNowhere) {
  for (const End end : {kFull, kClosed, kClosedByOlderWriter}) {
    TwoBackups backups(AR_MODE_REWRITE, end);
    TestArchive& ar = backups.ar;
    const std::string volume = backups.storage.Path(backups.last);
    const TestSupport::TempDir mount_point;
    const std::string disk = mount_point.Path() + "/disk";
    fs::create_directory(disk);
    fs::copy_file(volume, disk + "/volume");
    fs::remove(volume);
    fs::create_symlink(disk + "/volume", volume);
    fs::rename(disk, disk + " away");
    for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_REWRITE}) {
      EXPECT_EQ(ar.Open(backups.storage, mode), AR_ERR_FILE_NOT_FOUND);
      EXPECT_EQ(ar.error.path, volume);
    }
    fs::rename(disk + " away", disk);

    ar.Reopen(AR_MODE_REWRITE);
    BackUp(ar, kThird);
    ASSERT_EQ(ar.Close(), 0);
    backups.ExpectSlices({{2, kFirst}, {3, backups.second}, {4, kThird}});
  }
}

CO_TEST(ArchiveAbsentVolume, IsNotSeenInALinkThatWasPreparedForALaterOne) {
  const TestStorage storage, disk;
  fs::create_symlink(disk.Path("volume"), storage.Path("test-0001.qmrf"));
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(4 * kMiB));
  BackUp(ar, {{"small", "text"}});
  ar.Reopen(AR_MODE_APPEND);
  BackUp(ar, kFirst);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar, 2) == kFirst);
  EXPECT_TRUE(fs::exists(disk.Path("volume")));
}

}  // namespace
