#include "libkiv_io/recycled_memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/memory.h"
#include "libkiv_io/per_process.h"
#include "libkiv_io/system.h"
#include "platform/resident_memory.h"

namespace {

constexpr std::size_t kAlwaysKept = 2 << 20;
// A writer's largest window of unconfirmed data, and a little more.
constexpr std::size_t kMostKept = 80 << 20;

// Eight sizes from each power of two to the next.
std::size_t round_up(std::size_t size) {
  const std::size_t step = std::max(kiv_page_size(), std::bit_floor(size) / 8);
  return std::max<std::size_t>((size + step - 1) / step, 1) * step;
}

// Pages of its own, mapped and unmapped by the pool: the allocator would keep freed memory.
struct Buffer {
  std::byte* memory;
  std::size_t size;
};

class BufferPool {
 public:
  std::byte* take(std::size_t size) {
    std::unique_lock lock(mutex_);
    // From the back: what was used last may still be in the cache.
    const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), size, &Buffer::size);
    if (found != idle_.rend()) {
      std::byte* memory = found->memory;
      idle_.erase(std::next(found).base());
      idle_bytes_ -= size;
      return memory;
    }
    // Who has many gets several at once, in a huge page. Each can be unmapped by itself.
    const bool has_many = mapped_bytes_ >= std::ptrdiff_t{Platform::kHugePageSize};
    const bool fits = Platform::kHugePageSize % size == 0;
    const std::size_t room = has_many && fits ? Platform::kHugePageSize : size;
    count_mapped(static_cast<std::ptrdiff_t>(room));
    lock.unlock();
    auto* memory = static_cast<std::byte*>(Platform::MapResidentMemory(room));
    if (!memory) kiv_fatal("no memory for %zu bytes", room);
    lock.lock();
    for (std::size_t end = room; end > size; end -= size)
      idle_.push_back({memory + end - size, size});
    idle_bytes_ += room - size;
    free_surplus(lock);
    return memory;
  }

  void give_back(Buffer buffer) {
    std::unique_lock lock(mutex_);
    idle_.push_back(buffer);
    idle_bytes_ += buffer.size;
    free_surplus(lock);
  }

  void expect(std::size_t before, std::size_t now) {
    std::unique_lock lock(mutex_);
    expected_ += now;
    expected_ -= std::min(expected_, before);  // In a child of `fork` that was not counted.
    free_surplus(lock);
  }

 private:
  void count_mapped(std::ptrdiff_t change) {
    mapped_bytes_ += change;
    __kiv_alloc_account(account_.get(), change);
  }

  // Releases the lock.
  void free_surplus(std::unique_lock<std::mutex>& lock) {
    std::vector<Buffer> surplus;
    for (; idle_bytes_ > std::min(kAlwaysKept + expected_, kMostKept); idle_.pop_front()) {
      surplus.push_back(idle_.front());
      idle_bytes_ -= surplus.back().size;
      count_mapped(-static_cast<std::ptrdiff_t>(surplus.back().size));
    }
    lock.unlock();
    // Neighbours go in one call, since a huge page costs far less whole than in pieces.
    std::ranges::sort(surplus, {}, &Buffer::memory);
    for (auto next = surplus.begin(); next != surplus.end();) {
      Buffer range = *next++;
      for (; next != surplus.end() && next->memory == range.memory + range.size; ++next)
        range.size += next->size;
      munmap(range.memory, range.size);
    }
  }

  std::mutex mutex_;
  std::deque<Buffer> idle_;
  std::size_t idle_bytes_ = 0;
  std::ptrdiff_t mapped_bytes_ = 0;  // A child of `fork` may free more than it has mapped.
  std::size_t expected_ = 0;         // By all kiv_idle_memory together.
  const kiv_malloc_ptr<void> account_{kiv_malloc(1)};  // What the mappings are counted with.
};

// Never destroyed: a buffer may outlive the static objects.
constinit kiv::PerProcess<BufferPool> pool;

}  // namespace

std::shared_ptr<std::byte[]> kiv_recycled_alloc(std::size_t size) {
  const std::size_t room = round_up(size);
  return {pool.get().take(room), [room](std::byte* memory) {
            pool.get().give_back({memory, room});
          }};
}

void kiv_idle_memory::expect(std::size_t bytes) {
  pool.get().expect(std::exchange(bytes_, bytes), bytes);
}
