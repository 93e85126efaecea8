#include "trelvik/network/rest/check_code.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/json_answer.h"

namespace Sorn {
namespace {

Common::String GetJsonErrorMsg(const Json::Value& document) {
  return ReadJson(LINE_TAG, document, [](const Json::Value& answer) {
    const Json::Value& error = answer["error"];
    const Json::Value& code = error["code"];
    if (code.isString()) {
      return Core::FormatString(u"{0}: {1}", code.asString(), error["message"].asString());
    }
    return Core::FormatString(code.asUInt() == kSecondFactorRequired
                                  ? TEXT_HTTP_RESULT_UNAUTHORIZED_2FA_ENABLED
                                  : TEXT_HTTP_RESULT_UNAUTHORIZED);
  });
}

Common::String ExplainUnauthorized(const Http::TransportResult& result, Common::LineTag tag) {
  const Json::Value document = ParseJson(result.Body);
  try {
    return GetJsonErrorMsg(document);
  } catch (const Common::Error& cause) {
    throw UnexpectedResponseError(tag, kUnexpectedResponse, result).SetCause(cause);
  }
}

Common::String ExplainForbidden() {
  return Core::FormatString(TEXT_HTTP_RESULT_FORBIDDEN,
                            GetTextFromMessageFile(TEXT_HTTP_RESULT_FORBIDDEN_REASON_1),
                            GetTextFromMessageFile(TEXT_HTTP_RESULT_FORBIDDEN_REASON_2));
}

}  // namespace

void CheckCode(const Http::TransportResult& result, Common::LineTag tag) {
  if (result.Status < Http::kBadRequest) return;
  const auto http_error = [&](Common::ErrorCode code, Common::ErrorText text) {
    return Common::Error(tag, code, text, {{"StatusCode", result.Status}});
  };
  switch (result.Status) {
    case Http::kUnauthorized:
      throw http_error(kUnauthorized, ExplainUnauthorized(result, tag));
    case Http::kForbidden:
      throw http_error(kForbidden, ExplainForbidden());
    case Http::kNotFound:
      throw http_error(kServiceFailure, TEXT_HTTP_RESULT_SERVICE_NOT_FOUND);
    case Http::kLocked:
      throw http_error(kAccountDisabled, TEXT_HTTP_RESULT_BACKUP_ACCOUNT_IS_DISABLED);
    default:
      const bool may_pass =
          result.Status == Http::kTooManyRequests || result.Status >= Http::kInternalServerError;
      throw http_error(kServiceFailure,
                       Core::FormatString(may_pass ? TEXT_HTTP_RESULT_SERVICE_UNAVAILABLE
                                                   : TEXT_HTTP_RESULT_DETAIL,
                                          result.Status));
  }
}

}  // namespace Sorn
