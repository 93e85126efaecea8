#include "liborvel_client/session/bytes.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libkiv_io/system.h"

namespace {

constexpr size_t kMaxSmallSize = 32 << 10;

// A writer's largest window of unconfirmed data, and a little more.
constexpr size_t kMaxIdleBytes = 80 << 20;

class page_pool {
 public:
  char* take(size_t size) {
    const std::lock_guard lock(mutex_);
    // From the back: what was used last may still be in the cache.
    const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), size, &block::size);
    if (found == idle_.rend()) {
      void* memory = std::aligned_alloc(kiv_page_size(), size);
      if (!memory) kiv_fatal("allocation failed");
      return static_cast<char*>(memory);
    }
    char* memory = found->memory;
    idle_.erase(std::next(found).base());
    idle_bytes_ -= size;
    return memory;
  }

  void give_back(char* memory, size_t size) {
    const std::lock_guard lock(mutex_);
    idle_.push_back({memory, size});
    for (idle_bytes_ += size; idle_bytes_ > kMaxIdleBytes; idle_.pop_front()) {
      idle_bytes_ -= idle_.front().size;
      std::free(idle_.front().memory);
    }
  }

 private:
  struct block {
    char* memory;
    size_t size;
  };

  std::mutex mutex_;
  std::deque<block> idle_;
  size_t idle_bytes_ = 0;
};

}  // namespace

msr_bytes msr_alloc_bytes(size_t size) {
  if (size == 0) return {};
  if (size > kMaxSmallSize) return alloc_aligned_shbuf(size);
  const auto wipe_and_free = [size](char* memory) {
    OPENSSL_cleanse(memory, size);
    delete[] memory;
  };
  char* memory = new char[size];
  return {std::shared_ptr<void>(memory, wipe_and_free), {memory, size}};
}

msr_bytes msr_copy_bytes(std::string_view bytes) {
  msr_bytes copy = msr_alloc_bytes(bytes.size());
  std::ranges::copy(bytes, copy.data());
  return copy;
}

msr_bytes alloc_aligned_shbuf(size_t size) {
  // Never destroyed: bytes may outlive the static objects.
  static page_pool& pool = *new page_pool;
  const size_t page = kiv_page_size();
  const size_t room = std::max(page, (size + page - 1) / page * page);
  char* memory = pool.take(room);
  return {std::shared_ptr<void>(memory, [room](char* used) { pool.give_back(used, room); }),
          {memory, size}};
}
