#include "libvornik/archive/items/chunker.h"

#include <gtest/gtest.h>

#include "libkiv_io/checksum.h"
#include "libvornik/testing/content.h"

namespace {

uint32_t Cut(std::string_view bytes, uint64_t offset, const ar_hash_window& window, bool final) {
  bufqueue queue;
  bufqueue_put_copy(queue, bytes.data(), bytes.size());
  return ar_hb_chunk_size(queue, offset, window, final);
}

TEST(Chunker, CutsAtTheFirstStepWhoseWindowHasItsBitsClear) {
  const std::string bytes = Noise(AR_MAX_CHUNK_SIZE + 1);
  for (const uint32_t offset : {0, 100}) {
    uint32_t expected = AR_MIN_CHUNK_SIZE + (offset != 0 ? 4096 - offset : 0);
    while (kiv_crc32(&bytes[expected - 4096], 4096) % 16 != 0) expected += 4096;
    EXPECT_EQ(Cut(bytes, offset, {.bits = 4}, false), expected);
    EXPECT_EQ(Cut(bytes, offset, {.bits = 4}, true), expected);
  }
  EXPECT_EQ(Cut(bytes.substr(2), 0, {}, false), 0);
  EXPECT_EQ(Cut(bytes.substr(1), 0, {}, true), AR_MAX_CHUNK_SIZE);
  // No window of these qualifies.
  EXPECT_EQ(Cut(std::string(1 << 20, 'x'), 100, {.bits = 16}, false), AR_MAX_CHUNK_SIZE - 100);
}

TEST(Chunker, KeepsItsBoundsWithAnyStep) {
  const std::string bytes = Noise(1 << 20);
  for (const uint32_t step : {1000U, 0x70001U, 0x80000U, 0x100000U, UINT32_MAX}) {
    for (const uint64_t offset : {0UL, 1UL, 0x70000UL, 0x70001UL, 0x80000UL, 0xFFFFFFFEUL}) {
      const uint32_t size = Cut(bytes, offset, {.step = step, .bits = 16}, false);
      EXPECT_GE(size, AR_MIN_CHUNK_SIZE) << step << ' ' << offset;
      EXPECT_LE(size, AR_MAX_CHUNK_SIZE) << step << ' ' << offset;
    }
  }
}

TEST(Chunker, AFixedChunkLeavesNoTinyRest) {
  constexpr uint32_t kLength = 0x3FE00 - 36;
  EXPECT_EQ(ar_default_chunk_size(kLength + 0x10000, 36, false), kLength);
  EXPECT_EQ(ar_default_chunk_size(kLength + 0xFFFF, 36, false), 0);
  EXPECT_EQ(ar_default_chunk_size(kLength + 0xFFFF, 36, true), kLength + 0xFFFF);
}

}  // namespace
