#include "trelvik/core/command_line/token_enumerator.h"

#include "trelvik/core/error.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Common {

const String& TokenEnumerator::GetToken() const {
  RequireToken();
  return tokens_[current_];
}

void TokenEnumerator::Next() {
  RequireToken();
  ++current_;
}

void TokenEnumerator::RequireToken() const {
  if (!IsValid()) throw Error(LINE_TAG, kNoMoreData, TEXT_COMMON_ERROR_NO_MORE_DATA);
}

TokenEnumerator CreateTokenEnumerator(const char* const* begin, const char* const* end) {
  std::vector<String> tokens;
  for (; begin != end; ++begin) tokens.push_back(ConvertFromUtf8(*begin));
  return TokenEnumerator(std::move(tokens));
}

}  // namespace Common
