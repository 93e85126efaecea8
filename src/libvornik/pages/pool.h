// The memory of pages: records and buffers, which are used again and never given back before the
// pool ends. What was freed last is taken first, while the processor still has it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "libkiv_io/memory.h"

struct ar_page;

class ar_mempool {
 public:
  static constexpr size_t kChunkPages = 64;

  ar_mempool();
  // Every buffer must be back.
  ~ar_mempool();

  // Sees to it that `count` buffers are free; false if the host has no memory for them.
  bool reserve(size_t count) { return count <= buffers_.size() || map(count - buffers_.size()); }
  // One of those that `reserve` has promised.
  uint8_t* take_buffer();
  void return_buffer(uint8_t* buffer);

  // A record as it is born.
  ar_page* take_record();
  void return_record(ar_page* page);

  size_t mapped_pages() const { return mapped_pages_; }
  size_t free_pages() const { return buffers_.size(); }

 private:
  bool map(size_t count);

  std::vector<std::span<uint8_t>> chunks_;
  std::vector<uint8_t*> buffers_;
  std::vector<ar_page*> records_;  // Storage only: their lives have ended.
  size_t mapped_pages_ = 0;
  kiv_malloc_ptr<void> account_;  // Shows the chunks in the runtime's memory statistics.
};
