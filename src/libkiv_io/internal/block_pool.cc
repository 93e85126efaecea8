#include "libkiv_io/internal/block_pool.h"

#include <mutex>
#include <vector>

#include "libkiv_io/internal/per_process.h"
#include "libkiv_io/memory.h"

namespace kiv {
namespace {

// A writer's largest window of unconfirmed data, and a little more.
constexpr std::size_t kMaxIdleBytes = 80 * 1024 * 1024;

class BlockPool {
 public:
  std::byte* take() {
    std::lock_guard lock(mutex_);
    if (idle_.empty()) return static_cast<std::byte*>(kiv_malloc(kBlockSize));
    std::byte* block = idle_.back().release();
    idle_.pop_back();
    return block;
  }

  void give_back(kiv_malloc_ptr<std::byte[]> block) {
    std::lock_guard lock(mutex_);
    if (idle_.size() < kMaxIdleBytes / kBlockSize) idle_.push_back(std::move(block));
  }

 private:
  std::mutex mutex_;
  std::vector<kiv_malloc_ptr<std::byte[]>> idle_;
};

}  // namespace

std::shared_ptr<std::byte[]> take_block() {
  // Never destroyed: a queue may outlive the static objects.
  static constinit PerProcess<BlockPool> pool;
  return {pool.get().take(),
          [](std::byte* block) { pool.get().give_back(kiv_malloc_ptr<std::byte[]>(block)); }};
}

}  // namespace kiv
