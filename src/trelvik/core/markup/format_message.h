#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "trelvik/core/text/string.h"

namespace Fdisk {

// Fills a pattern whose markup is {n} or {n,subformat,parameters}, one argument after the other:
//
//   (FormatMessage(u"{0,choice,1#one file|1<many files}") << u"1").Text()
//
// Markup that is not closed, or whose argument never comes, stays in the text. The subformats of
// subformats.h are known from the start.
class FormatMessage {
 public:
  using Subformat =
      std::function<Common::String(Common::StringView argument, Common::StringView parameters)>;

  explicit FormatMessage(Common::StringView pattern);

  // Adds a subformat, or replaces the one of that name.
  void Register(Common::StringView name, Subformat subformat);

  // Replaces all markup of the next argument. What it inserts is searched by later arguments only.
  FormatMessage& operator<<(Common::StringView argument);

  const Common::String& Text() const { return text_; }

 private:
  void ReplaceArguments(Common::StringView argument);
  Common::String Format(Common::StringView name, Common::StringView argument,
                        Common::StringView parameters) const;

  Common::String text_;
  std::map<Common::String, Subformat, std::less<>> subformats_;
  uint32_t next_argument_ = 0;
};

}  // namespace Fdisk
