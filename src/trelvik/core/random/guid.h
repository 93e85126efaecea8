#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/core/error_code.h"

namespace Common {

// A GUID of 16 bytes; its text form is 8-4-4-4-12 hexadecimal digits.
struct Guid {
  uint32_t Data1 = 0;
  uint16_t Data2 = 0;
  uint16_t Data3 = 0;
  std::array<uint8_t, 8> Data4 = {};

  bool operator==(const Guid&) const = default;
};

// Makes a random GUID (version 4). False, with `guid` untouched, when the system gives no random
// bytes, and for a name: GUIDs derived from names are not supported.
[[nodiscard]] bool CreateGuid(Guid& guid, const char* name = nullptr);

// Whether the whole text is a GUID, with or without braces; blanks may stand for the hyphens.
bool IsGuid(std::string_view text);

// Reads the text form without braces, leniently: groups may be short, and text may follow.
[[nodiscard]] bool Text2Guid(Guid& guid, const char* text);

// 36 characters, upper case, no braces.
std::string Guid2Text(const Guid& guid);

}  // namespace Common

namespace Core {

inline constexpr Common::ErrorCode kCannotConvertStringToGuid{0xE60005};

// Reads exactly the 36-character form with hyphens, or throws kCannotConvertStringToGuid.
Common::Guid ToGuid(const std::string& text);

}  // namespace Core
