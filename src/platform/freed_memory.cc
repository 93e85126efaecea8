#include "platform/freed_memory.h"

#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace Platform {

void WipeFreedMemory() {
#ifdef M_PERTURB
  // Freed blocks are filled with this byte, and new ones with its complement, 0.
  mallopt(M_PERTURB, 0xff);
#endif
}

void FreeWiped(void* block) noexcept {
  if (block == nullptr) return;
  explicit_bzero(block, malloc_usable_size(block));
  std::free(block);
}

void* ReallocateWiped(void* block, size_t size) noexcept {
  void* const moved = std::malloc(size);
  if (moved == nullptr || block == nullptr) return moved;
  std::memcpy(moved, block, std::min(size, malloc_usable_size(block)));
  FreeWiped(block);
  return moved;
}

}  // namespace Platform
