#include "platform/resident_memory.h"

#include <sys/mman.h>

#include <cstdint>

namespace Platform {
namespace {

char* Map(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : static_cast<char*>(memory);
}

char* MapHuge(size_t size) {
  char* wider = Map(size + kHugePageSize);
  if (wider == nullptr) return nullptr;
  const size_t before = -reinterpret_cast<uintptr_t>(wider) % kHugePageSize;
  if (before != 0) munmap(wider, before);
  munmap(wider + before + size, kHugePageSize - before);
#ifdef MADV_HUGEPAGE
  madvise(wider + before, size, MADV_HUGEPAGE);
#endif
  return wider + before;
}

}  // namespace

void* MapResidentMemory(size_t size) {
  char* memory = size % kHugePageSize == 0 ? MapHuge(size) : Map(size);
#ifdef MADV_POPULATE_WRITE
  // Only a matter of speed, so an older kernel may refuse it.
  if (memory != nullptr) madvise(memory, size, MADV_POPULATE_WRITE);
#endif
  return memory;
}

}  // namespace Platform
