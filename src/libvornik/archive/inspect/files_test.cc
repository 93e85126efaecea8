#include <mutex>
#include <set>

#include "libvornik/archive/space/hole_batch.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/inspect.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/testing/content.h"

namespace {

using testing::ElementsAre;

std::set<std::string> Archives(ar_io_dir* dir) {
  std::set<std::string> names;
  kiv_dirent* entry = nullptr;
  int found = archive_find_first(dir, &entry, nullptr);
  for (; found > 0; found = archive_find_next(dir, entry, nullptr)) names.insert(entry->name);
  EXPECT_EQ(found, 0);
  if (entry != nullptr) dir->ops.find_close(dir, entry);
  return names;
}

CO_TEST(ArchiveFiles, EachArchiveIsListedOnce) {
  TestStorage storage;
  EXPECT_THAT(Archives(storage), ElementsAre());
  for (const char* name : {"a.qmrf", "a-0001.qmrf", "B.QMRF", "c.qmrf.old", "qmrf", "d"}) {
    TestSupport::WriteFile(storage.Path(name), "");
  }
  EXPECT_THAT(Archives(storage), ElementsAre("B.QMRF", "a.qmrf"));
}

CO_TEST(ArchiveFiles, DeletionTakesAllOfAnArchiveThatNobodyHasOpen) {
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    TestStorage storage(kind);
    TestArchive other;
    other.name = "test2.qmrf";
    ASSERT_EQ(other.Open(storage, AR_MODE_APPEND | AR_OPEN_CREATE), 0);
    ASSERT_EQ(other.Close(), 0);
    const auto others = storage.Files();

    TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE,
                   kind == Storage::kFolder ? SplitAt(64 << 10) : TestArchive::Configure());
    const Contents contents = {{"item", Noise(200'000)}};
    BackUp(ar, contents);
    ASSERT_EQ(archive_commit(ar), 0);
    const TestStorage elsewhere(storage.address());
    for (const uint32_t mode : {AR_MODE_APPEND, AR_MODE_READONLY}) {
      ar.Reopen(mode);
      EXPECT_EQ(archive_delete(elsewhere, ar.name, nullptr), AR_ERR_LOCKED) << mode;
      EXPECT_TRUE(Shown(ar) == contents);
    }
    ASSERT_EQ(ar.Close(), 0);

    for (int time = 0; time < 2; ++time) {
      ar_error error;
      EXPECT_EQ(archive_delete(elsewhere, ar.name, &error), 0);
      EXPECT_EQ(error.code, 0);
      EXPECT_TRUE(storage.Files() == others);
    }
  }
}

CO_TEST(ArchiveFiles, ResparseSparesFreedSpaceAndWhatAMergeHasReserved) {
  TestStorage storage;
  TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  ASSERT_EQ(archive_commit(ar), 0);
  // 400 pages of noise: the first 300 count as deallocated, as in a file that was copied.
  const std::string noise = Noise(400UL * AR_PAGE_PAYLOAD_SIZE);
  pagevec pages(ar->io.get());
  ASSERT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, noise.data(), noise.size()), 0);
  ASSERT_EQ(ar_space_alloc_and_write(ar, pages, false, AR_SPACE_DATA), 0);
  const uint64_t first = pages[0]->offset / AR_PAGE_SIZE;
  pagevec_fini(&pages);
  ar_hdr_space space = ar->space->save();
  space.deallocated += 300UL * AR_PAGE_SIZE;
  ASSERT_EQ(ar->space->load(space), 0);
  ASSERT_EQ(lsm_umap_add(ar->maps->unused, first, first + 300, true), 0);
  ASSERT_EQ(ar_space_free(ar, {first + 300, first + 400}), 0);
  ar->transactions->mark_dirty();
  ASSERT_EQ(ar.Close(), 0);

  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_resparse(ar), AR_ERR_READ_ONLY);
  ar.Reopen(AR_MODE_REWRITE);
  uint64_t reserved = 0;
  {
    const std::lock_guard writing(ar->space->write_mutex);
    ASSERT_EQ(ar_space_preallocate(ar, 10, AR_SPACE_META, &reserved), 0);
  }
  ASSERT_EQ(reserved, first);
  EXPECT_EQ(archive_resparse(ar), 0);
  ar.Abandon();

  const std::string file = storage.Files()[ar.name];
  std::string kept;
  for (uint64_t page = first; page < first + 400; ++page) kept += file[page * AR_PAGE_SIZE];
  EXPECT_EQ(kept, std::string(10, 'A') + std::string(290, '\0') + std::string(100, 'A'));
}

CO_TEST(ArchiveFiles, HolesArePunchedInFewRequestsAndOnlyWithinTheFiles) {
  constexpr uint64_t kPage = AR_PAGE_SIZE;
  static std::vector<std::string> requests;
  requests.clear();
  TestStorage storage;
  ar_io io;
  ar_io_set_dir(&io, storage, "a.qmrf", AR_MODE_REWRITE);
  for (uint32_t index = 0; index < 3; ++index) vol_alloc(&io, index, index * 4000 * kPage);
  for (const auto& [index, pages] : {std::pair{0, 4000}, {1, 10}}) {
    ar_vol* volume = vol_by_index(&io, index);
    ASSERT_EQ(vol_open(&io, volume, true, nullptr), 0);
    ASSERT_EQ(volume->file->ops.trunc(volume->file, pages * kPage, nullptr), 0);
    volume->file->ops.punch_holes = [](ar_io_file*, std::span<const ar_io_range> holes, ar_error*) {
      requests.push_back(std::to_string(holes.size()) + " up to " +
                         std::to_string(holes.back().offset / kPage) + '+' +
                         std::to_string(holes.back().length / kPage));
      return 0;
    };
  }

  ar_hole_batch holes(io);
  for (uint64_t page = 0; page < 3000; page += 2) EXPECT_EQ(holes.add(page * kPage, kPage), 0);
  for (const auto& [page, count] : {std::pair{3990, 5}, {3995, 7}, {4008, 5}, {4020, 5000}}) {
    EXPECT_EQ(holes.add(page * kPage, count * kPage), 0);
  }
  EXPECT_EQ(holes.punch(), 0);
  EXPECT_THAT(requests, ElementsAre("1024 up to 2046+1", "477 up to 3990+10", "2 up to 8+2"));
  EXPECT_EQ(ar_io_fini(&io, nullptr), 0);
}

}  // namespace
