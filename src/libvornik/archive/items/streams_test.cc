#include <memory>
#include <vector>

#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/testing/content.h"

namespace {

using namespace std::string_literals;
using Extents = std::vector<std::pair<dmap_ext, dmap_ext_info>>;
using Changes = std::vector<ar_change_range>;

constexpr uint64_t kFar = 1ULL << 60;

Extents ExtentsOf(archive* ar, ar_name name) {
  Extents extents;
  lsm_iter iter(*ar->maps->data);
  for (int found = lsm_dmap_lookup_raw(&iter, InfoOf(ar, name).data_id, 0); found > 0;
       found = lsm_lookup_next(iter)) {
    extents.emplace_back(lsm_key2dmap_ext(iter.key), lsm_val2dmap_ext_info(iter.value));
  }
  return extents;
}

std::pair<int, uint32_t> ReadToHole(ar_stream* stream, uint64_t offset, uint32_t length) {
  std::string buffer(length, '?');
  uint32_t done = 0;
  const int result = archive_stream_read(stream, offset, buffer.data(), length, &done);
  return {result, done};
}

Changes ChangesOf(ar_stream* stream, ar_stream* old, uint64_t offset, uint64_t length,
                  std::size_t room = 10) {
  Changes changes(room);
  const int count = archive_stream_get_changes(stream, old, offset, length, changes);
  EXPECT_GE(count, 0);
  changes.resize(std::max(count, 0));
  return changes;
}

CO_TEST(Streams, OnlyTheSmallChunksOfSmallStreamsShareASegment) {
  ArchiveWithSlice ar;
  archive_set_chunking_alg(ar, 1);
  ASSERT_EQ(Put(ar, "a", Noise(10'240)), 0);
  ASSERT_EQ(Put(ar, "b", Noise(10'240)), 0);
  const dmap_ext_info shared = ExtentsOf(ar, "a").at(0).second;
  EXPECT_EQ(shared.position, 0);
  EXPECT_EQ(ExtentsOf(ar, "b").at(0).second, (dmap_ext_info{shared.segment_id, 640}));

  const OpenItem item(ar, "c");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(0, Noise(0x3FE00 - 36 + 0x10000)), 0);
  ASSERT_EQ(archive_stream_flush(stream), 0);
  ASSERT_EQ(stream.Write(archive_stream_get_size(stream), "level 0"), 0);
  ASSERT_EQ(stream.Write(archive_stream_get_size(stream), "level 1", 1), 0);
  EXPECT_EQ(archive_stream_get_write_queue_size(stream), 7);
  std::vector<uint32_t> lengths;
  for (const auto& [extent, place] : ExtentsOf(ar, "c")) {
    lengths.push_back(extent.length);
    EXPECT_EQ(place.position, DMAP_WHOLE);
  }
  EXPECT_THAT(lengths, testing::ElementsAre(0x3FE00 - 36, 0x10000, 7));
}

CO_TEST(Streams, TheCutsDoNotDependOnTheCallsAndTheCallersBufferIsFreeAfterEach) {
  ArchiveWithSlice ar;
  const std::string bytes = Noise(3 << 20);
  std::vector<std::vector<uint32_t>> cuts;
  for (const std::size_t piece : {5'000, 70'000, 3 << 20}) {
    const std::string name = std::to_string(piece);
    const OpenItem item(ar, name);
    const OpenStream stream(item, OpenStream::kWrite);
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
      std::string lent = bytes.substr(at, piece);
      ASSERT_EQ(stream.Write(at, lent), 0);
      std::ranges::fill(lent, '!');
    }
    EXPECT_TRUE(stream.ReadAll() == bytes);
    cuts.emplace_back();
    for (const auto& [extent, place] : ExtentsOf(ar, name)) cuts.back().push_back(extent.length);
  }
  EXPECT_GT(cuts[0].size(), 4);
  EXPECT_THAT(cuts, testing::Each(cuts[0]));
}

CO_TEST(Streams, DataThatLiesScatteredIsReadWithoutItsNeighbours) {
  constexpr std::size_t kBlocks = 1024, kBlock = 4096;
  const std::string image = Noise(kBlocks * kBlock);
  ArchiveWithSlice ar;
  {
    const OpenItem item(ar, "image");
    const OpenStream stream(item, OpenStream::kWrite);
    for (std::size_t i = 0; i < kBlocks; ++i) {
      const std::size_t at = i * 389 % kBlocks * kBlock;
      ASSERT_EQ(stream.Write(at, std::string_view(image).substr(at, kBlock)), 0);
    }
  }
  ar_page_cache* cache = ar_get_global_page_cache();
  const uint64_t usual = std::exchange(cache->size_limit, 1 << 20);
  ar.Reopen(AR_MODE_APPEND);
  const uint64_t before = archive_get_bytes_read(ar);
  std::string restored;
  {
    const OpenItem item(ar, "image", AR_LATEST_SLICE);
    const OpenStream stream(item, OpenStream::kRead);
    while (restored.size() < image.size()) restored += stream.Read(restored.size(), 1 << 16);
  }
  EXPECT_TRUE(restored == image);
  EXPECT_LT(archive_get_bytes_read(ar) - before, 3 * image.size());
  cache->size_limit = usual;
}

CO_TEST(Streams, ASharedBufferIsHeldUntilItIsWritten) {
  ArchiveWithSlice ar;
  const auto bytes = std::make_shared<const std::string>(Noise(1 << 20));
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(archive_stream_write_shbuf(stream, 0, bytes->data(), bytes->size(), bytes, 0), 0);
  EXPECT_GT(bytes.use_count(), 2);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(bytes.use_count(), 1);
  EXPECT_TRUE(stream.ReadAll() == *bytes);
}

CO_TEST(Streams, AReadStopsAtHolesAndAtTheEnd) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(1000, std::string(100, 'x')), 0);
  ASSERT_EQ(stream.Write(5 << 20, "end"), 0);
  for (const char* stage : {"queued", "stored"}) {
    SCOPED_TRACE(stage);
    EXPECT_EQ(ReadToHole(stream, 0, 2000), std::pair(int{AR_ERR_HOLE}, 1000U));
    EXPECT_EQ(ReadToHole(stream, 10, 20), std::pair(int{AR_ERR_HOLE}, 20U));
    EXPECT_EQ(ReadToHole(stream, 1050, 2000), std::pair(0, 50U));
    EXPECT_EQ(ReadToHole(stream, 1100, 8 << 20), std::pair(int{AR_ERR_HOLE}, (5U << 20) - 1100));
    EXPECT_EQ(ReadToHole(stream, (5 << 20) + 3, 10), std::pair(0, 0U));
    EXPECT_EQ(stream.Read((5 << 20) - 2, 100), "\0\0end"s);
    EXPECT_EQ(stream.Read(999, 3), "\0xx"s);
    ASSERT_EQ(archive_commit(ar), 0);
  }
}

CO_TEST(Streams, TruncatedBytesNeverComeBack) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "0123456789"), 0);
  NextSlice(ar);
  const OpenItem item(ar, "a");
  const OpenStream writer(item, OpenStream::kWrite);
  const OpenStream reader(item, OpenStream::kRead);
  ASSERT_EQ(archive_stream_truncate(writer, 2), 0);
  ASSERT_EQ(archive_stream_truncate(writer, 4), 0);
  ASSERT_EQ(writer.Write(6, "x"), 0);
  ASSERT_EQ(archive_stream_truncate(writer, 9), 0);
  EXPECT_EQ(reader.ReadAll(), "01\0\0\0\0x\0\0"s);

  // The reader stands on an extent that is removed, and no other comes in its place.
  ASSERT_EQ(writer.Write(100, "gone"), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(reader.Read(100, 2), "go");
  ASSERT_EQ(archive_stream_truncate(writer, 100), 0);
  ASSERT_EQ(archive_stream_truncate(writer, 104), 0);
  EXPECT_EQ(reader.Read(100, 4), "\0\0\0\0"s);
  EXPECT_EQ(Shown(ar, 1), (Contents{{"a", "0123456789"}}));
}

CO_TEST(Streams, TruncatingGivesBackSegmentsInEveryStage) {
  for (const bool dedup : {false, true}) {
    ArchiveWithSlice ar;
    archive_set_dedup(ar, dedup);
    const std::string bytes = Noise(2 << 20);
    ASSERT_EQ(Put(ar, "twin", bytes), 0);
    const ar_space_usage before = ar.Usage();
    for (const std::size_t size : {std::size_t{100}, bytes.size()}) {
      const OpenItem item(ar, std::to_string(size));
      const OpenStream stream(item, OpenStream::kWrite);
      ASSERT_EQ(stream.Write(0, bytes.substr(0, size)), 0);
      ASSERT_EQ(archive_stream_truncate(stream, 0), 0);
    }
    const ar_space_usage after = ar.Usage();
    EXPECT_EQ(std::tie(after.user, after.compressed, after.data),
              std::tie(before.user, before.compressed, before.data));
    EXPECT_TRUE(Shown(ar)["twin"] == bytes);
  }
}

CO_TEST(Streams, PunchingZeroesItsRangeAndNothingElse) {
  ArchiveWithSlice ar;
  std::string bytes = Noise(3 << 20);
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(0, bytes), 0);
  for (const auto& [offset, length] : {std::pair{10, 5}, {1000, 2 << 20}, {(3 << 20) - 9, 4}}) {
    stream.Read(0, 1);
    ASSERT_EQ(archive_stream_punch_hole(stream, offset, length), 0);
    std::fill_n(&bytes[offset], length, 0);
    EXPECT_TRUE(stream.ReadAll() == bytes) << offset;
  }
  const std::size_t extents = ExtentsOf(ar, "a").size();
  ASSERT_EQ(archive_stream_punch_hole(stream, 2000, 1 << 20), 0);
  EXPECT_EQ(ExtentsOf(ar, "a").size(), extents);
}

CO_TEST(Streams, AGapOfAnySizeIsPassedInOneStep) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(0, "near"), 0);
  ASSERT_EQ(stream.Write(kFar, "far"), 0);
  ASSERT_EQ(archive_stream_truncate(stream, UINT64_MAX), 0);
  ASSERT_EQ(archive_stream_punch_hole(stream, 2, kFar - 1), 0);
  EXPECT_EQ(ChangesOf(stream, nullptr, 0, UINT64_MAX), (Changes{{0, 2}, {kFar + 1, 2}}));
  ASSERT_EQ(stream.Write(UINT64_MAX - 4, "last"), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(stream.Read(UINT64_MAX - 5, 5), "\0last"s);
}

CO_TEST(Streams, ChangesAreWhereTwoVersionsDoNotShareTheirBytes) {
  ArchiveWithSlice ar;
  constexpr uint32_t kSize = 2 << 20;
  ASSERT_EQ(Put(ar, "a", Noise(kSize)), 0);
  NextSlice(ar);
  const OpenItem old_item(ar, "a", 1);
  const OpenStream old(old_item, OpenStream::kRead);
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  EXPECT_EQ(ChangesOf(stream, old, 0, kSize), Changes{});

  ASSERT_EQ(archive_stream_punch_hole(stream, 100, 50), 0);
  ASSERT_EQ(stream.Write(150, "adjacent"), 0);
  ASSERT_EQ(stream.Write(kSize - 2, "across"), 0);
  ASSERT_EQ(archive_stream_flush(stream), 0);
  EXPECT_EQ(ChangesOf(stream, old, 0, kFar), (Changes{{100, 58}, {kSize - 2, 6}}));
  EXPECT_EQ(ChangesOf(stream, old, 0, kFar, 1), (Changes{{100, 58}}));
  EXPECT_EQ(ChangesOf(old, stream, 110, 45), (Changes{{110, 45}}));
  EXPECT_EQ(ChangesOf(stream, nullptr, 0, kFar), (Changes{{0, 100}, {150, kSize + 4 - 150}}));
}

CO_TEST(Streams, AWrongCallIsRefusedAndDoesNoHarm) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  const OpenStream writer(item, OpenStream::kWrite);
  const OpenStream reader(item, OpenStream::kRead);
  ASSERT_EQ(writer.Write(0, "bytes"), 0);
  char buffer[8];
  ar_stream* missing = nullptr;
  EXPECT_EQ(archive_item_get_read_stream(item, 9, &missing), AR_ERR_NOT_FOUND);
  EXPECT_EQ(reader.Write(0, "x"), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_stream_truncate(reader, 0), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_stream_punch_hole(reader, 0, 1), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(writer.Write(0, "x", 4), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(writer.Write(UINT64_MAX, "x"), AR_ERR_OUT_OF_RANGE);
  EXPECT_EQ(archive_stream_punch_hole(writer, 1, UINT64_MAX), AR_ERR_OUT_OF_RANGE);
  EXPECT_EQ(archive_stream_get_changes(reader, nullptr, 1, UINT64_MAX, {}), AR_ERR_OUT_OF_RANGE);
  EXPECT_EQ(archive_stream_read_simple(reader, UINT64_MAX, buffer, 2), AR_ERR_OUT_OF_RANGE);
  EXPECT_EQ(archive_stream_read_simple(reader, 0, buffer, 1U << 31), AR_ERR_OUT_OF_RANGE);
  EXPECT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(reader.ReadAll(), "bytes");
}

CO_TEST(Streams, ReadsGoOnWhileDeduplicationMovesTheExtents) {
  ArchiveWithSlice ar;
  archive_set_dedup(ar, true);
  const std::string bytes = Noise(8 << 20);
  ASSERT_EQ(Put(ar, "first", bytes), 0);
  const uint64_t stored = ar.Usage().data;
  const OpenItem item(ar, "second");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(0, bytes), 0);
  const kiv_co_ref commit = spawn([&] { EXPECT_EQ(ar.Usage().data, stored); });
  for (bool last = false; !last; kiv_co_schedule()) {
    last = kiv_co_is_done(commit);
    ASSERT_TRUE(stream.Read(1 << 20, 100) == bytes.substr(1 << 20, 100));
  }
  EXPECT_TRUE(stream.ReadAll() == bytes);
}

CO_TEST(Streams, AReadOfManySegmentsRunsInTheBackground) {
  ArchiveWithSlice ar;
  std::string bytes;
  {
    const OpenItem item(ar, "a");
    const OpenStream stream(item, OpenStream::kWrite);
    for (int segment = 0; segment < 300; ++segment) {
      const std::string piece = Noise(1000, segment + 1);
      ASSERT_EQ(stream.Write(bytes.size(), piece, segment % 2), 0);
      bytes += piece;
    }
  }
  ar.Reopen(AR_MODE_READONLY);
  const OpenItem item(ar, "a", 1);
  const OpenStream stream(item, OpenStream::kRead);
  std::string buffer(bytes.size(), '?');
  uint32_t done = 0;
  {
    ar_read_join abandoned;
    ASSERT_EQ(ar_stream_read_async(stream, 0, buffer.data(), 2000, true, &abandoned, &done), 0);
  }
  EXPECT_EQ(buffer.substr(0, 2000), bytes.substr(0, 2000));

  ar_read_join join;
  ASSERT_EQ(ar_stream_read_async(stream, 0, buffer.data(), buffer.size(), true, &join, &done), 0);
  EXPECT_EQ(done, bytes.size());
  EXPECT_EQ(ar_stream_read_join(&join, false), 1);
  EXPECT_EQ(ar_stream_read_join(&join, true), 0);
  EXPECT_TRUE(buffer == bytes);
}

CO_TEST(Streams, AReadThatATruncationOvertakesDoesNotTellOfDamage) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  const OpenStream stream(item, OpenStream::kWrite);
  for (int segment = 0; segment < 300; ++segment) {
    ASSERT_EQ(stream.Write(segment, "x", segment % 2), 0);
  }
  ASSERT_EQ(archive_stream_flush(stream), 0);
  ar->segments->drain();  // Their pages are still queued, and leave the cache when they are freed.

  std::string buffer(300, '?');
  ar_read_join join;
  uint32_t done = 0;
  ASSERT_EQ(ar_stream_read_async(stream, 0, buffer.data(), 300, true, &join, &done), 0);
  const kiv_co_ref reader =
      spawn([&] { EXPECT_THAT(stream.Read(0, 300), testing::AnyOf("x", std::string(300, 'x'))); });
  kiv_co_schedule();
  ASSERT_EQ(archive_stream_truncate(stream, 1), 0);
  EXPECT_EQ(ar_stream_read_join(&join, true), AR_ERR_CHANGED);
  kiv_co_join(reader);
}

CO_TEST(Streams, BytesThatAFailureHasDroppedAreNotReadAsAHole) {
  ArchiveWithSlice ar;
  ar_item* item = OpenItem(ar, "a").Release();
  ar_stream* stream = nullptr;
  ASSERT_EQ(archive_item_get_write_stream(item, 0, &stream), 0);
  ASSERT_EQ(archive_stream_write(stream, 0, "queued", 6, 0), 0);
  archive_set_autocommit_params(ar, 1 << 30, 1000, 1);
  ASSERT_EQ(archive_commit(ar), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(archive_stream_write(stream, 6, "more", 4, 0), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(archive_stream_flush(stream), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(ReadToHole(stream, 0, 6).first, AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(archive_stream_close(stream), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(archive_item_close(item), AR_ERR_SIMULATED_FAULT);
  EXPECT_EQ(ar.Close(), AR_ERR_SIMULATED_FAULT);
}

}  // namespace
