#include "trelvik/tool/own_limits.h"

#include <sys/mman.h>

#include <latch>
#include <new>
#include <system_error>
#include <thread>
#include <vector>

namespace Tool {
namespace {

// At most 7 ran at a time, the first one included.
constexpr size_t kFurtherThreads = 7;
// Beside the stacks of those threads.
constexpr size_t kMemoryOfARun = 32 << 20;

bool HasMemory(size_t size) {
  void* const probe =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return probe != MAP_FAILED && munmap(probe, size) == 0;
}

}  // namespace

OwnLimit FindTightLimit() {
  OwnLimit limit = OwnLimit::None;
  std::latch end(1);
  std::vector<std::jthread> threads;
  try {
    while (threads.size() < kFurtherThreads) threads.emplace_back([&] { end.wait(); });
  } catch (const std::system_error&) {
    limit = OwnLimit::Threads;
  } catch (const std::bad_alloc&) {
    limit = OwnLimit::Memory;
  }
  // A thread without room for its stack fails with the same number as one too many.
  if (!HasMemory(kMemoryOfARun)) limit = OwnLimit::Memory;
  end.count_down();
  return limit;
}

}  // namespace Tool
