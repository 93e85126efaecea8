#include <fstream>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/writes.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/upkeep.h"

namespace {

// A share whose next `op` (behind an `after`, if one is named) fails, so that the archive's files
// are closed and opened again; and what others do while they are closed.
struct BreakingShare : FaultyDir {
  explicit BreakingShare(ar_io_dir* inner) : FaultyDir(inner) {
    get()->features |= AR_IO_REOPEN_AFTER_ERROR;
  }

  void BreakAt(const std::string& op, std::function<void()> meanwhile,
               const std::string& after = "") {
    judge = [=, is_due = after.empty(), broken = false](const Call& call) mutable {
      if (is_due && call.op == op && !std::exchange(broken, true)) return Fate{.error = KIV_ERR_IO};
      if (call.op == after) is_due = true;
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

CO_TEST(ArchiveReopen, AFirstCommitGoesOnUnlessAnotherHasMadeTheArchive) {
  for (const std::string op : {"write", "sync"}) {
    for (const bool intruder : {false, true}) {
      SCOPED_TRACE(testing::Message() << op << ' ' << intruder);
      const TestStorage storage;
      BreakingShare share(storage);
      share.get()->features &= ~AR_IO_UNLINK_WHILE_OPEN;  // As no share has it.
      TestArchive ar(share.get());
      share.BreakAt(op, [&] {
        if (intruder) AddRawEntries(TestArchive(storage), 0, 7);
      });
      ASSERT_EQ(AddRawEntries(ar, 0, 5), 0);
      EXPECT_EQ(archive_commit(ar), intruder ? AR_ERR_CHANGED : 0);
      EXPECT_EQ(ar.Close(), intruder ? AR_ERR_CHANGED : 0);
      ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
      EXPECT_EQ(CountRawEntries(ar), intruder ? 7 : 5);
    }
  }
}

// The lock was gone during the failure: somebody opens the archive on the share's own machine,
// which cuts off what no commit names yet. Or the share comes back with an older copy.
CO_TEST(ArchiveReopen, AWriterWhoseBytesAreGoneMakesNoCommitOfThem) {
  for (const bool is_older_copy : {false, true}) {
    SCOPED_TRACE(is_older_copy);
    const TestStorage storage;
    BreakingShare share(storage);
    TestArchive ar(share.get());
    ASSERT_EQ(AddRawEntries(ar, 0, 100), 0);
    ASSERT_EQ(archive_commit(ar), 0);
    const std::string copy = storage.Files().at(ar.name);
    if (is_older_copy) {
      ASSERT_EQ(AddRawEntries(ar, 100, 100), 0);
      ASSERT_EQ(archive_commit(ar), 0);
      share.BreakAt("write", [&] { std::ofstream(storage.Path(ar.name)) << copy; });
    } else {  // The write behind the first sync of a commit is that of its commit page.
      share.BreakAt(
          "write", [&] { TestArchive(storage, AR_MODE_APPEND); }, "sync");
    }
    ASSERT_EQ(AddRawEntries(ar, 200, 100), 0);
    EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
    EXPECT_EQ(ar.Close(), AR_ERR_CHANGED);
    ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
    EXPECT_EQ(CountRawEntries(ar), 100);
  }
}

// As a writer removes it that is just opening the archive.
CO_TEST(ArchiveReopen, ALeftOverThatIsRemovedMeanwhileIsPassedOver) {
  const TestStorage storage;
  BreakingShare share(storage);
  TestArchive ar(share.get(), AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(16 << 10));
  ASSERT_EQ(AddRawEntries(ar, 0, 1000), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  WriteRawPages(ar, 100);
  ar_io_write_queue_wait_empty(ar->io.get());
  ar.Abandon();
  const std::string left_over = std::next(storage.Files().rbegin())->first;

  // The archive looks into it before it opens it for the search.
  for (const int last_open : {1, 2, 3}) {
    SCOPED_TRACE(last_open);
    ar.Reopen(AR_MODE_READONLY);
    share.judge = [&, broken = false, opened = 0](const FaultyDir::Call& call) mutable {
      if (call.op == "read" && !std::exchange(broken, true)) {
        return FaultyDir::Fate{.error = KIV_ERR_IO};
      }
      const bool is_gone = call.op == "open" && call.name == left_over && ++opened > last_open;
      return FaultyDir::Fate{.error = is_gone ? KIV_ERR_NOT_FOUND : KIV_ERR_OK};
    };
    EXPECT_EQ(CountRawEntries(ar), 1000);
    share.judge = nullptr;
  }
}

CO_TEST(ArchiveReopen, AnArchiveWithoutACommitDeletesNoOther) {
  for (const bool is_at_work : {false, true}) {
    const TestStorage storage;
    BreakingShare share(storage);
    share.get()->features &= ~AR_IO_UNLINK_WHILE_OPEN;
    TestArchive ar(share.get());
    TestArchive other;
    share.BreakAt("write", [&] {
      ASSERT_EQ(other.Open(storage, AR_MODE_APPEND | AR_OPEN_CREATE), 0);
      AddRawEntries(other, 0, 1);
      if (!is_at_work) other.Close();
    });
    ASSERT_EQ(AddRawEntries(ar, 0, 2), 0);
    EXPECT_NE(ar.Close(), 0);
    if (is_at_work) other.Close();
    ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
    EXPECT_EQ(CountRawEntries(ar), 1);
  }
}

// The writer is killed, or still at work.
CO_TEST(ArchiveReopen, AReaderGoesOnUnlessAnotherHasCommitted) {
  constexpr size_t kSize = 2 << 20;
  for (const bool removes : {false, true}) {
    const TestStorage storage;
    BreakingShare share(storage);
    TestArchive ar(share.get());
    BackUp(ar, {{"item", Noise(kSize, 1)}});
    BackUp(ar, {{"item", Noise(kSize, 2)}});
    ar.Reopen(AR_MODE_READONLY);

    share.BreakAt("read", [&] {
      BreakingShare writers_share(storage);  // There the open writes a checkpoint.
      bool has_punched = false;
      writers_share.judge = [&](const FaultyDir::Call& call) {
        if (call.op == "punch") has_punched = true;
        return FaultyDir::Fate{.error = has_punched && call.op == "write" ? KIV_ERR_NO_SPACE
                                                                          : KIV_ERR_OK};
      };
      TestArchive writer(writers_share.get(), AR_MODE_APPEND,
                         [](archive* each) { archive_set_punch_hole_thresholds(each, 0, 0, 0); });
      EXPECT_EQ(removes ? archive_slice_rm(writer, 1, nullptr) : 0, removes ? AR_ERR_NO_SPACE : 0);
      EXPECT_EQ(has_punched, removes);
      writer.Abandon();
    });
    std::string bytes;
    EXPECT_EQ(Get(ar, "item", 1, &bytes), removes ? AR_ERR_CHANGED : 0);
    EXPECT_NE(bytes == Noise(kSize, 1), removes);
  }
}

}  // namespace
