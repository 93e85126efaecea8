#include "libvornik/maps/path_order.h"

#include <algorithm>

#include "libvornik/base/big_endian.h"
#include "libvornik/base/utf8.h"
#include "libvornik/maps/key_order.h"

namespace {

// A byte that is no UTF-8 counts as this plus its value.
constexpr uint32_t BEYOND_UNICODE = 0x110000;

struct character {
  bool is_separator() const { return code_point == '/' && !escaped; }

  uint32_t code_point = 0;
  bool escaped = false;
};

// Decodes the code point at `position`, and moves that past it.
uint32_t ar_utf8_tounicode(ar_name name, size_t& position) {
  const auto* start = reinterpret_cast<const uint8_t*>(name.data()) + position;
  uint32_t code_point = *start;
  const uint8_t* end = start + 1;
  if (code_point >= 0x80) end = ar_utf8_tounicode_slow(start, name.size() - position, &code_point);
  position += end != nullptr ? end - start : 1;
  return end != nullptr ? code_point : BEYOND_UNICODE + *start;
}

uint32_t ar_unicode_toupper(uint32_t code_point) {
  if (code_point >= 'a' && code_point <= 'z') return code_point - ('a' - 'A');
  if (code_point < 0x80 || code_point >= BEYOND_UNICODE) return code_point;
  return ar_unicode_toupper_slow(code_point);
}

character next_character(ar_name name, size_t& position) {
  const bool escaped = name[position] == '\\' && position + 1 < name.size();
  position += escaped;
  return {ar_utf8_tounicode(name, position), escaped};
}

size_t common_prefix(ar_name a, ar_name b) {
  const size_t shorter = std::min(a.size(), b.size());
  size_t length = 0;
  for (; length + 8 <= shorter; length += 8) {
    const uint64_t difference = load_be64(&a[length]) ^ load_be64(&b[length]);
    if (difference != 0) return length + std::countl_zero(difference) / 8;
  }
  while (length < shorter && a[length] == b[length]) ++length;
  return length;
}

bool continues_code_point(ar_name name, size_t position) {
  return position < name.size() && (name[position] & 0xC0) == 0x80;
}

// The last place up to which the names agree and at which both begin a character.
size_t common_characters(ar_name a, ar_name b) {
  size_t position = common_prefix(a, b);
  while (position > 0 && (continues_code_point(a, position) || continues_code_point(b, position))) {
    --position;
  }
  return position - count_escape_symbols(a, position) % 2;
}

// Orders two names by their first differing characters, and by whether a separator follows those.
int compare_at_difference(character a, bool a_goes_deeper, character b, bool b_goes_deeper) {
  if (a.is_separator()) return b_goes_deeper ? -1 : 1;
  if (b.is_separator()) return a_goes_deeper ? 1 : -1;
  if (a_goes_deeper != b_goes_deeper) return a_goes_deeper ? 1 : -1;
  const int order =
      compare_numbers(ar_unicode_toupper(a.code_point), ar_unicode_toupper(b.code_point));
  return order != 0 ? order : compare_numbers(a.code_point, b.code_point);
}

}  // namespace

// Every item takes dozens of these comparisons, so what they call is inlined.
[[gnu::flatten]] int ar_paths_cmp(ar_name a, ar_name b) {
  size_t in_a = common_characters(a, b);
  size_t in_b = in_a;
  while (in_a < a.size() && in_b < b.size()) {
    const character of_a = next_character(a, in_a);
    const character of_b = next_character(b, in_b);
    if (of_a.code_point == of_b.code_point && of_a.is_separator() == of_b.is_separator()) continue;
    return compare_at_difference(of_a, ar_find_path_separator(a, in_a) != AR_NO_SEPARATOR, of_b,
                                 ar_find_path_separator(b, in_b) != AR_NO_SEPARATOR);
  }
  return compare_numbers(a.size() - in_a, b.size() - in_b);
}

size_t count_escape_symbols(ar_name name, size_t position) {
  size_t count = 0;
  while (count < position && name[position - count - 1] == '\\') ++count;
  return count;
}

size_t ar_find_path_separator(ar_name name, size_t start) {
  size_t found = name.find('/', start);
  while (found != AR_NO_SEPARATOR && count_escape_symbols(name, found) % 2 != 0) {
    found = name.find('/', found + 1);
  }
  return found;
}

bool ar_paths_child(ar_name dir, ar_name name, bool direct_only) {
  return name.starts_with(dir) &&
         (!direct_only || ar_find_path_separator(name, dir.size()) == AR_NO_SEPARATOR);
}
