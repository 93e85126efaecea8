#pragma once

#include <cstddef>
#include <cstring>
#include <new>

// A base for records that are filled with 0x55 when they are freed, so that a late use shows.
struct poisoned_when_freed {
  static constexpr int kPoison = 0x55;

  [[gnu::noinline]] static void* operator new(size_t size) { return ::operator new(size); }
  [[gnu::noinline]] static void operator delete(void* record, size_t size) {
    // Called through a volatile pointer, or the optimiser drops the stores to dying memory.
    static void* (*const volatile fill)(void*, int, size_t) = std::memset;
    fill(record, kPoison, size);
    ::operator delete(record);
  }
};
