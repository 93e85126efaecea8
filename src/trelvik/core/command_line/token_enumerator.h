#pragma once

#include <utility>
#include <vector>

#include "trelvik/core/error_code.h"
#include "trelvik/core/text/string.h"

namespace Common {

inline constexpr ErrorCode kNoMoreData{11};

// Walks over the arguments of a program.
class TokenEnumerator {
 public:
  explicit TokenEnumerator(std::vector<String> tokens) : tokens_(std::move(tokens)) {}

  bool IsValid() const { return current_ < tokens_.size(); }
  // Both throw kNoMoreData once the enumerator is no longer valid.
  const String& GetToken() const;
  void Next();

 private:
  std::vector<String> tokens_;
  size_t current_ = 0;
};

// Over UTF-8 arguments, the program's name left out. Malformed bytes become U+FFFD.
TokenEnumerator CreateTokenEnumerator(const char* const* begin, const char* const* end);

}  // namespace Common
