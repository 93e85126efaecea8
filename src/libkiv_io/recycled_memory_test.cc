#include "libkiv_io/recycled_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <vector>

#include "libkiv_io/memory.h"
#include "libkiv_io/system.h"

namespace {

constexpr std::int64_t kMiB = 1 << 20;

TEST(RecycledMemory, ServesAnyLaterRequestOfAboutItsSize) {
  const std::byte* first = kiv_recycled_alloc(kMiB + 40).get();
  EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 4096, 0);
  EXPECT_EQ(kiv_recycled_alloc(kMiB + 70'000).get(), first);
  EXPECT_NE(kiv_recycled_alloc(2 * kMiB).get(), first);
}

// In MiB.
std::int64_t resident() {
  std::int64_t all = 0, pages = 0;
  std::ifstream("/proc/self/statm") >> all >> pages;
  return pages * static_cast<std::int64_t>(kiv_page_size()) / kMiB;
}

TEST(RecycledMemory, KeepsNoMoreThanIsExpectedToBeOfUse) {
  const auto use = [](std::size_t mib, std::size_t size) {
    std::vector<std::shared_ptr<std::byte[]>> buffers(mib * kMiB / size);
    for (auto& buffer : buffers) {
      buffer = kiv_recycled_alloc(size);
      std::memset(buffer.get(), 1, size);
    }
  };
  use(4, 64 << 10);  // Leaves the 2 MiB that always stay.
  const std::int64_t before = kiv_malloc_stats().bytes, resident_before = resident();
  const auto idle = [&] { return (kiv_malloc_stats().bytes - before) / kMiB; };
  use(30, 64 << 10);
  EXPECT_EQ(idle(), 0);
  {
    kiv_idle_memory ours, theirs;
    ours.expect(10 * kMiB);
    theirs.expect(6 * kMiB);
    use(30, 256 << 10);
    EXPECT_EQ(idle(), 16);
    ours.expect(2 * kMiB);
    EXPECT_EQ(idle(), 8);
    theirs.expect(1000 * kMiB);
    use(100, 64 << 10);
    EXPECT_EQ(idle(), 78);
  }
  EXPECT_EQ(idle(), 0);
  EXPECT_LT(resident() - resident_before, 40);  // The address sanitizer adds some of its own.
}

TEST(RecycledMemory, ABufferInUseHoldsNoMemoryButItsOwn) {
  const auto held = [before = kiv_malloc_stats().bytes] {
    return (kiv_malloc_stats().bytes - before) / kMiB;
  };
  std::vector<std::shared_ptr<std::byte[]>> buffers;
  for (std::size_t size = 36 << 10; size < kMiB; size += size / 8)
    buffers.push_back(kiv_recycled_alloc(size));
  EXPECT_LT(held(), 16);  // They are 8 MiB.

  for (int i = 0; i < 1024; ++i) buffers.push_back(kiv_recycled_alloc(64 << 10));
  for (std::size_t i = 0; i < buffers.size(); ++i)
    if (i % 32 != 0) buffers[i].reset();
  EXPECT_LE(held(), 5);
}

}  // namespace
