#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

// Bytes with a share in the memory that they lie in. A copy is one more share, so a frame that is
// being written keeps its data alive whatever becomes of the request.
struct msr_bytes {
  char* data() const { return span.data(); }
  size_t size() const { return span.size(); }
  std::string_view view() const { return {span.data(), span.size()}; }
  msr_bytes without_first(size_t count) const { return {owner, span.subspan(count)}; }

  std::shared_ptr<void> owner;
  std::span<char> span;
};

// `size` bytes of any content. Small ones, which may hold a token, are wiped when they go; large
// ones come from `alloc_aligned_shbuf`.
msr_bytes msr_alloc_bytes(size_t size);
msr_bytes msr_copy_bytes(std::string_view bytes);

// The same at the start of a page, in recycled memory.
msr_bytes alloc_aligned_shbuf(size_t size);
