#include "libkiv_io/compression.h"

#include <lz4.h>

#include <algorithm>

namespace {

constexpr std::size_t kSampleSize = 4096;
constexpr std::size_t kMaxSamples = 4;
// A sample must shrink by one part in this many.
constexpr int kLeastGain = 32;

bool shrinks(const char* sample, int size) {
  char packed[kSampleSize];
  return LZ4_compress_default(sample, packed, size, size - size / kLeastGain - 1) > 0;
}

}  // namespace

bool lz4_data_compressible(const void* data, std::size_t size) {
  const std::size_t stride = std::max(kSampleSize, size / kMaxSamples);
  for (std::size_t offset = 0; offset < size; offset += stride) {
    const auto length = static_cast<int>(std::min(kSampleSize, size - offset));
    if (shrinks(static_cast<const char*>(data) + offset, length)) return true;
  }
  return false;
}
