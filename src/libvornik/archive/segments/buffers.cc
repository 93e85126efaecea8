#include "libvornik/archive/segments/buffers.h"

#include <array>
#include <mutex>
#include <vector>

#include "libkiv_io/per_process.h"

namespace {

constexpr std::size_t kStep = 64 << 10;  // Between the pool's sizes; less is the allocator's.
constexpr std::size_t kSizes = 16;
constexpr std::size_t kMaxIdleBytes = 32 << 20;

class Pool {
 public:
  uint8_t* take(std::size_t capacity) {
    std::unique_lock lock(mutex_);
    auto& shelf = shelf_for(capacity);
    if (shelf.empty()) {
      lock.unlock();
      return new uint8_t[capacity];
    }
    uint8_t* bytes = shelf.back().release();
    shelf.pop_back();
    idle_bytes_ -= capacity;
    return bytes;
  }

  void give_back(std::unique_ptr<uint8_t[]> bytes, std::size_t capacity) {
    const std::lock_guard lock(mutex_);
    if (idle_bytes_ + capacity > kMaxIdleBytes) return;
    shelf_for(capacity).push_back(std::move(bytes));
    idle_bytes_ += capacity;
  }

  void clear() {
    const std::lock_guard lock(mutex_);
    idle_ = {};
    idle_bytes_ = 0;
  }

 private:
  using Shelf = std::vector<std::unique_ptr<uint8_t[]>>;

  Shelf& shelf_for(std::size_t capacity) { return idle_[capacity / kStep - 1]; }

  std::mutex mutex_;
  std::array<Shelf, kSizes> idle_;
  std::size_t idle_bytes_ = 0;
};

Pool& pool() {
  static constinit kiv::PerProcess<Pool> instance;
  return instance.get();
}

bool is_pooled(std::size_t size) { return size > kStep / 2 && size <= kStep * kSizes; }

}  // namespace

std::size_t ar_buffer_capacity(std::size_t size) {
  return is_pooled(size) ? (size + kStep - 1) / kStep * kStep : size;
}

ar_buffer ar_buffer_get(std::size_t size) {
  if (!is_pooled(size)) return ar_buffer(new uint8_t[size]);
  const std::size_t capacity = ar_buffer_capacity(size);
  return {pool().take(capacity), [capacity](uint8_t* bytes) {
            pool().give_back(std::unique_ptr<uint8_t[]>(bytes), capacity);
          }};
}

void ar_buffers_trim() { pool().clear(); }
