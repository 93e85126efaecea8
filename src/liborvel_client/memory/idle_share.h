#pragma once

#include <cstddef>
#include <cstdint>

#include "libkiv_io/recycled_memory.h"
#include "libkiv_io/timer.h"

// How much of the recycled memory a client keeps: what the data of its open files may take. After a
// close it stays for a while, since the next file may follow at once, and fresh memory is slow.
class orvel_idle_share {
 public:
  // In a coroutine.
  orvel_idle_share();

  void add(size_t bytes);
  void sub(size_t bytes);

  uint32_t while_ms = 10'000;  // How long it stays.

 private:
  size_t needed_ = 0;
  kiv_idle_memory kept_;
  kiv_timer timer_;
};
