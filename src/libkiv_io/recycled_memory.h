// Memory for bulk data, which is kept for its next use. A stream of megabytes would otherwise have
// the allocator give its pages back and fault them in again, and that costs more than encryption.
#pragma once

#include <cstddef>
#include <memory>

#include "platform/export.h"

// At least `size` bytes of any content, which begin at a page. The last owner gives them back, and
// they serve any later request of about that size. They count in `kiv_malloc_stats` until they are
// freed. Any thread.
TRELVIK_EXPORT std::shared_ptr<std::byte[]> kiv_recycled_alloc(std::size_t size);

// What its owner expects to use again. The memory that lies idle in a process is never more than
// these and 2 MiB together, nor more than 80 MiB. Any thread.
class TRELVIK_EXPORT kiv_idle_memory {
 public:
  kiv_idle_memory() = default;
  kiv_idle_memory(const kiv_idle_memory&) = delete;
  kiv_idle_memory& operator=(const kiv_idle_memory&) = delete;
  ~kiv_idle_memory() { expect(0); }

  // Frees what is too much from now on.
  void expect(std::size_t bytes);
  std::size_t expected() const { return bytes_; }

 private:
  std::size_t bytes_ = 0;
};
