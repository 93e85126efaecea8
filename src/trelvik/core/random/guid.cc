#include "trelvik/core/random/guid.h"

#include <algorithm>
#include <cstdio>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/error.h"
#include "trelvik/core/random/random.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"

namespace Common {
namespace {

static_assert(sizeof(Guid) == 16);

constexpr std::string_view kShape = "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX";
// For printing and for scanning.
constexpr char kFormat[] = "%08X-%04hX-%04hX-%02hhX%02hhX-%02hhX%02hhX%02hhX%02hhX%02hhX%02hhX";
constexpr int kFormatValues = 11;

// The marks of a random GUID, from RFC 4122.
constexpr uint16_t kVersionMask = 0xF000;
constexpr uint16_t kRandomVersion = 0x4000;
constexpr uint8_t kVariantMask = 0xC0;
constexpr uint8_t kStandardVariant = 0x80;

bool Fits(char character, char shape) {
  return shape == '-' ? character == '-' || character == ' ' : IsAsciiHexDigit(character);
}

}  // namespace

bool CreateGuid(Guid& guid, const char* name) {
  if (name != nullptr) {
    SAFE_ASSERT(false);
    return false;
  }
  Guid fresh;
  if (!Randomize(&fresh, sizeof(fresh))) return false;
  fresh.Data3 = (fresh.Data3 & ~kVersionMask) | kRandomVersion;
  fresh.Data4[0] = (fresh.Data4[0] & ~kVariantMask) | kStandardVariant;
  guid = fresh;
  return true;
}

bool IsGuid(std::string_view text) {
  if (text.starts_with('{') && text.ends_with('}')) text = text.substr(1, text.size() - 2);
  return std::equal(text.begin(), text.end(), kShape.begin(), kShape.end(), Fits);
}

bool Text2Guid(Guid& guid, const char* text) {
  SAFE_ASSERT(text != nullptr);
  if (text == nullptr) return false;
  auto& bytes = guid.Data4;
  return std::sscanf(text, kFormat, &guid.Data1, &guid.Data2, &guid.Data3, &bytes[0], &bytes[1],
                     &bytes[2], &bytes[3], &bytes[4], &bytes[5], &bytes[6],
                     &bytes[7]) == kFormatValues;
}

std::string Guid2Text(const Guid& guid) {
  const auto& bytes = guid.Data4;
  std::array<char, kShape.size() + 1> text;
  std::snprintf(text.data(), text.size(), kFormat, guid.Data1, guid.Data2, guid.Data3, bytes[0],
                bytes[1], bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7]);
  return text.data();
}

}  // namespace Common

namespace Core {

Common::Guid ToGuid(const std::string& text) {
  Common::Guid guid;
  if (Common::IsGuid(text) && Common::Text2Guid(guid, text.c_str())) return guid;
  throw Common::Error(
      LINE_TAG, kCannotConvertStringToGuid,
      FormatString(TEXT_ERROR_SU_CANNOT_CONVERT_STRING_TO_GUID, Common::Widen(text)));
}

}  // namespace Core
