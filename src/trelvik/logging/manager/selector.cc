#include "trelvik/logging/manager/selector.h"

#include <algorithm>
#include <regex>

#include "trelvik/core/text/ascii.h"
#include "trelvik/logging/events/self_trace.h"

namespace Logging {
namespace {

constexpr size_t kMaxPatternLength = 255;
constexpr size_t kMaxRepeatCount = 100;
constexpr size_t kMaxUnrolledLength = 2000;

// Judges a pattern by how long it would be with its counted repeats written out, which is what
// compiling does. What is malformed is left for the compiler to refuse.
class CostCheck {
 public:
  explicit CostCheck(std::string_view pattern) : rest_(pattern) {}

  bool Passes() {
    if (rest_.size() > kMaxPatternLength) return false;
    while (!rest_.empty()) {
      if (!Step() || length_ > kMaxUnrolledLength) return false;
    }
    return true;
  }

 private:
  struct Group {
    size_t Start;
    bool LooksAhead;
  };

  bool Step() {
    switch (Take()) {
      case '(':
        return OpenGroup();
      case ')':
        CloseGroup();
        return true;
      case '{':
        return Repeat();
      case '*':
      case '+':
      case '?':
        ++length_;
        return true;
      case '[':
        SkipClass();
        break;
      case '\\':
        if (rest_.find_first_of("123456789") == 0) return false;  // A back-reference.
        SkipEscaped();
        break;
    }
    operand_start_ = length_++;
    return true;
  }

  bool OpenGroup() {
    const bool looks_ahead = rest_.starts_with("?=") || rest_.starts_with("?!");
    if (looks_ahead && std::ranges::any_of(groups_, &Group::LooksAhead)) return false;
    groups_.push_back({length_++, looks_ahead});
    return true;
  }

  void CloseGroup() {
    if (groups_.empty()) return;
    operand_start_ = groups_.back().Start;
    groups_.pop_back();
  }

  bool Repeat() {
    size_t most = 1;  // Even "{0,}" makes a copy.
    size_t count = 0;
    while (!rest_.empty() && !rest_.starts_with('}')) {
      const char digit = Take();
      count = Common::IsAsciiDigit(digit) ? count * 10 + (digit - '0') : 0;
      most = std::max(most, count);
      if (most > kMaxRepeatCount) return false;
    }
    Take();
    // "{n,}" is n copies and a loop.
    length_ += (length_ - operand_start_) * most;
    return true;
  }

  void SkipClass() {
    while (!rest_.empty()) {
      const char character = Take();
      if (character == ']') return;
      if (character == '\\') SkipEscaped();
      if (character == '[' && rest_.find_first_of(":.=") == 0) SkipNamedClass();
    }
  }

  // The rest of "[:alpha:]" and its like.
  void SkipNamedClass() {
    const char mark = Take();
    rest_.remove_prefix(std::min(rest_.find(mark), rest_.size()));
    Take();
    Take();
  }

  // A control letter may be any character, a bracket too.
  void SkipEscaped() {
    if (Take() == 'c') Take();
  }

  char Take() {
    if (rest_.empty()) return '\0';
    const char first = rest_.front();
    rest_.remove_prefix(1);
    return first;
  }

  std::string_view rest_;
  std::vector<Group> groups_;
  size_t length_ = 0;
  size_t operand_start_ = 0;  // Of what a repeat here would repeat.
};

}  // namespace

std::vector<std::string> SelectNames(std::string_view pattern, std::vector<std::string> names) {
  try {
    if (!CostCheck(pattern).Passes()) {
      throw std::regex_error(std::regex_constants::error_complexity);
    }
    // A copy with its NUL: the compiler peeks one byte past a pattern that ends in '('.
    const std::regex expression(std::string(pattern), std::regex::ECMAScript | std::regex::nosubs |
                                                          std::regex_constants::__polynomial);
    std::erase_if(names, [&](const std::string& name) { return !regex_match(name, expression); });
    return names;
  } catch (const std::regex_error& error) {
    LogTrace("regex_error caught: %s", *error.what() ? error.what() : "?");
    return {};
  }
}

}  // namespace Logging
