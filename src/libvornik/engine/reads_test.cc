#include "libvornik/engine/reads.h"

#include <filesystem>

#include "libkiv_io/testing/captured_log.h"
#include "libvornik/engine/page_dump.h"
#include "libvornik/engine/testing/rig.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint32_t kNoReadAhead = 0x7 | AR_IO_NO_READ_AHEAD;

pagevec Ask(ar_io& io, std::initializer_list<uint64_t> numbers) {
  pagevec pages(&io);
  for (const uint64_t number : numbers)
    pagevec_add(&pages, ar_page_read_async(&io, number * kPage, 0));
  return pages;
}

CO_TEST(Reads, NeighboursAreMergedAndRequestsRunSideBySideUnlessForbidden) {
  for (const bool serial : {false, true}) {
    Rig rig(AR_MODE_APPEND, kNoReadAhead | (serial ? uint32_t{AR_IO_SERIAL_READS} : 0));
    rig.Fill(10);
    rig.dir.Nth("read", 1, {.held = true});
    const pagevec pages = Ask(rig.io, {2, 5, 0, 1, 1});
    AwaitThat([&] { return rig.dir.Holds(); });
    settle();
    EXPECT_EQ(rig.Requests("read").size(), serial ? 1u : 2u);
    rig.dir.Release();
    EXPECT_EQ(CheckPages(rig.io, 0, 3), 0);
    EXPECT_EQ(CheckPages(rig.io, 5, 1), 0);
    EXPECT_THAT(rig.Requests("read"), ElementsAre("0+3", "5+1"));
  }
}

CO_TEST(Reads, WhatArrivesDuringARoundWaitsForTheNext) {
  Rig rig(AR_MODE_APPEND, kNoReadAhead | AR_IO_SERIAL_READS);
  rig.Fill(60);
  pagevec later(&rig.io);
  rig.dir.judge = [&, number = 2](const FaultyDir::Call& call) mutable {
    if (call.op == "read" && number < 10) {
      pagevec_add(&later, ar_page_read_async(&rig.io, number * kPage, 0));
      number += 2;
    }
    return FaultyDir::Fate{};
  };
  const pagevec pages = Ask(rig.io, {0, 50});
  ar_io_read_queue_fini(&rig.io.read);
  EXPECT_THAT(rig.Requests("read"), ElementsAre("0+1", "50+1", "2+1", "4+1", "6+1", "8+1"));
}

CO_TEST(Reads, ReadAheadGrowsAndStopsAtCachedPagesVolumesAndTheEnd) {
  Rig rig;
  ar_io_set_split_size(&rig.io, 200 * kPage);
  rig.Fill(210);
  const auto requests_of = [&](uint64_t first, uint64_t last) {
    rig.dir.calls.clear();
    for (uint64_t number = first; number <= last; ++number) {
      EXPECT_EQ(CheckPages(rig.io, number, 1), 0);
      ar_io_read_queue_fini(&rig.io.read);
    }
    return rig.Requests("read");
  };
  EXPECT_THAT(requests_of(190, 190), ElementsAre("190+10"));
  EXPECT_THAT(requests_of(200, 209), ElementsAre("0+10"));
  EXPECT_THAT(requests_of(0, 189), ElementsAre("0+32", "32+64", "96+64", "160+30"));
  EXPECT_EQ(rig.io.stats.read_ahead_pages, 207u);
  EXPECT_EQ(rig.io.stats.read_ahead_hits, 198u);
}

CO_TEST(Reads, AFailureThatOnlyReadAheadMetIsNobodys) {
  Rig rig;
  rig.Fill(100);
  rig.dir.Nth("read", 2, {.error = KIV_ERR_IO});
  EXPECT_EQ(CheckPages(rig.io, 0, 1), 0);
  EXPECT_EQ(CheckPages(rig.io, 1, 1), 0);
  ar_io_read_queue_fini(&rig.io.read);
  EXPECT_THAT(rig.Requests("read"), ElementsAre("0+32", "32+64"));
  EXPECT_EQ(CheckPages(rig.io, 0, 100), 0);
  EXPECT_EQ(rig.io.error.code, 0);
}

CO_TEST(Reads, AfterAFailureAPageIsReadAgain) {
  Rig rig;
  rig.Fill(1);
  rig.dir.Nth("read", 1, {.error = KIV_ERR_TIMEOUT});
  ar_page_ref page;
  EXPECT_EQ(ar_page_read(&rig.io, 0, 0, &page), AR_ERR_NET_TIMEOUT);
  EXPECT_FALSE(page);
  EXPECT_EQ(rig.io.error.code, -KIV_ERR_TIMEOUT);
  EXPECT_EQ(CheckPages(rig.io, 0, 1), 0);
  for (const uint64_t offset : {uint64_t{1}, AR_NO_OFFSET, AR_NO_OFFSET - kPage + 1}) {
    EXPECT_EQ(ar_page_read(&rig.io, offset, 0, &page), AR_ERR_CORRUPTED);
  }
}

CO_TEST(Reads, AFileCutInsideAPageFailsThatPageAndThoseBehindIt) {
  for (const bool vectored : {true, false}) {
    Rig rig;
    rig.dir.vectored = vectored;
    rig.Fill(5);
    std::filesystem::resize_file(rig.path, 3 * kPage - 1);
    const CapturedLog log;
    const pagevec pages = Ask(rig.io, {0, 1, 2, 3, 4});
    for (int number = 0; number < 5; ++number) {
      EXPECT_EQ(CheckPages(rig.io, number, 1), number < 2 ? 0 : AR_ERR_CORRUPTED) << number;
    }
    EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("partial page read at 8192, file size 20480"),
                                         HasSubstr("beyond eof"), HasSubstr("beyond eof")));
  }
}

CO_TEST(Reads, DamageIsRepairedOrReportedOrOnRequestIgnored) {
  Rig rig(AR_MODE_REWRITE);
  rig.Fill(4);
  rig.Flip(100, 1);
  rig.Flip(kPage + 100, 3);
  ASSERT_EQ(ar_io_punch_hole(&rig.io, kPage, 2 * kPage, nullptr), 0);
  const CapturedLog log;
  EXPECT_EQ(CheckPages(rig.io, 0, 1), 0);
  EXPECT_EQ(CheckPages(rig.io, 1, 1), AR_ERR_CORRUPTED);
  EXPECT_EQ(CheckPages(rig.io, 2, 1), AR_ERR_CORRUPTED);
  EXPECT_THAT(log.Lines(),
              Contains(testing::ContainsRegex(
                  "page 0.UNKNOWN. 4096 L. i--A- .* 255.DATA. CRC mismatch crc=.* calc=")));

  ar_io_forget_pages(&rig.io);
  rig.io.ignore_crc_errors = true;
  EXPECT_EQ(CheckPages(rig.io, 1, 1), 1);
  pagevec hole(&rig.io);
  ASSERT_EQ(pagevec_read(&hole, 2 * kPage, 1, 0), 0);
  vol_alloc(&rig.io, 2, kPage);
  EXPECT_EQ(ar_page_header_dump_ex(&rig.io, hole[0]->data, 2 * kPage, true),
            R"({"offset": 8192, "vol": 2, "vol_offs": 4096, "type": 0, "type_text": "UNKNOWN", )"
            R"("magic": 0, "crc": "00000000", "calc_crc": "98f94189", "status": "Hole"})");
}

CO_TEST(Reads, ALongRunIsCheckedJustAsWell) {
  Rig rig;
  rig.Fill(500);
  rig.Flip(100 * kPage + 100, 1);
  rig.Flip(499 * kPage + 100, 3);
  EXPECT_EQ(CheckPages(rig.io, 0, 500), AR_ERR_CORRUPTED);
  EXPECT_EQ(CheckPages(rig.io, 0, 499), 0);
  EXPECT_THAT(rig.Requests("read"), ElementsAre("0+500"));
}

CO_TEST(Reads, AWriteWinsOverAReadOfItsPageThatIsUnderWay) {
  Rig rig(AR_MODE_REWRITE);
  rig.Fill(8);
  const pagevec stale = Ask(rig.io, {0});
  ASSERT_EQ(WritePages(rig.io, 3, 1, 1), 0);
  ar_io_read_queue_fini(&rig.io.read);
  ar_io_forget_pages(&rig.io);
  EXPECT_EQ(CheckPages(rig.io, 3, 1, 1), 0);
}

CO_TEST(Reads, AFeederThatWaitsForReadsHeldBackIsSetFree) {
  Rig rig(AR_MODE_APPEND, kNoReadAhead);
  rig.Fill(1);
  ar_io_read_queue_set_threshold(&rig.io.read, 8 * kPage);
  const kiv_co_ref feeder = kiv_co_create(nullptr, [&] { return CheckPages(rig.io, 0, 1); });
  settle();
  EXPECT_EQ(rig.io.stats.read_requests, 0u);
  EXPECT_EQ(ar_io_read_queue_join(&rig.io.read, feeder), 0);
  EXPECT_EQ(rig.io.read.threshold, 8 * kPage);
  ar_io_read_queue_set_threshold(&rig.io.read, 1);
}

CO_TEST(Reads, ReadAheadEndsWithTheObject) {
  Rig rig(AR_MODE_APPEND, {}, OpenObjectStore);
  ar_io_set_split_size(&rig.io, 8 * kPage);
  rig.Fill(16);
  for (int number = 2; number < 8; ++number) EXPECT_EQ(CheckPages(rig.io, number, 1), 0);
  ar_io_read_queue_fini(&rig.io.read);
  EXPECT_THAT(rig.Requests("read"), ElementsAre("2+6"));
}

}  // namespace
