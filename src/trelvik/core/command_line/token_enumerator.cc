#include "trelvik/core/command_line/token_enumerator.h"

#include "trelvik/core/error.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Common {
namespace {

Error NoMoreData(LineTag tag) { return Error(tag, kNoMoreData, TEXT_COMMON_ERROR_NO_MORE_DATA); }

}  // namespace

const String& TokenEnumerator::GetToken() const {
  if (!IsValid()) throw NoMoreData(LINE_TAG);
  return tokens_[current_];
}

void TokenEnumerator::Next() {
  if (!IsValid()) throw NoMoreData(LINE_TAG);
  ++current_;
}

TokenEnumerator CreateTokenEnumerator(const char* const* begin, const char* const* end) {
  std::vector<String> tokens;
  for (; begin != end; ++begin) tokens.push_back(ConvertFromUtf8(*begin));
  return TokenEnumerator(std::move(tokens));
}

}  // namespace Common
