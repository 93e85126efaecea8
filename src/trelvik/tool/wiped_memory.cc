#include <algorithm>
#include <cstdlib>
#include <new>

#include "platform/freed_memory.h"

// Passwords, tokens and codes pass through many texts on their way into a request and out of an
// answer. So the program wipes every object that it frees.
//
// Inlined, these two would look to the compiler like a mismatch.

[[gnu::noinline]] void* operator new(size_t size) {
  if (void* block = std::malloc(std::max<size_t>(size, 1))) return block;
  throw std::bad_alloc();
}

[[gnu::noinline]] void operator delete(void* block) noexcept { Platform::FreeWiped(block); }

// The sanitizers' own versions of these would not go with the two above.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(std::max<size_t>(size, 1));
}
void operator delete(void* block, size_t) noexcept { operator delete(block); }
