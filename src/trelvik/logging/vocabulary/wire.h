// Numbers in logging's streams, packets and frames: little-endian, as on all our hosts.
#pragma once

#include <bit>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

namespace Logging {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they lie");

template <class Number>
void AppendNumber(std::string& bytes, std::type_identity_t<Number> value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The caller has checked that the number lies within the bytes.
template <class Number>
Number NumberAt(std::string_view bytes, size_t offset = 0) {
  Number value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

}  // namespace Logging
