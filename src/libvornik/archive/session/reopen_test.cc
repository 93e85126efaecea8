#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/testing/faulty_dir.h"

namespace {

// A share whose next `op` fails, so that the archive's files are closed and opened again; and what
// others do while they are closed.
struct BreakingShare : FaultyDir {
  explicit BreakingShare(ar_io_dir* inner) : FaultyDir(inner) {
    get()->features |= AR_IO_REOPEN_AFTER_ERROR;
  }

  void BreakAt(const std::string& op, std::function<void()> meanwhile) {
    judge = [=, broken = false](const Call& call) mutable {
      if (call.op == op && !std::exchange(broken, true)) return Fate{.error = KIV_ERR_IO};
      if (broken && call.op == "open" && meanwhile) std::exchange(meanwhile, nullptr)();
      return Fate{};
    };
  }
};

CO_TEST(ArchiveReopen, AWriterGoesOnUnlessAnotherHasWritten) {
  for (const bool intruder : {false, true}) {
    const TestStorage storage;
    BreakingShare share(storage);
    TestArchive ar(share.get(), AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(16 << 10));
    ASSERT_EQ(AddRawEntries(ar, 0, 100), 0);
    ar.Reopen(AR_MODE_APPEND);

    share.BreakAt("write", [&] {
      if (intruder) AddRawEntries(TestArchive(storage, AR_MODE_APPEND), 100, 1);
    });
    ASSERT_EQ(AddRawEntries(ar, 100, 2), 0);
    EXPECT_EQ(archive_commit(ar), intruder ? AR_ERR_CHANGED : 0);
    if (!intruder) {
      EXPECT_EQ(TestArchive().Open(storage, AR_MODE_APPEND), AR_ERR_LOCKED);
    }
    ar.Close();
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(CountRawEntries(ar), intruder ? 101 : 102);
  }
}

CO_TEST(ArchiveReopen, AReaderGoesOnUnlessItsSpaceMayHaveBeenReused) {
  for (const ar_mode mode_of_writer : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    const TestStorage storage;
    BreakingShare share(storage);
    TestArchive ar(share.get());
    ASSERT_EQ(AddRawEntries(ar, 0, 100), 0);
    ar.Reopen(AR_MODE_READONLY);

    share.BreakAt("read", [&] { archive_set_dedup(TestArchive(storage, mode_of_writer), true); });
    EXPECT_EQ(CountRawEntries(ar), mode_of_writer == AR_MODE_APPEND ? 100 : AR_ERR_CHANGED);
  }
}

}  // namespace
