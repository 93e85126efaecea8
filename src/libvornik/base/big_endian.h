// Numbers as archive files hold them: most significant byte first, at any address.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

// A field of `width` bytes, 0 to 8. Storing drops what does not fit.
inline uint64_t load_be(const void* from, size_t width) {
  uint64_t value = 0;
  std::memcpy(&value, from, width);
  if constexpr (std::endian::native == std::endian::little) value = __builtin_bswap64(value);
  return width == 0 ? 0 : value >> (64 - 8 * width);
}

inline void store_be(void* to, size_t width, uint64_t value) {
  if (width == 0) return;
  value <<= 64 - 8 * width;
  if constexpr (std::endian::native == std::endian::little) value = __builtin_bswap64(value);
  std::memcpy(to, &value, width);
}

inline uint16_t load_be16(const void* from) { return static_cast<uint16_t>(load_be(from, 2)); }
inline uint32_t load_be32(const void* from) { return static_cast<uint32_t>(load_be(from, 4)); }
inline uint64_t load_be64(const void* from) { return load_be(from, 8); }

inline void store_be16(void* to, uint16_t value) { store_be(to, 2, value); }
inline void store_be32(void* to, uint32_t value) { store_be(to, 4, value); }
inline void store_be64(void* to, uint64_t value) { store_be(to, 8, value); }
