#include "libkiv_io/checksum.h"

#include <lzma.h>

#include "platform/crc32c.h"

std::uint32_t kiv_crc32up(std::uint32_t crc, const void* data, std::size_t size) {
  return ~Platform::UpdateCrc32c(~crc, {static_cast<const std::byte*>(data), size});
}

std::uint64_t kiv_crc64(std::uint64_t seed, const void* data, std::size_t size) {
  return lzma_crc64(static_cast<const std::uint8_t*>(data), size, seed);
}
