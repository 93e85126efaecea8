
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/writes.h"
#include "libvornik/statistics.h"
#include "libvornik/testing/faulty_dir.h"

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
    size_t stored = 0;
    for (const auto& [name, bytes] : storage.Files()) stored += bytes.size();
    EXPECT_EQ(stored, archive_get_size(ar));
    EXPECT_EQ(AddRawEntries(ar, 50, 50), 0);
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(CountRawEntries(ar), 100);
  }
}

CO_TEST(ArchiveRecovery, ACheckpointShortensTheSearch) {
  const TestStorage storage;
  FaultyDir watched(storage);
  TestArchive ar(storage);
  CommitAndCrash(ar, 9000);
  ASSERT_EQ(ar.Open(watched.get(), AR_MODE_READONLY), 0);
  uint64_t read = 0;
  for (const FaultyDir::Call& call : watched.calls) read += call.op == "read" ? call.length : 0;
  EXPECT_LT(read, 5u << 20);
  EXPECT_EQ(CountRawEntries(ar), 50);
  EXPECT_TRUE(SpaceAddsUp(ar));
}

CO_TEST(ArchiveRecovery, ATailThatCannotBeCutIsPaddedAndBecomesUnused) {
  // In a folder it is the reader who keeps it.
  for (const Storage kind : {Storage::kService, Storage::kFolder}) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    TestArchive ar(storage);
    ASSERT_EQ(ar.Close(), 0);
    const uint64_t size = storage.Files().at(ar.name).size();
    AppendToFile(storage.Path(ar.name), 5000);
    TestArchive reader(storage, AR_MODE_READONLY);
    EXPECT_EQ(archive_get_size(reader), size);
    if (kind == Storage::kService) {
      ASSERT_EQ(reader.Close(), 0);
    }

    ar.Reopen(AR_MODE_APPEND);
    EXPECT_EQ(archive_get_size(ar), size + 8192);
    EXPECT_EQ(AddRawEntries(ar, 0, 1), 0);
    ar.Reopen(AR_MODE_APPEND);
    EXPECT_EQ(UnusedBytes(ar), 8192u + 2 * 4096);  // And the copies of both commit pages.
    EXPECT_EQ(CountRawEntries(ar), 1);
  }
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
  std::map<std::string, int> opens;
  for (const std::string& open : watched.Trace({"open"})) EXPECT_EQ(++opens[open], 1) << open;
}

}  // namespace
