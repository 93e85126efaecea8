#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/uri/percent_coding.h"
#include "trelvik/core/uri/uri.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  if (Common::DecodeSymbols(Common::EncodeSymbols(bytes, 0)) != bytes) std::abort();
  try {
    if (Common::Uri(Common::ConvertFromUtf8(bytes)).Scheme().size() < 2) std::abort();
  } catch (const Common::Error&) {
    // A refusal is a fine answer.
  }
  return 0;
}
