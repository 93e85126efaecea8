#pragma once

// The byte order of zip archives and backup streams.

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>

static_assert(std::endian::native == std::endian::little, "numbers are copied as they are");

// The number at `offset`. The caller has made sure that it lies inside `bytes`.
template <std::integral Number>
Number LoadLittleEndian(std::string_view bytes, size_t offset) {
  Number number;
  std::memcpy(&number, bytes.data() + offset, sizeof number);
  return number;
}

template <std::integral Number>
void AppendLittleEndian(std::string& bytes, Number number) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}
