#include "trelvik/core/debug/assertion_mode.h"

#include <cstdlib>
#include <sstream>
#include <string_view>
#include <utility>

namespace Common {
namespace {

constexpr AssertionMode kSwitchedOff = ~AssertionMode{0};
constexpr size_t kLongestWordList = 127;

constexpr std::pair<std::string_view, AssertionMode> kWords[] = {
    {"break", kAssertBreak}, {"debug", kAssertDebug},       {"log", kAssertLog},
    {"event", kAssertEvent}, {"msgbox", kAssertMessageBox}, {"abort", kAssertAbort},
    {"stack", kAssertStack},
};

// 0 unless the whole value is a hexadecimal number.
AssertionMode ParseNumber(const std::string& value) {
  const bool has_prefix = value.find("0x") != value.npos || value.find("0X") != value.npos;
  char* end = nullptr;
  const AssertionMode mode = std::strtoull(value.c_str() + (has_prefix ? 2 : 0), &end, 16);
  return *end == '\0' ? mode : 0;
}

AssertionMode ParseWord(std::string_view word) {
  for (const auto& [name, bit] : kWords) {
    if (name == word) return bit;
  }
  return kSwitchedOff;
}

AssertionMode ParseWords(const std::string& value) {
  AssertionMode mode = 0;
  std::istringstream words(value.substr(0, kLongestWordList));
  for (std::string word; std::getline(words, word, ' ');) {
    if (!word.empty()) mode |= ParseWord(word);
  }
  return mode;
}

}  // namespace

std::optional<AssertionMode> ParseAssertionMode(const std::string& value) {
  const AssertionMode number = ParseNumber(value);
  const AssertionMode mode = number != 0 ? number : ParseWords(value);
  return mode != kSwitchedOff ? std::optional(mode) : std::nullopt;
}

}  // namespace Common
