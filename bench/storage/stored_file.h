#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "bench/storage/link.h"

// The one file that the peer keeps, whatever its clients call it. It lies in memory that the peer
// shares with the benchmark.
struct StoredFile {
  const size_t capacity;
  std::atomic<size_t> size = 0;

  char* Bytes() { return reinterpret_cast<char*>(this + 1); }

  // Where `length` bytes at `offset` are to be read or written.
  char* Range(uint64_t offset, uint64_t length) {
    if (offset > capacity || length > capacity - offset) throw Hangup("a range beyond the memory");
    return Bytes() + offset;
  }

  // Receives the next `length` bytes of the file.
  void Append(Link& link, uint64_t length) {
    link.Read(Range(size, length), length);
    size += length;
  }
};
