#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// The constants of binary XML; docs/xml.md has the layout.
namespace Xml {

inline constexpr std::string_view kBinaryMagic = "BXML";

inline constexpr uint8_t kOldBinaryVersion = 1;
inline constexpr uint8_t kNewBinaryVersion = 2;

// The old version counts an element's attributes in one byte.
inline constexpr size_t kMaxBinaryAttributes = UINT8_MAX;

// Each byte of a number carries seven of its bits, and says whether more follow.
inline constexpr unsigned kNumberGroupBits = 7;
inline constexpr uint8_t kNumberGroupMask = 0x7F;
inline constexpr uint8_t kNumberContinues = 0x80;

}  // namespace Xml
