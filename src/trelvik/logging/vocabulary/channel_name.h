#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Logging {

// A name as the manager's operations take it. It borrows its text.
class ChannelName {
 public:
  // Null and the empty text mean the default channel.
  ChannelName(const char* name)
      : reserved_(reinterpret_cast<uintptr_t>(name) == UINTPTR_MAX),
        text_(name && !reserved_ ? name : "") {}
  ChannelName(const std::string& name) : ChannelName(name.c_str()) {}

  // The pointer with all bits set. It names no channel; as a target it ends a redirection.
  static const char* Reserved() { return reinterpret_cast<const char*>(UINTPTR_MAX); }

  bool IsReserved() const { return reserved_; }
  bool IsDefault() const { return !reserved_ && *text_ == '\0'; }
  // "re:" and a regular expression stand for every channel whose whole name matches.
  bool IsSelector() const { return Text().starts_with(kSelectorPrefix); }
  // Neither reserved nor a selector.
  bool IsSingle() const { return !IsReserved() && !IsSelector(); }

  std::string_view Pattern() const { return Text().substr(kSelectorPrefix.size()); }
  std::string_view Text() const { return text_; }
  const char* c_str() const { return text_; }

 private:
  static constexpr std::string_view kSelectorPrefix = "re:";

  bool reserved_;
  const char* text_;
};

}  // namespace Logging
