#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>

namespace Common {

// The place that raised an error; LINE_TAG makes one. Its texts live as long as the process.
struct LineTag {
  uint64_t Id = 0;                 // a constant of the source file plus the line
  const char* File = nullptr;      // the path below src/, or none
  const char* Function = nullptr;  // or none
  uint32_t Line = 0;               // 0 when unknown
};

// The constant of a source file: the 64-bit FNV-1a hash of its path.
constexpr uint64_t SourceFileId(std::string_view path) {
  constexpr uint64_t kOffsetBasis = 0xCBF29CE484222325;
  constexpr uint64_t kPrime = 0x100000001B3;
  uint64_t hash = kOffsetBasis;
  for (const char byte : path) hash = (hash ^ static_cast<unsigned char>(byte)) * kPrime;
  return hash;
}

}  // namespace Common

// The Common::LineTag of the line on which it stands.
#define LINE_TAG                                                                            \
  (::Common::LineTag{                                                                       \
      std::integral_constant<uint64_t, ::Common::SourceFileId(__FILE__) + __LINE__>::value, \
      __FILE__, __func__, __LINE__})
