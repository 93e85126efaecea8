#include <filesystem>

#include "libkiv_io/testing/captured_log.h"
#include "libvornik/engine/testing/rig.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr FaultyDir::Fate kBroken = {.error = KIV_ERR_NET};

struct Share : Rig {
  explicit Share(ar_mode mode = AR_MODE_APPEND) : Rig(mode, kShareFeatures) {
    io.retry.check = [this] { return ++reopens, 0; };
  }
  void Flush() { ar_io_write_queue_wait_empty(&io); }

  int reopens = 0;
};

CO_TEST(Retry, OneFailureOfAnyCallIsMadeGood) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    for (const char* op : {"open", "write", "sync", "sync_dir", "read"}) {
      SCOPED_TRACE(op);
      Share share(mode);
      ar_io_set_split_size(&share.io, 4 * kPage);
      share.dir.Nth(op, op == std::string("sync_dir") ? 1 : 2, kBroken);
      share.Fill(10);
      EXPECT_EQ(CheckPages(share.io, 0, 10), 0);
      EXPECT_EQ(share.reopens, 1);
      EXPECT_EQ(share.io.error.code, 0);
      EXPECT_NE(vol_first(&share.io)->file, nullptr) << "the archive's lock is gone";
    }
  }
}

CO_TEST(Retry, InAppendModeNothingOvertakesTheWriteThatIsRetried) {
  Share share;
  share.io.retry.check = [] { return kiv_co_sleep(20), 0; };
  share.dir.Nth("write", 1, {.error = KIV_ERR_NET, .carried_out = true, .count = 5000});
  share.Fill(2050);
  EXPECT_EQ(CheckPages(share.io, 0, 2050), 0);

  share.dir.Nth("write", 1, kBroken);
  WritePages(share.io, 2050, 1030);
  share.Flush();
  EXPECT_THAT(share.Requests("write"), ElementsAre("2050+1024", "2050+1024", "3074+6"));
}

CO_TEST(Retry, AnyUnsyncedPageThatIsNoLongerThereEndsTheEngine) {
  for (const bool cut : {false, true}) {
    Share share;
    share.io.retry.timeout_ms = 60'000;
    WritePages(share.io, 0, 5000);
    share.Flush();
    // Having been read back once makes no page safe.
    share.dir.Nth("write", 1, kBroken);
    WritePages(share.io, 5000, 1);
    share.Flush();
    ASSERT_EQ(share.io.write.error, 0);

    cut ? std::filesystem::resize_file(share.path, 4000 * kPage) : share.Flip(100, 1);
    share.dir.Nth("sync", 1, {.error = KIV_ERR_IO});
    EXPECT_EQ(ar_io_write_sync(&share.io), AR_ERR_CHANGED);
    EXPECT_EQ(WritePages(share.io, 5001, 1), AR_ERR_CHANGED);
    ar_io_forget_pages(&share.io);
    EXPECT_EQ(CheckPages(share.io, 7, 1), AR_ERR_CHANGED);
    EXPECT_EQ(share.reopens, 2);
  }
}

CO_TEST(Retry, WhatTheEngineItselfChangedIsNoChange) {
  Share share(AR_MODE_REWRITE);
  share.Fill(1);
  share.Flip(100, 3);  // Synced, so it is not looked at.
  WritePages(share.io, 1, 6, 1);
  WritePages(share.io, 1, 1, 2);
  share.Flush();
  ASSERT_EQ(ar_io_punch_hole(&share.io, kPage, 3 * kPage, nullptr), 0);
  ASSERT_EQ(ar_io_trunc(&share.io, 6 * kPage, nullptr), 0);

  const CapturedLog log;
  share.dir.Nth("write", 1, {.error = KIV_ERR_NET, .carried_out = true});
  WritePages(share.io, 2, 1, 3);
  EXPECT_EQ(ar_io_write_sync(&share.io), 0);
  EXPECT_THAT(log.Lines(), Contains(HasSubstr("successfully validated 3 pages")));
}

CO_TEST(Retry, WhatWasWrittenBetweenTwoFailuresIsProgress) {
  Share share;
  share.dir.judge = [writes = 0](const FaultyDir::Call& call) mutable {
    const bool breaks = call.op == "write" && (++writes == 1 || writes == 5);
    return breaks ? kBroken : FaultyDir::Fate{};
  };
  // All of it is queued before the first failure.
  WritePages(share.io, 0, 8 * 1024);
  EXPECT_EQ(ar_io_write_sync(&share.io), 0);
  EXPECT_EQ(share.reopens, 2);
}

CO_TEST(Retry, AFailureThatStaysEndsWithItsError) {
  const std::tuple<const char*, kiv_err, int, int> cases[] = {
      {"sync", KIV_ERR_NET, AR_ERR_NET_FAILED, 1},
      {"write", KIV_ERR_IO, AR_ERR_IO, 1},
      {"write", KIV_ERR_NO_SPACE, AR_ERR_NO_SPACE, 0}};
  for (const auto& [op, error, expected, reopens] : cases) {
    Share share;
    share.dir.Every(op, {.error = error});
    WritePages(share.io, 0, 1);
    EXPECT_EQ(ar_io_write_sync(&share.io), expected);
    EXPECT_EQ(share.reopens, reopens);
    EXPECT_EQ(share.io.error.code, -error);
  }
}

CO_TEST(Retry, ReopeningIsTriedAgainUntilItsTimeIsUp) {
  for (const auto& [failures, expected] : {std::pair(1, 0), {99, int{AR_ERR_IO}}}) {
    Share share;
    share.io.retry.timeout_ms = 1000;
    share.io.retry.check = [&, failures = failures] {
      return ++share.reopens <= failures ? int{AR_ERR_IO} : 0;
    };
    share.dir.Nth("write", 1, kBroken);
    WritePages(share.io, 0, 1);
    EXPECT_EQ(ar_io_write_sync(&share.io), expected);
    EXPECT_THAT(share.reopens, testing::AllOf(testing::Ge(2), testing::Le(4)));
  }
}

}  // namespace
