#include "libvornik/archive/state/throttle.h"

#include <sys/wait.h>
#include <unistd.h>

#include <optional>

#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/writes.h"
#include "libvornik/testing/faulty_dir.h"

namespace {

struct MemoryLimit {
  explicit MemoryLimit(uint64_t bytes) { archive_set_memory_limits({.memory = bytes}); }
  ~MemoryLimit() { archive_set_global_memory_limit(UINT64_MAX); }
};

kiv_co_ref ThrottledWriter(archive* ar) {
  kiv_co_ref writer = kiv_co_create(nullptr, [ar] { return archive_write_throttle(ar); });
  settle();
  return writer;
}

CO_TEST(Throttle, AWriterWaitsForItsStorageOrForACancel) {
  // The first is the archive's own limit of 32 MiB, the second that of the program.
  for (const auto& [limit, pages] : {std::pair(UINT64_MAX, 8192), {2 << 20, 256}}) {
    for (const bool cancel : {false, true}) {
      const MemoryLimit limited(limit);
      const TestStorage storage;
      FaultyDir stalled(storage);
      TestArchive ar(stalled.get());
      stalled.Every("write", {.held = true});
      WriteRawPages(ar, pages - 1);
      EXPECT_EQ(archive_write_throttle(ar), 0);
      WriteRawPages(ar, 1);
      const kiv_co_ref writer = ThrottledWriter(ar);
      EXPECT_FALSE(kiv_co_is_done(writer));

      if (cancel) {
        archive_cancel(ar);
        settle();
        EXPECT_TRUE(kiv_co_is_done(writer));
      }
      stalled.judge = nullptr;
      stalled.Release();
      EXPECT_EQ(kiv_co_join(writer), cancel ? AR_ERR_CANCELED : 0);
      EXPECT_EQ(ar.Close(), cancel ? AR_ERR_CANCELED : 0);
    }
  }
}

CO_TEST(Throttle, AStorageThatHangsHoldsNobodyElseUp) {
  const MemoryLimit limited(2 << 20);
  const TestStorage dead, sound;
  FaultyDir stalled(dead);
  TestArchive hung(stalled.get()), ar(sound);
  stalled.Every("write", {.held = true});
  WriteRawPages(hung, 1000);
  const kiv_co_ref writer = spawn([&] {
    for (int i = 0; i < 100; ++i) {
      EXPECT_EQ(archive_write_throttle(ar), 0);
      WriteRawPages(ar, 16);
    }
  });
  EXPECT_EQ(kiv_co_join_timeout(writer, 60'000), KIV_OK);
  stalled.judge = nullptr;
  stalled.Release();
  kiv_co_join(writer);
}

// A child of `fork` that works under its parent's limits, while the parent has all of them in use.
TEST(Throttle, AChildHasNothingInUse) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizers allow such a child no threads, or leave its memory locked";
#endif
  RunningProcess process;
  std::optional<MemoryLimit> limited;
  std::optional<TestStorage> storage;
  std::optional<FaultyDir> stalled;
  std::optional<TestArchive> ar;
  run_in(process, [&] {
    limited.emplace(2 << 20);
    storage.emplace();
    stalled.emplace(*storage);
    ar.emplace(stalled->get());
    stalled->Every("write", {.held = true});
    WriteRawPages(*ar, 1000);
  });

  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    kiv_process own;
    EXPECT_EQ(kiv_process_start(own, "child"), 0);
    run_in(own, [] {
      EXPECT_EQ(ar_io_write_queue_sz(), 0u);
      EXPECT_EQ(ar_global_stats().archives, 0u);
      EXPECT_EQ(ar_get_global_page_cache()->nr_total, 0u);
      const TestStorage childs;
      const TestArchive backup(childs);
      for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(archive_write_throttle(backup), 0);
        WriteRawPages(backup, 16);
      }
    });
    _exit(testing::Test::HasFailure() ? 1 : 0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);

  run_in(process, [&] {
    stalled->judge = nullptr;
    stalled->Release();
    ar.reset();
    stalled.reset();
    storage.reset();
    limited.reset();
  });
}

CO_TEST(Throttle, WritersShareTheRoom) {
  const MemoryLimit limited(2 << 20);
  const TestStorage storage;
  FaultyDir slow(storage);
  slow.judge = [](const FaultyDir::Call& call) {
    if (call.op == "write") kiv_co_sleep(1);
    return FaultyDir::Fate{};
  };
  TestArchive ar(slow.get());
  int left = 400;
  std::array<int, 4> stored{};
  std::vector<kiv_co_ref> writers;
  for (int& own : stored) {
    writers.push_back(spawn([&] {
      for (; left > 0; ++own) {
        --left;
        EXPECT_EQ(archive_write_throttle(ar), 0);
        WriteRawPages(ar, 16);
      }
    }));
  }
  for (const kiv_co_ref& writer : writers) kiv_co_join(writer);
  EXPECT_THAT(stored, testing::Each(testing::AllOf(testing::Gt(80), testing::Lt(120))));
}

CO_TEST(Throttle, PagesThatNobodyWouldWriteYetHoldNoWriterForEver) {
  const TestStorage folder, objects(Storage::kObjects);
  // Allocated before the limit, so that it writes only from 4 MiB on.
  const TestArchive below_threshold(folder);
  const MemoryLimit limited(2 << 20);
  const TestArchive filling_an_object(objects);
  WriteRawPages(below_threshold, 600);
  WriteRawPages(filling_an_object, 600);

  EXPECT_EQ(archive_write_throttle(filling_an_object), 0);
  while (ar_io_write_pending_bytes(below_threshold->io.get()) != 0) kiv_co_sleep(1);
  EXPECT_EQ(ar_io_write_pending_bytes(filling_an_object->io.get()), 600 * AR_PAGE_SIZE);
}

// An archive whose items hold bytes until they are flushed, 100 at a time.
struct Holder {
  explicit Holder(std::string& turns, char name)
      : throttle(io, transactions, [&turns, name] {
          turns += name;
          ar_global_stats().item_bytes -= 100;
        }) {
    throttle.join();
  }

  ar_io io;
  ar_transactions transactions{io};
  ar_throttle throttle;
};

CO_TEST(Throttle, TheFlusherTakesArchivesInTurnAndEndsWithoutAny) {
  const MemoryLimit limited(2000);
  std::string turns;
  Holder a(turns, 'a'), b(turns, 'b');
  ar_global_stats().item_bytes = 1000;
  EXPECT_EQ(a.throttle.throttle(), 0);
  ar_throttle::join_flusher();
  EXPECT_EQ(turns, "ababab");

  // The flusher waits for a transaction of `a`, and so does whoever closes `a`.
  ar_global_stats().item_bytes = 1000;
  a.transactions.transaction_lock.lock_shared();
  const kiv_co_ref writer = spawn([&] { b.throttle.throttle(); });
  settle();
  b.throttle.wake_all();
  b.throttle.leave();
  const kiv_co_ref closer = spawn([&] { a.throttle.leave(); });
  settle();
  EXPECT_FALSE(kiv_co_is_done(closer));
  a.transactions.transaction_lock.unlock_shared();
  kiv_co_join(closer);
  ar_throttle::join_flusher();
  EXPECT_EQ(turns, "abababa");
  ar_global_stats().item_bytes = 0;
}

}  // namespace
