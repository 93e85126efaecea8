#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/network/http/transport.h"

// Reading the bodies of the REST API's answers.
namespace Sorn {

// In the body of a 401: the account wants a one-time code.
inline constexpr uint32_t kSecondFactorRequired = 1037;

// Throws kJsonParseError, also for a body that is too long or too deep.
Json::Value ParseJson(std::string_view body);

// The two errors for a body that is of no use; `code` is one of those with a "Response".
Common::Error JsonParseError(Common::LineTag tag, std::string_view reason);
Common::Error UnexpectedResponseError(Common::LineTag tag, Common::ErrorCode code,
                                      const Http::TransportResult& answer);

// What `read` makes of the document. Where it meets a value of the wrong type, jsoncpp's exception
// becomes kJsonParseError.
template <typename Reader>
auto ReadJson(Common::LineTag tag, const Json::Value& document, Reader read) {
  try {
    return read(document);
  } catch (const Json::Exception& exception) {
    throw JsonParseError(tag, exception.what());
  }
}

}  // namespace Sorn
