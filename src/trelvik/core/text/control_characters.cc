#include "trelvik/core/text/control_characters.h"

namespace Common {

std::string ReplaceControlCharacters(std::string_view text, std::string_view kept) {
  std::string result;
  result.reserve(text.size());
  for (const char each : text) {
    const auto byte = static_cast<unsigned char>(each);
    if (byte >= 0x80 && byte <= 0x9F && result.ends_with('\xC2')) {
      result.back() = '?';
    } else {
      const bool is_control = byte < ' ' || byte == 0x7F;
      result += is_control && kept.find(each) == std::string_view::npos ? '?' : each;
    }
  }
  return result;
}

}  // namespace Common
