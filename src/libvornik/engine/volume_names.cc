#include "libvornik/engine/volume_names.h"

#include <charconv>
#include <cinttypes>

#include "libkiv_io/format.h"

namespace {

// Whatever the locale.
bool is_letter_or_digit(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

}  // namespace

size_t get_ext_len(std::string_view name) {
  size_t at = name.size();
  while (at != 0 && is_letter_or_digit(name[at - 1])) --at;
  return at != 0 && name[at - 1] == '.' ? name.size() - at + 1 : 0;
}

std::string add_index(std::string_view name, uint32_t index) {
  std::string result(name);
  if (index != 0) result.insert(name.size() - get_ext_len(name), kiv_format("-%04u", index));
  return result;
}

std::optional<std::string> strip_index(std::string_view name, uint32_t* index) {
  *index = 0;
  const size_t dash = name.rfind('-');
  if (dash == std::string_view::npos) return std::nullopt;

  uint32_t number = 0;
  const char* const end = name.data() + name.size();
  const char* const rest = std::from_chars(name.data() + dash + 1, end, number).ptr;
  std::string base = std::string(name.substr(0, dash)).append(rest, end);
  if (number == 0 || add_index(base, number) != name) return std::nullopt;
  *index = number;
  return base;
}

std::string vol_strip_index(std::string_view name) {
  uint32_t index = 0;
  return strip_index(name, &index).value_or(std::string(name));
}

uint32_t vol_get_index(std::string_view name) {
  uint32_t index = 0;
  strip_index(name, &index);
  return index;
}

std::string vol_add_murel_index(std::string_view name, uint64_t page_number) {
  return std::string(name) + kiv_format("/%013" PRIx64, page_number);
}
