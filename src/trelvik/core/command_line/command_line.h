#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "trelvik/core/text/string.h"

namespace Common {

// A parsed command line: positional arguments, options (names without a value) and named arguments.
// ParseCommandLine (parser.h) makes one.
class CommandLine {
 public:
  // Case matters, or not, for names only; values are never changed.
  explicit CommandLine(bool case_sensitive = true) : case_sensitive_(case_sensitive) {}

  uint32_t GetPositionalArgCount() const;
  // An index beyond the count is an assertion and gives the empty text.
  String GetPositionalArg(uint32_t index) const;

  bool IsOptionSpecified(StringView name) const;

  // The last value given for the name, or `default_value`.
  String GetNamedArgValue(StringView name, StringView default_value) const;
  // All values given for the name, in their order.
  std::vector<String> GetNamedArgValue(StringView name) const;

  // How a parser fills it.
  void HandlePositionalArg(StringView token);
  void HandleOption(StringView name);
  void HandleNamedArg(StringView name, StringView value);

 private:
  String PrepareToCompare(StringView name) const;

  bool case_sensitive_;
  std::vector<String> positional_args_;
  std::set<String> options_;
  std::map<String, std::vector<String>> named_args_;
};

}  // namespace Common
