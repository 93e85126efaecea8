#include "libkiv_io/recycled_memory.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/per_process.h"
#include "libkiv_io/memory.h"
#include "libkiv_io/system.h"

namespace {

constexpr std::size_t kAlwaysKept = 1 << 20;
// A writer's largest window of unconfirmed data, and a little more.
constexpr std::size_t kMostKept = 80 << 20;

struct Buffer {
  std::byte* memory;
  std::size_t size;
};

struct BufferDeleter {
  void operator()(Buffer* buffer) const {
    std::free(buffer->memory);
    kiv_free(buffer);
  }
};
using BufferPtr = std::unique_ptr<Buffer, BufferDeleter>;

// Eight sizes from each power of two to the next.
std::size_t round_up(std::size_t size) {
  const std::size_t step = std::max(kiv_page_size(), std::bit_floor(size) / 8);
  return std::max<std::size_t>((size + step - 1) / step, 1) * step;
}

BufferPtr make_buffer(std::size_t size) {
  void* memory = std::aligned_alloc(kiv_page_size(), size);
  if (!memory) kiv_fatal("no memory for %zu bytes", size);
  auto* buffer = static_cast<Buffer*>(kiv_malloc(sizeof(Buffer)));
  *buffer = {static_cast<std::byte*>(memory), size};
  __kiv_alloc_account(buffer, static_cast<std::ptrdiff_t>(size));
  return BufferPtr(buffer);
}

class BufferPool {
 public:
  BufferPtr take(std::size_t size) {
    const std::lock_guard lock(mutex_);
    // From the back: what was used last may still be in the cache.
    const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), size, &size_of);
    if (found == idle_.rend()) return nullptr;
    BufferPtr buffer = std::move(*found);
    idle_.erase(std::next(found).base());
    idle_bytes_ -= size;
    return buffer;
  }

  void give_back(BufferPtr buffer) {
    std::vector<BufferPtr> surplus;  // Freed without the lock.
    const std::lock_guard lock(mutex_);
    idle_bytes_ += buffer->size;
    idle_.push_back(std::move(buffer));
    surplus = take_surplus();
  }

  void expect(std::size_t before, std::size_t now) {
    std::vector<BufferPtr> surplus;
    const std::lock_guard lock(mutex_);
    expected_ += now;
    expected_ -= std::min(expected_, before);  // In a child of `fork` that was not counted.
    surplus = take_surplus();
  }

 private:
  static std::size_t size_of(const BufferPtr& buffer) { return buffer->size; }

  std::vector<BufferPtr> take_surplus() {
    std::vector<BufferPtr> surplus;
    for (; idle_bytes_ > std::min(kAlwaysKept + expected_, kMostKept); idle_.pop_front()) {
      idle_bytes_ -= idle_.front()->size;
      surplus.push_back(std::move(idle_.front()));
    }
    return surplus;
  }

  std::mutex mutex_;
  std::deque<BufferPtr> idle_;
  std::size_t idle_bytes_ = 0;
  std::size_t expected_ = 0;  // By all kiv_idle_memory together.
};

// Never destroyed: a buffer may outlive the static objects.
constinit kiv::PerProcess<BufferPool> pool;

}  // namespace

std::shared_ptr<std::byte[]> kiv_recycled_alloc(std::size_t size) {
  const std::size_t room = round_up(size);
  BufferPtr buffer = pool.get().take(room);
  if (!buffer) buffer = make_buffer(room);
  std::byte* memory = buffer->memory;
  return {memory,
          [owned = buffer.release()](std::byte*) { pool.get().give_back(BufferPtr(owned)); }};
}

void kiv_idle_memory::expect(std::size_t bytes) {
  pool.get().expect(std::exchange(bytes_, bytes), bytes);
}
