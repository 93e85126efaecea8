// Checksums and a hash for texts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/export.h"

// Continues a CRC-32C (Castagnoli) that began with 0.
TRELVIK_EXPORT std::uint32_t kiv_crc32up(std::uint32_t crc, const void* data, std::size_t size);
inline std::uint32_t kiv_crc32(const void* data, std::size_t size) {
  return kiv_crc32up(0, data, size);
}

// Continues a CRC-64/XZ (the polynomial of ECMA-182) from `seed`, which is 0 for the standard one.
TRELVIK_EXPORT std::uint64_t kiv_crc64(std::uint64_t seed, const void* data, std::size_t size);

// Continues a hash with hash × 33 + byte.
constexpr std::uint64_t k33_hash_next(std::string_view text, std::uint64_t hash) {
  for (const char byte : text) hash = hash * 33 + static_cast<unsigned char>(byte);
  return hash;
}
constexpr std::uint64_t k33_hash(std::string_view text) { return k33_hash_next(text, 5381); }
