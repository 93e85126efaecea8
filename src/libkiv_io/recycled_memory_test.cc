#include "libkiv_io/recycled_memory.h"

#include <gtest/gtest.h>

#include <vector>

#include "libkiv_io/memory.h"

namespace {

constexpr std::size_t kMiB = 1 << 20;

TEST(RecycledMemory, ServesAnyLaterRequestOfAboutItsSize) {
  const std::byte* first = kiv_recycled_alloc(kMiB + 40).get();
  EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 4096, 0);
  EXPECT_EQ(kiv_recycled_alloc(kMiB + 70'000).get(), first);
  EXPECT_NE(kiv_recycled_alloc(2 * kMiB).get(), first);
}

TEST(RecycledMemory, KeepsNoMoreThanIsExpectedToBeOfUse) {
  const std::int64_t before = kiv_malloc_stats().bytes;
  const auto idle = [&] { return (kiv_malloc_stats().bytes - before) / std::int64_t{kMiB}; };
  const auto use = [](std::size_t count) {
    std::vector<std::shared_ptr<std::byte[]>> buffers(count);
    for (auto& buffer : buffers) buffer = kiv_recycled_alloc(kMiB);
  };
  use(30);
  EXPECT_LE(idle(), 1);
  {
    kiv_idle_memory ours, theirs;
    ours.expect(10 * kMiB);
    theirs.expect(5 * kMiB);
    use(30);
    EXPECT_GE(idle(), 14);
    EXPECT_LE(idle(), 16);
    ours.expect(2 * kMiB);
    EXPECT_LE(idle(), 8);
    theirs.expect(1000 * kMiB);
    use(100);
    EXPECT_LE(idle(), 80);
  }
  EXPECT_LE(idle(), 1);
}

}  // namespace
