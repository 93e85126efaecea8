#include "libvornik/engine/volumes.h"

#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "libvornik/engine/testing/rig.h"
#include "libvornik/engine/writes.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using TestSupport::WriteFile;
using Table = std::vector<std::pair<uint32_t, uint64_t>>;

constexpr uint64_t kMiB = 1 << 20;

Table TableOf(const ar_io& io) {
  Table table;
  for (const auto& [start, vol] : io.volumes) table.emplace_back(vol.index, start);
  return table;
}

int Parse(ar_io& io, const Table& table) {
  std::vector<uint8_t> bytes(table.size() * AR_VOL_ENTRY_SIZE);
  for (size_t i = 0; i < table.size(); ++i) {
    const ar_vol vol(table[i].first, table[i].second);
    vol_to_disk(&vol, &bytes[i * AR_VOL_ENTRY_SIZE]);
  }
  return vol_parse_info(&io, bytes);
}

std::vector<std::string> Files(const Rig& rig) { return NamesIn(OpenFolder(rig.folder.Path())); }

TEST(Volumes, HaveNamesThatLeadBackToTheirArchive) {
  const std::tuple<const char*, uint32_t, const char*> cases[] = {
      {"arch.qmrf", 3, "arch-0003.qmrf"}, {"arch.qmrf", 12345, "arch-12345.qmrf"},
      {"arch", 12, "arch-0012"},          {"ar-ch.x9", 1, "ar-ch-0001.x9"},
      {"a.b-c", 1, "a.b-c-0001"},         {"a.qmrf", 0, "a.qmrf"}};
  for (const auto& [archive, index, name] : cases) {
    EXPECT_EQ(add_index(archive, index), name);
    EXPECT_EQ(vol_strip_index(name), archive);
    EXPECT_EQ(vol_get_index(name), index);
  }
  for (const char* name :
       {"a-1.qmrf", "a-0000.qmrf", "a-0001x.qmrf", "a-0001.x.qmrf", "a-", "a-4294967297.qmrf"}) {
    EXPECT_EQ(vol_get_index(name), 0u) << name;
  }
  EXPECT_EQ(vol_add_murel_index("name", 4096), "name/0000000001000");
}

// Lets the process open only so many more files while it lives.
class FewFiles {
 public:
  explicit FewFiles(rlim_t more) {
    getrlimit(RLIMIT_NOFILE, &usual_);
    const int next = dup(0);
    close(next);
    const rlimit few = {next + more, usual_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
  }
  ~FewFiles() { setrlimit(RLIMIT_NOFILE, &usual_); }

 private:
  rlimit usual_;
};

CO_TEST(Volumes, ThereMayBeMoreThanTheProcessCanOpen) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at an object";
#endif
  constexpr uint32_t kPages = 140;
  Rig rig(AR_MODE_REWRITE), other(AR_MODE_REWRITE);
  const FewFiles few(60);
  const auto rewrite = [&](ar_io& io, uint32_t version) {
    ar_io_set_split_size(&io, 2 * kPage);
    ASSERT_EQ(WritePages(io, 0, kPages, version), 0);
    // All of it is read back before there was a sync.
    ar_io_write_queue_wait_empty(&io);
    ar_io_forget_pages(&io);
    EXPECT_EQ(CheckPages(io, 0, kPages, version), 0);
    EXPECT_EQ(ar_io_write_sync(&io), 0);
    // The host program has files of its own to open.
    std::vector<OwnedFile> files;
    for (int i = 0; i < 10; ++i) files.push_back(OpenIn(OpenFolder("/etc"), "passwd", 0));
  };
  rewrite(rig.io, 0);
  rewrite(other.io, 1);
  rewrite(rig.io, 2);
  EXPECT_EQ(ar_io_lock(&rig.io, AR_LOCK_EXCLUSIVE, nullptr), 0);
  // The first volume has the archive's lock, however long nobody has used it.
  Engine second_writer(OpenFolder(other.folder.Path()).get(), AR_MODE_REWRITE);
  EXPECT_EQ(vol_open(&second_writer, vol_first(&second_writer), false, nullptr), AR_ERR_LOCKED);

  // It may also take all that are left.
  std::vector<int> taken;
  for (int next = dup(0); next >= 0; next = dup(0)) taken.push_back(next);
  ar_io_forget_pages(&other.io);
  EXPECT_EQ(CheckPages(other.io, 0, kPages, 1), 0);
  EXPECT_EQ(WritePages(other.io, kPages, 6, 1), 0);
  EXPECT_EQ(ar_io_write_sync(&other.io), 0);
  std::vector<uint32_t> listed;
  EXPECT_EQ(vol_enum(&rig.io, &listed, nullptr), 0);
  for (const int each : taken) close(each);

  // A file may have another number after it was closed.
  const auto renumber = [&](const char* name) {
    const auto time = fs::last_write_time(rig.folder / name);
    fs::copy_file(rig.folder / name, rig.folder / "copy");
    fs::last_write_time(rig.folder / "copy", time);
    fs::rename(rig.folder / "copy", rig.folder / name);
  };
  renumber("a-0002.qmrf");
  ar_io_forget_pages(&rig.io);
  EXPECT_EQ(CheckPages(rig.io, 4, 1, 2), 0);

  // But not another owner.
  if (geteuid() == 0) {
    renumber("a-0003.qmrf");
    ASSERT_EQ(chown((rig.folder / "a-0003.qmrf").c_str(), 65534, 0), 0);
    ar_io_forget_pages(&rig.io);
    EXPECT_EQ(CheckPages(rig.io, 6, 1, 2), AR_ERR_CHANGED);
  }

  // Somebody puts another copy in the place of one that is closed.
  fs::copy_file(rig.folder / "a-0001.qmrf", rig.folder / "copy");
  fs::rename(rig.folder / "copy", rig.folder / "a-0001.qmrf");
  ar_io_forget_pages(&rig.io);
  EXPECT_EQ(CheckPages(rig.io, 2, 1, 2), AR_ERR_CHANGED);
}

CO_TEST(Volumes, WhatASyncBeforeClosingHasLostIsTheNextSyncsFailure) {
  Rig rig(AR_MODE_REWRITE);
  const FewFiles few(30);
  ar_io_set_split_size(&rig.io, 2 * kPage);
  // The first sync of each file belongs to its making.
  std::set<std::string> made;
  bool has_failed = false;
  rig.dir.judge = [&](const FaultyDir::Call& call) {
    const bool fails = call.op == "sync" && !made.insert(call.name).second && !has_failed;
    has_failed = has_failed || fails;
    return FaultyDir::Fate{.error = fails ? KIV_ERR_IO : KIV_ERR_OK};
  };
  WritePages(rig.io, 0, 100);
  ar_io_write_queue_wait_empty(&rig.io);
  ASSERT_TRUE(has_failed);
  EXPECT_EQ(rig.io.write.error, 0);
  EXPECT_EQ(ar_io_write_sync(&rig.io), AR_ERR_IO);
}

CO_TEST(Volumes, ATableHasToFitWhatIsKnown) {
  Rig rig;
  ASSERT_EQ(Parse(rig.io, {{5, 5 * kMiB}}), 0);
  const Table good = {{0, 0}, {2, 2 * kMiB}, {5, 5 * kMiB}};
  ASSERT_EQ(Parse(rig.io, good), 0);
  const Table bad = {{1, kMiB + 1}, {3, 2 * kMiB},         {1, 0}, {2, 3 * kMiB}, {5, 4 * kMiB},
                     {1, 6 * kMiB}, {UINT32_MAX, 6 * kMiB}};
  for (const auto& entry : bad) EXPECT_EQ(Parse(rig.io, {entry}), AR_ERR_CORRUPTED) << entry.first;
  EXPECT_EQ(vol_parse_info(&rig.io, std::vector<uint8_t>(13)), AR_ERR_CORRUPTED);
  EXPECT_EQ(TableOf(rig.io), good);
  EXPECT_EQ(vol_prev(&rig.io, vol_last(&rig.io))->index, 2u);
  EXPECT_EQ(vol_prev(&rig.io, vol_first(&rig.io)), nullptr);
  EXPECT_EQ(vol2str(&rig.io, 2 * kMiB + 904), " in vol:2:904");

  uint8_t entry[AR_VOL_ENTRY_SIZE];
  vol_to_disk(vol_last(&rig.io), entry);
  EXPECT_THAT(entry, ElementsAre(0, 0, 0, 5, 0, 0, 0, 0, 0, 0x50, 0, 0));
  Rig single(AR_MODE_APPEND, 0);
  EXPECT_EQ(Parse(single.io, good), AR_ERR_CORRUPTED);
}

CO_TEST(Volumes, AreAddedBySplitSizeBehindWhatIsWritten) {
  Rig rig;
  for (const uint64_t no_split : {0, 1, 4095}) {
    ar_io_set_split_size(&rig.io, no_split);
    vol_preallocate(&rig.io, 1000 * kMiB);
    EXPECT_EQ(vol_count(&rig.io), 1u);
  }
  ar_io_set_split_size(&rig.io, 100 * kMiB + 1);
  rig.io.file_size = 250 * kMiB;
  vol_preallocate(&rig.io, 450 * kMiB);
  rig.io.allocated_size = 360 * kMiB;
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(vol_start(&rig.io), 0);
  EXPECT_EQ(TableOf(rig.io), (Table{{0, 0}, {1, 250 * kMiB}, {2, 350 * kMiB}, {3, 360 * kMiB}}));
  // No file may be missing among them after a crash.
  EXPECT_THAT(Files(rig), UnorderedElementsAre("a-0001.qmrf", "a-0002.qmrf", "a-0003.qmrf"));

  Rig objects(AR_MODE_APPEND, AR_IO_OBJECT_STORAGE);
  ar_io_set_split_size(&objects.io, 4095);
  EXPECT_EQ(objects.io.split_size, 16 * kMiB);
}

CO_TEST(Volumes, AreListedAndDeletedWithoutTheirNeighbours) {
  Rig rig;
  for (const char* name :
       {"a.qmrf", "a-0001.qmrf", "a-0002.qmrf", "A.qmrf", "A-0007.qmrf", "ab.qmrf"}) {
    WriteFile(rig.folder / name, "");
  }
  std::vector<uint32_t> indices;
  EXPECT_EQ(vol_enum(&rig.io, &indices, nullptr), 0);
  EXPECT_THAT(indices, ElementsAre(2, 1, 0));
  std::map<uint32_t, uint32_t> highest;
  EXPECT_EQ(vol_enum_to_tree(&rig.io, &highest, 2, nullptr), 0);
  EXPECT_THAT(highest, ElementsAre(testing::Key(1), testing::Key(2)));

  rig.dir.Every("unlink", {.error = KIV_ERR_NOT_FOUND});
  EXPECT_EQ(vol_unlink_all(&rig.io), AR_ERR_NOT_FOUND);
  rig.dir.Nth("unlink", 2, {.error = KIV_ERR_IO});
  EXPECT_EQ(vol_unlink_all(&rig.io), AR_ERR_IO);
  EXPECT_TRUE(fs::exists(rig.path));
  EXPECT_EQ(vol_unlink_all(&rig.io), 0);
  EXPECT_EQ(vol_unlink_all(&rig.io), AR_ERR_FILE_NOT_FOUND);
  EXPECT_THAT(Files(rig), UnorderedElementsAre("A.qmrf", "A-0007.qmrf", "ab.qmrf"));
}

CO_TEST(Volumes, TruncationDeletesLaterOnesAndHolesCrossThem) {
  Rig rig(AR_MODE_REWRITE);
  ar_io_set_split_size(&rig.io, 4 * kPage);
  rig.Fill(16);
  ASSERT_EQ(ar_io_punch_hole(&rig.io, 2 * kPage, 3 * kPage, nullptr), 0);
  EXPECT_THAT(rig.Requests("punch"), ElementsAre("3+1", "0+1"));
  EXPECT_EQ(CheckPages(rig.io, 5, 11), 0);

  fs::remove(rig.folder / "a-0003.qmrf");
  ASSERT_EQ(ar_io_trunc(&rig.io, 6 * kPage, nullptr), 0);
  EXPECT_THAT(Files(rig), UnorderedElementsAre("a.qmrf", "a-0001.qmrf"));
  EXPECT_EQ(ar_io_get_archive_size(&rig.io), 6 * kPage);
  for (const int gone : {3, 4, 6}) EXPECT_EQ(CheckPages(rig.io, gone, 1), AR_ERR_CORRUPTED);
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  EXPECT_THAT(rig.dir.Trace({"sync"}), ElementsAre("sync a.qmrf", "sync a-0001.qmrf"));

  rig.dir.judge = [](const auto&) { return FaultyDir::Fate{.error = KIV_ERR_NOT_SUPPORTED}; };
  EXPECT_EQ(ar_io_trunc(&rig.io, 5 * kPage, nullptr), AR_ERR_NOT_SUPPORTED);
  EXPECT_EQ(ar_io_punch_hole(&rig.io, 5000 * kMiB, 4 * kPage, nullptr), AR_ERR_NOT_SUPPORTED);
  EXPECT_EQ(rig.dir.calls.back().length, 5000 * kMiB);
  rig.dir.judge = nullptr;

  rig.io.delete_on_close = true;
  EXPECT_EQ(ar_io_fini(&rig.io, nullptr), 0);
  EXPECT_THAT(Files(rig), testing::IsEmpty());
}

CO_TEST(Volumes, TruncationClosesNoFileUnderARead) {
  Rig rig(AR_MODE_REWRITE);
  ar_io_set_split_size(&rig.io, 4 * kPage);
  rig.Fill(8);
  rig.dir.Nth("read", 1, {.held = true});
  const kiv_co_ref reader = kiv_co_create(nullptr, [&] { return CheckPages(rig.io, 4, 4); });
  AwaitThat([&] { return rig.dir.Holds(); });
  const kiv_co_ref cutter =
      kiv_co_create(nullptr, [&] { return ar_io_trunc(&rig.io, kPage, nullptr); });
  settle();
  EXPECT_THAT(rig.dir.Trace({"close"}), testing::IsEmpty());
  rig.dir.Release();
  EXPECT_EQ(kiv_co_join(reader), 0);
  EXPECT_EQ(kiv_co_join(cutter), 0);
  EXPECT_EQ(CheckPages(rig.io, 4, 1), AR_ERR_CORRUPTED);
}

CO_TEST(Volumes, ObjectsAreReadFromAFolderAndDeletedByTheirWholeNumber) {
  constexpr uint64_t kFar = uint64_t{1} << 48;
  Rig rig(AR_MODE_APPEND, {}, OpenObjectStore);
  ASSERT_EQ(ar_io_open_lock_file(&rig.io, true, nullptr), 0);
  ASSERT_EQ(ar_io_lock(&rig.io, AR_LOCK_WRITE, nullptr), 0);
  WritePages(rig.io, kFar, 2);
  rig.Fill(1);
  {
    Engine reader(OpenFolder(rig.folder.Path()).get(), AR_MODE_READONLY);
    std::vector<uint32_t> indices;
    ASSERT_EQ(vol_enum(&reader, &indices, nullptr), 0);
    EXPECT_EQ(CheckPages(reader, kFar, 2), 0);
  }
  ASSERT_EQ(vol_unlink(&rig.io, kFar, nullptr), 0);
  ASSERT_EQ(rig.dir.get()->ops.unlink_commit(rig.dir.get(), nullptr), 0);
  EXPECT_FALSE(fs::exists(rig.path + "/1000000000000"));
  EXPECT_TRUE(fs::exists(rig.path + "/0000000000000"));

  rig.dir.Nth("rmdir", 1, {.error = KIV_ERR_NOT_EMPTY});
  EXPECT_EQ(vol_unlink_all(&rig.io), 0);
  EXPECT_FALSE(fs::exists(rig.path + "/0000000000000"));
}

}  // namespace
