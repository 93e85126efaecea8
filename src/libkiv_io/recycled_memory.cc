#include "libkiv_io/recycled_memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <list>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/per_process.h"
#include "libkiv_io/memory.h"
#include "libkiv_io/system.h"
#include "platform/resident_memory.h"

namespace {

constexpr std::size_t kSlabSize = Platform::kHugePageSize;
constexpr std::size_t kAlwaysKept = kSlabSize;
// A writer's largest window of unconfirmed data, and a little more.
constexpr std::size_t kMostKept = 80 << 20;

// Eight sizes from each power of two to the next.
std::size_t round_up(std::size_t size) {
  const std::size_t step = std::max(kiv_page_size(), std::bit_floor(size) / 8);
  return std::max<std::size_t>((size + step - 1) / step, 1) * step;
}

// A mapping that is cut into buffers of one size. The allocator would keep freed memory.
class Slab {
 public:
  explicit Slab(std::size_t its_buffer_size)
      : buffer_size(its_buffer_size),
        size_(buffer_size > kSlabSize / 2 ? buffer_size : kSlabSize),
        memory_(static_cast<std::byte*>(Platform::MapResidentMemory(size_))),
        account_(kiv_malloc(1)) {
    if (!memory_) kiv_fatal("no memory for %zu bytes", size_);
    __kiv_alloc_account(account_.get(), static_cast<std::ptrdiff_t>(size_));
    for (std::size_t end = size_ / buffer_size * buffer_size; end > 0; end -= buffer_size)
      idle.push_back(memory_ + end - buffer_size);
  }
  Slab(const Slab&) = delete;
  Slab& operator=(const Slab&) = delete;
  ~Slab() { munmap(memory_, size_); }

  std::size_t idle_bytes() const { return idle.size() * buffer_size; }
  bool is_unused() const { return idle.size() == size_ / buffer_size; }

  const std::size_t buffer_size;
  std::vector<std::byte*> idle;  // Its buffers that nobody has.

 private:
  const std::size_t size_;
  std::byte* const memory_;
  const kiv_malloc_ptr<void> account_;  // What the mapping is counted with.
};

class SlabPool {
 public:
  using Place = std::list<Slab>::iterator;

  std::pair<Place, std::byte*> take(std::size_t size) {
    std::unique_lock lock(mutex_);
    // From the back: what was used last may still be in the cache.
    const auto found = std::ranges::find(open_.rbegin(), open_.rend(), size, &Slab::buffer_size);
    Place slab = found == open_.rend() ? open_.end() : std::next(found).base();
    if (slab == open_.end()) {
      lock.unlock();
      std::list<Slab> made;
      slab = made.emplace(made.end(), size);
      lock.lock();
      open_.splice(open_.end(), made);
      idle_bytes_ += slab->idle_bytes();
    }
    std::byte* buffer = slab->idle.back();
    slab->idle.pop_back();
    idle_bytes_ -= size;
    if (slab->idle.empty()) full_.splice(full_.end(), open_, slab);
    return {slab, buffer};
  }

  void give_back(Place slab, std::byte* buffer) {
    std::list<Slab> surplus;  // Unmapped without the lock.
    const std::lock_guard lock(mutex_);
    open_.splice(open_.end(), slab->idle.empty() ? full_ : open_, slab);
    slab->idle.push_back(buffer);
    idle_bytes_ += slab->buffer_size;
    take_surplus(surplus);
  }

  void expect(std::size_t before, std::size_t now) {
    std::list<Slab> surplus;
    const std::lock_guard lock(mutex_);
    expected_ += now;
    expected_ -= std::min(expected_, before);  // In a child of `fork` that was not counted.
    take_surplus(surplus);
  }

 private:
  void take_surplus(std::list<Slab>& surplus) {
    const std::size_t limit = std::min(kAlwaysKept + expected_, kMostKept);
    for (Place next = open_.begin(); idle_bytes_ > limit && next != open_.end();) {
      const Place slab = next++;
      if (!slab->is_unused()) continue;
      idle_bytes_ -= slab->idle_bytes();
      surplus.splice(surplus.end(), open_, slab);
    }
  }

  std::mutex mutex_;
  std::list<Slab> open_;  // Those with an idle buffer, the one that was used last at the end.
  std::list<Slab> full_;
  std::size_t idle_bytes_ = 0;
  std::size_t expected_ = 0;  // By all kiv_idle_memory together.
};

// Never destroyed: a buffer may outlive the static objects.
constinit kiv::PerProcess<SlabPool> pool;

}  // namespace

std::shared_ptr<std::byte[]> kiv_recycled_alloc(std::size_t size) {
  SlabPool& home = pool.get();
  const auto [slab, buffer] = home.take(round_up(size));
  return {buffer, [&home, slab = slab](std::byte* used) {
            // A child of `fork` leaves its parent's pool alone.
            if (&home == &pool.get()) home.give_back(slab, used);
          }};
}

void kiv_idle_memory::expect(std::size_t bytes) {
  pool.get().expect(std::exchange(bytes_, bytes), bytes);
}
