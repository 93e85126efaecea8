#include "libvornik/engine/rate.h"

#include "libvornik/engine/testing/rig.h"

namespace {

TEST(Rate, ARequestIsDueWhenThoseBeforeItArePaidFor) {
  ar_rate_shaper shaper;
  shaper.set_rate(8000);
  EXPECT_EQ(shaper.max_request(), 4096u);
  EXPECT_EQ(shaper.charge(4000, 1000), 0u);
  EXPECT_EQ(shaper.charge(8000, 1100), 400u);
  EXPECT_EQ(shaper.charge(4000, 1500), 1000u);
  // A long rest earns no burst.
  EXPECT_EQ(shaper.charge(8000, 100'000), 0u);
  EXPECT_EQ(shaper.charge(8000, 100'000), 1000u);
  shaper.set_rate(100'000'000);
  EXPECT_EQ(shaper.max_request(), AR_IO_MAX_REQUEST);
}

TEST(Rate, AShareSetsPauseAndRequestSizeByWhatWritesTook) {
  ar_rate_shaper shaper;
  shaper.set_rate(8000);
  shaper.set_percent(25);
  EXPECT_EQ(shaper.rate(), 0u);
  shaper.started(1000);
  EXPECT_EQ(shaper.finished(400'000, 1100), 300u);
  EXPECT_EQ(shaper.max_request(), 1'000'000u);
  shaper.started(2000);
  EXPECT_EQ(shaper.finished(4096, 7000), 10'000u);
  shaper.set_rate(0);
  EXPECT_EQ(shaper.percent(), 0u);
}

// When each write began; it then takes `write_ms`.
void NoteWrites(Rig& rig, std::vector<uint64_t>& starts, uint32_t write_ms) {
  rig.dir.judge = [&starts, write_ms](const FaultyDir::Call& call) {
    if (call.op == "write") {
      starts.push_back(get_abs_time_ms());
      kiv_co_sleep(write_ms);
    }
    return FaultyDir::Fate();
  };
}

CO_TEST(Rate, EightMegabytesASecondAreKeptWithinATenth) {
  Rig rig(AR_MODE_REWRITE);
  rig.Fill(1);
  std::vector<uint64_t> starts;
  NoteWrites(rig, starts, 0);
  ar_io_set_write_rate_limit(&rig.io, 8'000'000);
  ASSERT_EQ(WritePages(rig.io, 0, 6400), 0);
  ar_io_write_queue_wait_empty(&rig.io);
  ASSERT_GT(starts.size(), 12u);
  const double before_last = 6400.0 * kPage - static_cast<double>(rig.dir.calls.back().length);
  EXPECT_NEAR(before_last / static_cast<double>(starts.back() - starts.front()), 8000, 800);
}

CO_TEST(Rate, WithAShareWritesTakeTurnsAndPause) {
  Rig rig(AR_MODE_REWRITE);
  std::vector<uint64_t> starts;
  NoteWrites(rig, starts, 50);
  ar_io_set_write_rate_percent(&rig.io, 25);
  for (int first : {0, 10}) ASSERT_EQ(WritePages(rig.io, first, 1), 0);
  ar_io_write_queue_wait_empty(&rig.io);
  EXPECT_GE(starts.at(1) - starts.at(0), 190u);
}

}  // namespace
