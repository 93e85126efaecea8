// What happens by itself as a writer goes on: a commit some time after enough was written, or at
// once if much of the archive has become unused since the last; and a checkpoint every 16 MiB, so
// that an open after a crash need not read far.
#pragma once

#include <cstdint>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/timer.h"
#include "libvornik/archive/record.h"

class ar_autocommit {
 public:
  explicit ar_autocommit(archive& ar);

  // While it is suspended, a commit that falls due is left out.
  void suspend() { ++suspended_; }
  void resume();
  bool suspended() const { return suspended_ != 0; }

  uint64_t uncommitted_bytes() const { return uncommitted_bytes_; }
  void written(uint32_t bytes);
  void committed();

  // Stops the timer, and waits for what it has started.
  void stop();

 private:
  void ar_autocommit_timer();
  int ar_autocommit_co();

  archive& ar_;
  uint32_t suspended_ = 0;
  uint64_t uncommitted_bytes_ = 0;
  uint64_t unused_before_ = 0;  // In bytes, at the last commit.
  kiv_timer timer_;
  kiv_co_ref coroutine_;
};

inline void ar_autocommit_suspend(archive* ar) { ar->autocommit->suspend(); }
inline void ar_autocommit_resume(archive* ar) { ar->autocommit->resume(); }

// After each write of the allocator, under its write mutex.
int ar_checkpoint(archive* ar, uint32_t bytes);
