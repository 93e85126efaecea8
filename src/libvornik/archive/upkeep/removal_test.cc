#include <gmock/gmock.h>

#include <cstdio>
#include <ctime>
#include <filesystem>

#include "libkiv_io/format.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/notary.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/testing/dice.h"

namespace {

using testing::ElementsAre;

std::string Lines(const Contents& contents) {
  std::string text;
  for (const auto& [name, bytes] : contents) {
    text += kiv_format("%s %zu %zx\n", name.c_str(), bytes.size(), std::hash<std::string>()(bytes));
  }
  return text;
}

// Two chains: slices 1 to 3 and the differential 4, and the full slice 5.
void WriteHistory(archive* ar) {
  archive_set_dedup(ar, true);
  ASSERT_EQ(Put(ar, "stays", Noise(100'000)), 0);
  ASSERT_EQ(archive_notary_item_add(OpenItem(ar, "stays", 1), std::vector<uint8_t>(32)), 0);
  ASSERT_EQ(archive_item_link(ar, "link", "stays"), 0);
  ASSERT_EQ(Put(ar, "patched", Noise(300'000, 2)), 0);
  Patch(ar, "patched", 0, "second stream", 1);
  ASSERT_EQ(Put(ar, "goes", "small"), 0);
  NextSlice(ar);
  Patch(ar, "patched", 1000, Noise(200'000, 3));
  Patch(ar, "link", 5, "apart");
  ASSERT_EQ(archive_item_del(ar, "goes", false), 0);
  NextSlice(ar);
  Patch(ar, "patched", 50'000, Noise(100'000));
  ASSERT_EQ(archive_item_rename(ar, "moved", "stays"), 0);
  NextSlice(ar, AR_SLICE_DIFFERENTIAL);
  Patch(ar, "goes", 5, "er");
  NextSlice(ar, AR_SLICE_FULL);
  ASSERT_EQ(Put(ar, "patched", Noise(100'000)), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
}

CO_TEST(SliceRemoval, InAnyOrderTheOthersShowTheSameAndNothingIsLeft) {
  for (const std::string order : {"12345", "54321", "23145", "35142", "41325"}) {
    ArchiveWithSlice ar;
    WriteHistory(ar);
    std::map<uint32_t, std::string> shown;
    for (uint32_t id = 1; id <= 5; ++id) shown[id] = Lines(Shown(ar, id));
    for (const char digit : order) {
      SCOPED_TRACE(order + " at " + digit);
      const uint32_t removed = digit - '0';
      ASSERT_EQ(archive_slice_rm(ar, removed, nullptr), 0);
      shown.erase(removed);
      EXPECT_EQ(archive_get_slice_cnt(ar), shown.size());
      EXPECT_EQ(Shown(ar, removed), (Contents{{"", ar_strerror(AR_ERR_NOT_FOUND)}}));
      EXPECT_EQ(archive_slice_rm(ar, removed, nullptr), AR_ERR_NOT_FOUND);
      for (const auto& [id, lines] : shown) EXPECT_EQ(Lines(Shown(ar, id)), lines) << id;
      EXPECT_EQ(Validate(ar), 0);
    }
    const ar_space_usage usage = ar.Usage();
    EXPECT_THAT((std::array{usage.data, usage.user, usage.compressed}), ElementsAre(0, 0, 0));
  }
}

// Writes files anew in each of a few slices, and gives what each slice shows.
std::map<uint32_t, Contents> WriteAnew(archive* ar, Dice& dice) {
  constexpr std::size_t kSizes[] = {0, 10, 70'000, 300'000, 1'200'000};
  std::map<uint32_t, Contents> shown;
  Contents files;
  const uint32_t count = 2 + dice.Below(6);
  for (uint32_t id = 1; id <= count; ++id) {
    if (id > 1) NextSlice(ar, dice.OneIn(4) ? AR_SLICE_DIFFERENTIAL : AR_SLICE_INCREMENTAL);
    files = Shown(ar);
    for (const char* name : {"a", "b"}) {
      if (id > 1 && dice.OneIn(4)) continue;
      const std::size_t old_size = files[name].size();
      const std::size_t size = old_size > 8 && dice.OneIn(3) ? old_size - 8 : *dice.AnyOf(kSizes);
      files[name] = Noise(size, id);
      EXPECT_EQ(Put(ar, name, files[name]), 0);
    }
    shown[id] = files;
  }
  EXPECT_EQ(archive_slice_finish(ar), 0);
  return shown;
}

CO_TEST(SliceRemoval, TheLastSliceIsLeftWithTheSizeOfItsFiles) {
  Dice dice;
  for (int history = 0; history < 60; ++history) {
    SCOPED_TRACE(history);
    ArchiveWithSlice ar;
    std::map<uint32_t, Contents> shown = WriteAnew(ar, dice);
    std::string order;
    while (shown.size() > 1) {
      const auto removed = dice.AnyOf(shown);
      order += std::to_string(removed->first);
      ASSERT_EQ(archive_slice_rm(ar, removed->first, nullptr), 0);
      shown.erase(removed);
    }
    const auto& [kept, files] = *shown.begin();
    EXPECT_EQ(Lines(Shown(ar, kept)), Lines(files));
    EXPECT_EQ(ar.Usage().user, files.at("a").size() + files.at("b").size())
        << "slice " << kept << " after " << order;
  }
}

// A log that was empty in the slice that is kept.
CO_TEST(SliceRemoval, AShorterVersionKeepsNothingOfWhatItHasCut) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "log", Noise(100'000)), 0);
  NextSlice(ar);
  ASSERT_EQ(Put(ar, "log", "x"), 0);
  NextSlice(ar);
  ASSERT_EQ(Put(ar, "log", Noise(200'000, 2)), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  EXPECT_EQ(ar.Usage().user, 200'001U);
  EXPECT_EQ(Validate(ar), 0);
}

CO_TEST(SliceRemoval, ALongerVersionMayNeedWhatAShorterOneHasCut) {
  const std::string bytes = Noise(700'000);  // Several extents.
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "short", bytes), 0);
  ASSERT_EQ(archive_item_link(ar, "long", "short"), 0);
  NextSlice(ar);
  {
    const OpenItem item(ar, "short");
    ASSERT_EQ(archive_stream_truncate(OpenStream(item, OpenStream::kWrite), 10), 0);
    ASSERT_EQ(archive_item_complete(item), 0);
  }
  NextSlice(ar);
  ASSERT_EQ(archive_item_rename(ar, "moved", "long"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  for (const uint32_t id : {1, 2}) ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
  EXPECT_EQ(Lines(Shown(ar)), Lines({{"moved", bytes}, {"short", bytes.substr(0, 10)}}));
}

// How a slice changes a file through one of its names.
struct Change {
  uint64_t cut;  // First to at most this length.
  uint64_t offset;
  std::string_view written;
};

void CarryOut(archive* ar, const std::string& name, const Change& change, std::string& bytes) {
  bytes.resize(std::min(bytes.size(), change.cut));
  const OpenItem item(ar, name);
  {
    const OpenStream stream(item, OpenStream::kWrite);
    EXPECT_EQ(archive_stream_truncate(stream, bytes.size()), 0);
    EXPECT_EQ(stream.Write(change.offset, change.written), 0);
  }
  EXPECT_EQ(archive_item_complete(item), 0);
  if (change.written.empty()) return;
  bytes.resize(std::max(bytes.size(), change.offset + change.written.size()));
  bytes.replace(change.offset, change.written.size(), change.written);
}

// All histories of linked names that three slices change one after the other: a name that was left
// alone still reads what its fellows have cut or written over. What a removal loses stays lost, so
// the slice that remains tells.
CO_TEST(SliceRemoval, NamesThatHavePartedLoseNothingInAnyOrder) {
  constexpr Change kChanges[] = {{99, 0, ""}, {3, 0, ""}, {6, 0, ""}, {3, 5, "++"}, {99, 2, "!"}};
  constexpr int kCount = std::size(kChanges);
  const TestStorage storage;
  std::map<uint32_t, Contents> shown;
  TestArchive ar(storage);
  for (uint32_t id = 1; id <= 4; ++id) {
    ASSERT_EQ(archive_slice_create(ar, id == 1 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL), 0);
    Contents& contents = shown[id] = shown[id - 1];
    for (const std::string changed : {"aaa", "aab", "aba", "abb", "abc"}) {
      for (int file = 0; file < kCount * kCount * kCount; ++file) {
        const std::string path = changed + std::to_string(file);
        if (id > 1) {
          const int change[] = {file % kCount, file / kCount % kCount, file / kCount / kCount};
          const std::string name = path + changed[id - 2];
          CarryOut(ar, name, kChanges[change[id - 2]], contents[name]);
          continue;
        }
        ASSERT_EQ(Put(ar, path + 'a', "123456"), 0);
        Patch(ar, path + 'a', 6, "789");  // Is cut off as a whole.
        contents[path + 'a'] = "123456789";
        for (const char other : std::string_view("bc").substr(0, changed == "abc" ? 2 : 1)) {
          ASSERT_EQ(archive_item_link(ar, path + other, path + 'a'), 0);
          contents[path + other] = "123456789";
        }
      }
    }
    ASSERT_EQ(archive_slice_finish(ar), 0);
  }
  ASSERT_EQ(ar.Close(), 0);

  std::string order = "1234";
  do {
    SCOPED_TRACE(order);
    const TestStorage copy;
    std::filesystem::copy(storage.Path(TestArchive::kName), copy.Path(TestArchive::kName));
    TestArchive left(copy, AR_MODE_APPEND);
    for (const int i : {0, 1, 2}) ASSERT_EQ(archive_slice_rm(left, order[i] - '0', nullptr), 0);
    EXPECT_TRUE(Shown(left) == shown[order[3] - '0']);
  } while (std::next_permutation(order.begin(), order.end()));
}

std::vector<uint32_t> VersionsOf(archive* ar, const std::string& name) {
  std::vector<uint32_t> slices;
  ar_item_versions_list list{.name = name, .show_deleted = true, .show_incomplete = true};
  for (int found = ar_item_list_versions_start(ar, &list); found > 0;
       found = ar_item_list_versions_next(&list)) {
    slices.push_back(list.item.slice_id);
  }
  return slices;
}

CO_TEST(SliceRemoval, KeepsTheLastCompleteVersionAndOnlyDeletionsThatHideSomething) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "torn", "whole"), 0);
  ASSERT_EQ(Put(ar, "a\\b", "one spelling"), 0);
  ASSERT_EQ(Put(ar, "deleted", "x"), 0);
  NextSlice(ar);
  ASSERT_EQ(OpenStream(OpenItem(ar, "torn"), OpenStream::kWrite).Write(0, "22"), 0);
  ASSERT_EQ(archive_item_del(ar, "deleted", false), 0);
  ASSERT_EQ(archive_item_del(ar, "a\\b", false), 0);
  NextSlice(ar);
  ASSERT_EQ(OpenStream(OpenItem(ar, "torn"), OpenStream::kWrite).Write(0, "3"), 0);
  ASSERT_EQ(Put(ar, "ab", "another"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);

  ASSERT_EQ(archive_slice_rm(ar, 2, nullptr), 0);
  EXPECT_THAT(VersionsOf(ar, "deleted"), ElementsAre(2, 1));
  ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  EXPECT_THAT(VersionsOf(ar, "deleted"), ElementsAre());
  EXPECT_THAT(VersionsOf(ar, "a\\b"), ElementsAre());
  EXPECT_THAT(VersionsOf(ar, "torn"), ElementsAre(3, 1));
  EXPECT_EQ(OpenStream(OpenItem(ar, "torn", 3), OpenStream::kRead).ReadAll(), "32ole");
  EXPECT_EQ(Validate(ar), 0);
}

CO_TEST(SliceRemoval, AChainGoesOnFromWhatRemains) {
  ArchiveWithSlice ar;
  WriteHistory(ar);
  const std::string third = Lines(Shown(ar, 3));
  for (const uint32_t id : {5, 4, 1}) ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(archive_slice_create(ar, AR_SLICE_DIFFERENTIAL), AR_ERR_INVALID_PARAMS);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  EXPECT_EQ(std::pair(ar.Slice().id, ar.Slice().base_id), std::pair(6U, 1U));
  EXPECT_EQ(Lines(Shown(ar)), third);

  // While a slice is open only that one can go, and only without open items.
  Patch(ar, "patched", 0, "still in a shared slot");
  EXPECT_EQ(archive_slice_rm(ar, 2, nullptr), AR_ERR_INVALID_PARAMS);
  {
    const OpenItem reading(ar, "moved", 3);
    EXPECT_EQ(archive_slice_rm(ar, 6, nullptr), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_slice_cleanup(ar), AR_ERR_INVALID_PARAMS);
  }
  ASSERT_EQ(archive_slice_rm(ar, 6, nullptr), 0);
  EXPECT_EQ(archive_slice_cleanup(ar), AR_ERR_NOT_CURRENT_SLICE);
  EXPECT_EQ(Lines(Shown(ar)), third);
  EXPECT_EQ(Validate(ar), 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_slice_rm(ar, 2, nullptr), AR_ERR_READ_ONLY);
}

CO_TEST(SliceCleanup, TheOpenSliceIsAsItWasCreated) {
  for (const uint8_t type : {AR_SLICE_FULL, AR_SLICE_INCREMENTAL, AR_SLICE_DIFFERENTIAL}) {
    SCOPED_TRACE(int{type});
    ArchiveWithSlice ar;
    WriteHistory(ar);
    for (const uint32_t id : {5, 4}) ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
    ASSERT_EQ(archive_slice_create(ar, type), 0);
    const std::string shown = Lines(Shown(ar));
    const ar_space_usage usage = ar.Usage();
    ar_slice slice = ar.Slice();

    Patch(ar, "patched", 7, Noise(150'000, 9));
    ASSERT_EQ(Put(ar, "new", "small"), 0);
    ASSERT_EQ(archive_item_rename(ar, "link", "new") < 0, type == AR_SLICE_DIFFERENTIAL);
    ASSERT_EQ(archive_item_del(ar, "patched", false), 0);
    ASSERT_EQ(archive_slice_cleanup(ar), 0);
    ar.Abandon();
    ar.Reopen(AR_MODE_APPEND);

    slice.last_segment_id = ar.Slice().last_segment_id;
    EXPECT_EQ(ar.Slice(), slice);
    EXPECT_EQ(Lines(Shown(ar)), shown);
    EXPECT_EQ(std::pair(ar.Usage().data, ar.Usage().user), std::pair(usage.data, usage.user));
    EXPECT_EQ(Put(ar, "goes on", "x"), 0);
    EXPECT_EQ(Validate(ar), 0);
  }
}

// Gives the processor time of the removal, during which another archive must get its work done.
double RemoveSliceOf(int items) {
  ArchiveWithSlice ar;
  ArchiveWithSlice other;
  for (int i = 0; i < items; ++i) EXPECT_EQ(Put(ar, kiv_format("folder/%d", i), "bytes"), 0);
  EXPECT_EQ(archive_slice_finish(ar), 0);
  EXPECT_EQ(archive_commit(ar), 0);

  ar_progress progress;
  int turns = 0;
  const kiv_co_ref neighbour = spawn([&] {
    for (; progress.processed < static_cast<uint64_t>(items); kiv_co_schedule()) {
      if (progress.processed == 0) continue;
      ar_item* item = nullptr;
      EXPECT_EQ(archive_item_query(ar, "folder/0", 1, &item), AR_ERR_INVALID_PARAMS);
      EXPECT_EQ(Put(other, std::to_string(++turns), "bytes"), 0);
      if (turns == 5) break;
    }
  });
  const std::clock_t start = std::clock();
  EXPECT_EQ(archive_slice_rm(ar, 1, &progress), 0);
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  kiv_co_join(neighbour);
  EXPECT_EQ(turns, 5);
  EXPECT_EQ(progress.permille, 1000U);
  return seconds;
}

CO_TEST(SliceRemoval, LetsOtherArchivesWorkAndKeepsItemsShut) { RemoveSliceOf(5000); }

// Gives the processor time of removing one file with many names, which
// are so long that the trees are on the disk.
double RemoveLinks(int links) {
  ArchiveWithSlice ar;
  EXPECT_EQ(Put(ar, "file", "bytes"), 0);
  for (int i = 0; i < links; ++i) {
    EXPECT_EQ(archive_item_link(ar, kiv_format("folder/%0120d", i), "file"), 0);
  }
  EXPECT_EQ(archive_slice_finish(ar), 0);
  ar.Reopen(AR_MODE_APPEND);
  const std::clock_t start = std::clock();
  EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

CO_TEST(SliceRemoval, TakesNoLongerForALinkAmongMany) {
  EXPECT_LT(RemoveLinks(20'000), 100 * RemoveLinks(500));
}

// Gives the processor time of removing a log of so many short extents that the next slice has
// emptied, and a later one has begun anew.
double RemoveEmptiedLog(int extents) {
  ArchiveWithSlice ar;
  for (const int lines : {extents, 0, extents}) {
    EXPECT_EQ(Put(ar, "log", ""), 0);
    {
      const OpenItem log(ar, "log");
      const OpenStream stream(log, OpenStream::kWrite);
      for (int i = 0; i < lines; ++i) {
        EXPECT_EQ(stream.Write(16 * i, "one line"), 0);
        EXPECT_EQ(archive_stream_flush(stream), 0);
      }
    }
    if (archive_get_slice_cnt(ar) < 3) NextSlice(ar);
  }
  EXPECT_EQ(archive_slice_finish(ar), 0);
  const std::clock_t start = std::clock();
  EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

CO_TEST(SliceRemoval, TakesNoLongerForALogThatWasEmptied) {
  const double few = RemoveEmptiedLog(500);
  const double many = RemoveEmptiedLog(8000);
  EXPECT_LT(many, 60 * few);
}

// By hand, on a quiet machine: --gtest_also_run_disabled_tests.
CO_TEST(SliceRemoval, DISABLED_TakesLinearTime) {
  const double once = RemoveSliceOf(100'000);
  const double twice = RemoveSliceOf(200'000);
  std::printf("100,000 items: %.2f s, 200,000: %.2f s\n", once, twice);
  EXPECT_LT(twice, 3 * once);
}

}  // namespace
