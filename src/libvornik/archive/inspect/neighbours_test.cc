// An archive touches no file that it did not make, whatever the file is called.
#include <cstring>
#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/inspect.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;
const Contents kContents = {{"item", Noise(100'000)}};

void CopyFile(const TestStorage& storage, const std::string& from, const std::string& to) {
  fs::copy_file(storage.Path(from), storage.Path(to));
}

// What people keep beside "test.qmrf". Gives its bytes.
Files AddNeighbours(const TestStorage& storage) {
  TestArchive other;
  other.name = "other.qmrf";
  EXPECT_EQ(other.Open(storage, kCreate), 0);
  EXPECT_EQ(other.Close(), 0);
  CopyFile(storage, "other.qmrf", "test-2024.qmrf");
  const Files neighbours = {{"test-0003.qmrf", "Notes on this archive"},
                            {"test-2026.qmrf", std::string(5000, 't')},
                            {"test-2025.qmrf/notes", "in a folder"},
                            {"TEST.qmrf/notes", "in a folder that is listed first"},
                            {"test.qmrf-0001", "a"}};
  for (const auto& [name, bytes] : neighbours) {
    fs::create_directories(fs::path(storage.Path(name)).parent_path());
    TestSupport::WriteFile(storage.Path(name), bytes);
  }
  return storage.Files();
}

bool AreThere(const TestStorage& storage, const Files& neighbours) {
  const Files files = storage.Files();
  return std::includes(files.begin(), files.end(), neighbours.begin(), neighbours.end());
}

CO_TEST(ArchiveNeighbours, SurviveAllThatAnArchiveGoesThrough) {
  const TestStorage storage;
  Files neighbours = AddNeighbours(storage);
  // They alone make no archive.
  EXPECT_EQ(archive_delete(storage, TestArchive::kName, nullptr), 0);
  EXPECT_EQ(TestArchive().Open(storage, AR_MODE_APPEND), AR_ERR_FILE_NOT_FOUND);

  TestArchive ar(storage, kCreate, SplitAt(64 << 10));
  BackUp(ar, kContents);
  ASSERT_EQ(ar.Close(), 0);
  ASSERT_TRUE(fs::exists(storage.Path("test-0001.qmrf")));
  CopyFile(storage, ar.name, "test-20261226.qmrf");
  neighbours["test-20261226.qmrf"] = storage.Files().at(ar.name);

  FaultyDir watched(storage);
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_REWRITE}) {
    EmptyPageCache();
    ASSERT_EQ(ar.Open(watched.get(), mode), 0) << mode;
    EXPECT_TRUE(Shown(ar) == kContents);
    ASSERT_EQ(ar.Close(), 0);
  }
  // At most their beginnings are looked at.
  for (const FaultyDir::Call& call : watched.calls) {
    if (!neighbours.contains(call.name)) continue;
    EXPECT_NE(call.op, "lock") << call.name;
    EXPECT_LE(call.offset + call.length, 64u << 10) << call.name;
  }
  EXPECT_TRUE(AreThere(storage, neighbours));
  EXPECT_EQ(archive_delete(storage, ar.name, nullptr), 0);
  EXPECT_TRUE(storage.Files() == neighbours);

  // Not even one that has the archive's own name.
  neighbours[ar.name] = "text";
  TestSupport::WriteFile(storage.Path(ar.name), "text");
  EXPECT_EQ(archive_delete(storage, ar.name, nullptr), AR_ERR_CORRUPTED);
  EXPECT_TRUE(storage.Files() == neighbours);
}

// Copies of its own later volumes, and the last one of an archive that had its name before.
CO_TEST(ArchiveNeighbours, MayLookLikeLaterVolumes) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(64 << 10));
  BackUp(ar, {{"earlier", Noise(300'000)}});
  ASSERT_EQ(ar.Close(), 0);
  const std::string earlier = storage.Files().at("test-0005.qmrf");
  ASSERT_EQ(archive_delete(storage, ar.name, nullptr), 0);

  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  BackUp(ar, {{"item", Noise(200'000)}});
  ASSERT_EQ(ar.Close(), 0);
  const Files volumes = storage.Files();
  ASSERT_EQ(volumes.size(), 4u);
  Files neighbours = {{"test-0004.qmrf", volumes.at("test-0003.qmrf")},
                      {"test-0005.qmrf", earlier},
                      {"test-0007.qmrf", volumes.at("test-0003.qmrf")},
                      {"test-0009.qmrf", volumes.at("test-0001.qmrf")}};
  for (const auto& [name, bytes] : neighbours) TestSupport::WriteFile(storage.Path(name), bytes);
  fs::create_symlink("test-2026.qmrf", storage.Path("test-2026.qmrf"));  // Leads round in a circle.

  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_REWRITE}) {
    EmptyPageCache();
    ASSERT_EQ(ar.Open(storage, mode), 0) << mode;
    EXPECT_TRUE(Shown(ar) == (Contents{{"item", Noise(200'000)}}));
    ASSERT_EQ(ar.Close(), 0);
  }
  EXPECT_EQ(archive_delete(storage, "test-0007.qmrf", nullptr), AR_ERR_INVALID_PARAMS);
  fs::remove(storage.Path("test-2026.qmrf"));
  EXPECT_TRUE(AreThere(storage, volumes));
  EXPECT_EQ(archive_delete(storage, ar.name, nullptr), 0);
  EXPECT_TRUE(storage.Files() == neighbours);

  // A new archive may begin beside copies, and takes none along if it comes to nothing. What could
  // be all that is left of an archive is in its way.
  EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_CORRUPTED);
  neighbours.erase("test-0005.qmrf");
  fs::remove(storage.Path("test-0005.qmrf"));
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  ASSERT_EQ(ar.Close(), 0);
  EXPECT_EQ(archive_delete(storage, ar.name, nullptr), 0);
  EXPECT_TRUE(storage.Files() == neighbours);
}

CO_TEST(ArchiveNeighbours, AreNotWrittenOverByTheNextVolume) {
  enum { kText, kCopy, kFolder };
  for (const auto kind : {kText, kCopy, kFolder}) {
    const TestStorage storage;
    TestArchive ar(storage, kCreate, SplitAt(64 << 10));
    ASSERT_EQ(archive_commit(ar), 0);
    const std::string taken = kind == kFolder ? "test-0001.qmrf/notes" : "test-0001.qmrf";
    if (kind == kFolder) fs::create_directory(storage.Path("test-0001.qmrf"));
    if (kind == kCopy) {
      CopyFile(storage, ar.name, taken);
    } else {
      TestSupport::WriteFile(storage.Path(taken), "mine");
    }
    const std::string before = storage.Files().at(taken);

    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
    const int written = Put(ar, "item", Noise(200'000));
    EXPECT_EQ(written != 0 ? written : archive_commit(ar), AR_ERR_EXISTS);
    EXPECT_EQ(ar.Close(), AR_ERR_EXISTS);
    EXPECT_EQ(ar.error.path, storage.dir()->path + "/test-0001.qmrf");
    ar.Reopen(AR_MODE_APPEND);
    ASSERT_EQ(ar.Close(), 0);
    EXPECT_EQ(storage.Files().at(taken), before);
  }
}

CO_TEST(ArchiveNeighbours, MayBeginWithZerosAsDiskImagesDo) {
  const TestStorage storage;
  const std::string image = std::string(512, '\0') + Noise(3 << 20);
  TestSupport::WriteFile(storage.Path("test-0001.qmrf"), image);
  FaultyDir watched(storage);
  TestArchive ar(watched.get());
  BackUp(ar, kContents);
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND}) ar.Reopen(mode);
  uint64_t read = 0;
  for (const FaultyDir::Call& call : watched.calls) {
    if (call.op == "read" && call.name == "test-0001.qmrf") read += call.length;
  }
  EXPECT_LT(read, 1u << 20);
  EXPECT_TRUE(Shown(ar) == kContents);
  EXPECT_TRUE(storage.Files().at("test-0001.qmrf") == image);
}

// A file system that ignores case also for letters beyond ASCII, in an archive's name.
class CaselessDir : public FaultyDir {
 public:
  explicit CaselessDir(ar_io_dir* inner) : FaultyDir(inner) {
    static decltype(ar_io_dir_ops::open_file) open;
    static decltype(ar_io_dir_ops::stat) stat;
    static decltype(ar_io_dir_ops::unlink_file) unlink;
    ar_io_dir_ops& ops = get()->ops;
    open = ops.open_file;
    stat = ops.stat;
    unlink = ops.unlink_file;
    ops.open_file = [](ar_io_dir* dir, const std::string& name, uint32_t flags, ar_io_file** file,
                       ar_error* error) { return open(dir, Stored(name), flags, file, error); };
    ops.stat = [](ar_io_dir* dir, const std::string& name, uint32_t flags, kiv_stat* status,
                  ar_error* error) { return stat(dir, Stored(name), flags, status, error); };
    ops.unlink_file = [](ar_io_dir* dir, const std::string& name, ar_error* error) {
      return unlink(dir, Stored(name), error);
    };
  }

 private:
  static std::string Stored(std::string name) {
    if (name.starts_with("é")) name.replace(0, std::strlen("é"), "É");
    return name;
  }
};

CO_TEST(ArchiveNeighbours, AreNoVolumesInAnotherSpelling) {
  const TestStorage storage;
  CaselessDir caseless(storage);
  TestArchive ar;
  ar.configure = SplitAt(64 << 10);
  std::map<uint32_t, Contents> slices;
  for (const char* name : {"Étude.qmrf", "Étude.qmrf", "étude.qmrf", "Étude.qmrf"}) {
    ar.name = name;
    ASSERT_EQ(ar.Open(caseless.get(), kCreate), 0);
    const auto id = static_cast<uint32_t>(slices.size() + 1);
    slices[id] = {{name, Noise(100'000, id)}};
    BackUp(ar, slices[id]);
    ASSERT_EQ(ar.Close(), 0);
  }
  ar.Reopen(AR_MODE_READONLY);
  for (const auto& [id, contents] : slices) EXPECT_TRUE(Shown(ar, id) == contents) << id;
}

CO_TEST(ArchiveNeighbours, ANameThatEndsLikeAVolumesLeadsToNoOtherArchive) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(64 << 10));
  BackUp(ar, kContents);
  ASSERT_EQ(ar.Close(), 0);
  CopyFile(storage, ar.name, "test-2024.qmrf");
  CopyFile(storage, ar.name, "moved-2024.qmrf");
  TestSupport::WriteFile(storage.Path("test-2025.qmrf"), "text");
  const Files files = storage.Files();

  TestArchive other;
  for (const char* name :
       {"test-2024.qmrf", "moved-2024.qmrf", "test-2025.qmrf", "test-2026.qmrf", "new-2026.qmrf"}) {
    SCOPED_TRACE(name);
    other.name = name;
    for (const uint32_t mode : {uint32_t{AR_MODE_READONLY}, kCreate}) {
      EXPECT_EQ(other.Open(storage, mode), AR_ERR_INVALID_PARAMS);
      EXPECT_THAT(other.error.message, testing::HasSubstr("digits"));
    }
    EXPECT_EQ(archive_delete(storage, name, nullptr), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_dump_headers(storage, name, AR_ANY_VOLUME, AR_NO_OFFSET, nullptr),
              AR_ERR_INVALID_PARAMS);
  }
  EXPECT_TRUE(storage.Files() == files);

  other.name = "test-0001.qmrf";
  ASSERT_EQ(other.Open(storage, AR_MODE_READONLY), 0);
  EXPECT_TRUE(Shown(other) == kContents);
}

// Lets somebody make the archive during the nth call of its deletion, which finds nothing or just a
// later volume. False if there were fewer calls.
bool DeleteWhileItIsMade(const TestStorage& storage, size_t nth, bool has_later_volume) {
  const std::string later_volume = storage.Path("test-0001.qmrf");
  if (has_later_volume) TestSupport::WriteFile(later_volume, "");
  FaultyDir slow(storage);
  TestArchive creator;
  int created = AR_ERR_NOT_FOUND;
  slow.judge = [&](const FaultyDir::Call&) {
    if (slow.calls.size() == nth) {
      fs::remove(later_volume);
      created = creator.Open(storage, kCreate);
      if (created == 0) {
        EXPECT_EQ(archive_commit(creator), 0);
      }
    }
    return FaultyDir::Fate{};
  };
  const int deleted = archive_delete(slow.get(), creator.name, nullptr);
  EXPECT_TRUE(deleted == 0 || deleted == AR_ERR_LOCKED) << deleted;
  if (created == 0) {
    EXPECT_EQ(creator.Close(), 0);
    created = creator.Open(storage, AR_MODE_APPEND);
    EXPECT_EQ(created, 0) << "at call " << nth;
    EXPECT_EQ(created == 0 ? creator.Close() : 0, 0);
  }
  EXPECT_EQ(archive_delete(storage, creator.name, nullptr), 0);
  EXPECT_TRUE(storage.Files().empty());
  return slow.calls.size() >= nth;
}

CO_TEST(ArchiveFiles, DeletionTakesNoArchiveThatIsBeingMade) {
  for (const bool has_later_volume : {false, true}) {
    const TestStorage storage;
    size_t nth = 1;
    while (DeleteWhileItIsMade(storage, nth, has_later_volume)) ++nth;
    EXPECT_GT(nth, 1u);
  }
}

CO_TEST(ArchiveNeighbours, AreLookedAtOnce) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(ar.Close(), 0);
  const auto add = [&](int first, const std::string& bytes) {
    for (int index = first; index < first + 100; ++index) {
      TestSupport::WriteFile(storage.Path("test-" + std::to_string(index) + ".qmrf"), bytes);
    }
  };
  add(2000, "text");
  add(3000, "");  // As a crash leaves it, but behind a gap.
  add(4000, storage.Files().at(ar.name));

  FaultyDir watched(storage);
  int looks = 0;
  watched.judge = [&](const FaultyDir::Call& call) {
    if (call.op == "read" && call.name != ar.name) ++looks;
    return FaultyDir::Fate{};
  };
  ASSERT_EQ(ar.Open(watched.get(), AR_MODE_READONLY), 0);
  ASSERT_EQ(ar.Close(), 0);
  EXPECT_LE(looks, 300);
}

}  // namespace
