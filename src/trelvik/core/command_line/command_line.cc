#include "trelvik/core/command_line/command_line.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/text/letter_case.h"

namespace Common {

uint32_t CommandLine::GetPositionalArgCount() const {
  return static_cast<uint32_t>(positional_args_.size());
}

String CommandLine::GetPositionalArg(uint32_t index) const {
  if (index < positional_args_.size()) return positional_args_[index];
  SAFE_ASSERT_FAILED("index < PositionalArgs.size()");
  return {};
}

bool CommandLine::IsOptionSpecified(StringView name) const {
  return options_.contains(PrepareToCompare(name));
}

String CommandLine::GetNamedArgValue(StringView name, StringView default_value) const {
  const auto values = named_args_.find(PrepareToCompare(name));
  return values != named_args_.end() ? values->second.back() : String(default_value);
}

std::vector<String> CommandLine::GetNamedArgValue(StringView name) const {
  const auto values = named_args_.find(PrepareToCompare(name));
  return values != named_args_.end() ? values->second : std::vector<String>();
}

void CommandLine::HandlePositionalArg(StringView token) { positional_args_.emplace_back(token); }

void CommandLine::HandleOption(StringView name) { options_.insert(PrepareToCompare(name)); }

void CommandLine::HandleNamedArg(StringView name, StringView value) {
  named_args_[PrepareToCompare(name)].emplace_back(value);
}

String CommandLine::PrepareToCompare(StringView name) const {
  String prepared(name);
  if (!case_sensitive_) ConvertToLowerCase(prepared);
  return prepared;
}

}  // namespace Common
