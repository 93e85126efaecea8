#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "libkiv_io/random.h"
#include "libvornik/stream.h"
#include "session.h"
#include "tests/support/temp_dir.h"

// An archive in a folder that changes its name between two uses, so that the second finds nothing
// in the page cache. Each day adds a slice. A failure ends the program.
class History {
 public:
  explicit History(kiv_process& process) : process_(process) {}

  void Use(uint32_t mode, const std::function<void(archive*)>& work);
  // Has `work` fill a new slice.
  void AddDay(const std::function<void(archive*)>& work);
  int Days() const { return days_; }

  // Stores an item, and writes random bytes into one.
  static void Store(archive* ar, const std::string& name,
                    const std::function<void(ar_stream*)>& write);
  void Write(ar_stream* stream, uint64_t at, uint32_t size);
  uint64_t Random(uint64_t below) { return kiv_random(random_) % below; }

 private:
  kiv_process& process_;
  const TestSupport::TempDir folder_;
  kiv_rng random_;
  int days_ = 0;
  int uses_ = 0;
};
