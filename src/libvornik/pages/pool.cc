#include "libvornik/pages/pool.h"

#include <sys/mman.h>

#include <memory>

#include "libkiv_io/bug.h"
#include "libvornik/pages/page.h"
#include "platform/resident_memory.h"

// The sanitizer cannot know by itself what lies free in here.
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size)
#define ASAN_UNPOISON_MEMORY_REGION(address, size)
#endif

// One byte, because a leak checker would not see the pointer to an empty block as holding it.
ar_mempool::ar_mempool() : account_(kiv_malloc(1)) {}

ar_mempool::~ar_mempool() {
  KIV_ASSERT(buffers_.size() == mapped_pages_);
  for (ar_page* record : records_) std::allocator<ar_page>().deallocate(record, 1);
  for (const std::span<uint8_t> chunk : chunks_) {
    ASAN_UNPOISON_MEMORY_REGION(chunk.data(), chunk.size());
    munmap(chunk.data(), chunk.size());
  }
  __kiv_alloc_account(account_.get(), -static_cast<ptrdiff_t>(mapped_pages_ * AR_PAGE_SIZE));
}

bool ar_mempool::map(size_t count) {
  // A pool that is really used grows by huge pages, whose first touch costs a thirtieth.
  constexpr size_t kHugeChunkPages = Platform::kHugePageSize / AR_PAGE_SIZE;
  const size_t step = mapped_pages_ + count > kHugeChunkPages ? kHugeChunkPages : kChunkPages;
  const size_t pages = (count + step - 1) / step * step;
  const size_t size = pages * AR_PAGE_SIZE;
  auto* memory = static_cast<uint8_t*>(Platform::MapResidentMemory(size));
  if (memory == nullptr) return false;

  chunks_.emplace_back(memory, size);
  mapped_pages_ += pages;
  __kiv_alloc_account(account_.get(), static_cast<ptrdiff_t>(size));
  // Backwards, so that a run of pages gets its buffers in the order of their addresses.
  for (size_t i = pages; i-- > 0;) return_buffer(memory + i * AR_PAGE_SIZE);
  return true;
}

uint8_t* ar_mempool::take_buffer() {
  uint8_t* buffer = buffers_.back();
  buffers_.pop_back();
  ASAN_UNPOISON_MEMORY_REGION(buffer, AR_PAGE_SIZE);
  return buffer;
}

void ar_mempool::return_buffer(uint8_t* buffer) {
  ASAN_POISON_MEMORY_REGION(buffer, AR_PAGE_SIZE);
  buffers_.push_back(buffer);
}

ar_page* ar_mempool::take_record() {
  if (records_.empty()) records_.push_back(std::allocator<ar_page>().allocate(1));
  ar_page* record = records_.back();
  records_.pop_back();
  ASAN_UNPOISON_MEMORY_REGION(record, sizeof *record);
  return std::construct_at(record);
}

void ar_mempool::return_record(ar_page* page) {
  std::destroy_at(page);
  ASAN_POISON_MEMORY_REGION(page, sizeof *page);
  records_.push_back(page);
}
