#include "libkiv_io/checksum.h"

#include <isa-l/crc.h>
#include <isa-l/crc64.h>

#include <algorithm>
#include <climits>

std::uint32_t kiv_crc32up(std::uint32_t crc, const void* data, std::size_t size) {
  // ISA-L only reads the bytes. It counts them in an int, and leaves the inversions to its caller.
  auto* bytes = static_cast<unsigned char*>(const_cast<void*>(data));
  while (size > 0) {
    const std::size_t step = std::min<std::size_t>(size, INT_MAX);
    crc = ~crc32_iscsi(bytes, static_cast<int>(step), ~crc);
    bytes += step;
    size -= step;
  }
  return crc;
}

std::uint64_t kiv_crc64(std::uint64_t seed, const void* data, std::size_t size) {
  return crc64_ecma_refl(seed, static_cast<const unsigned char*>(data), size);
}
