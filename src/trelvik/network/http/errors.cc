#include "trelvik/network/http/errors.h"

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Http {
namespace {

struct ErrorStatus {
  int64_t Status;
  Common::ErrorCode Code;
  TextFromMessageFile Text;
};

constexpr ErrorStatus kErrorStatuses[] = {
    {kBadRequest, kBadRequestAnswer, TEXT_BAD_REQUEST_ERROR},
    {kUnauthorized, kUnauthorizedAnswer, TEXT_UNAUTHORIZED_ERROR},
    {kForbidden, kForbiddenAnswer, TEXT_FORBIDDEN_ERROR},
    {kNotFound, kNotFoundAnswer, TEXT_NOT_FOUND_ERROR},
    {kMethodNotAllowed, kMethodNotAllowedAnswer, TEXT_METHOD_NOT_ALLOWED_ERROR},
    {kConflict, kConflictAnswer, TEXT_CONFLICT_ERROR},
    {kRequestEntityTooLarge, kRequestEntityTooLargeAnswer, TEXT_REQUEST_ENTITY_TOO_LARGE_ERROR},
    {kUnsupportedMediaType, kUnsupportedMediaTypeAnswer, TEXT_UNSUPPORTED_MEDIA_TYPE_ERROR},
    {kServiceUnavailable, kServiceUnavailableAnswer, TEXT_SERVICE_UNAVAILABLE_ERROR},
    {kBadGateway, kBadGatewayAnswer, TEXT_BAD_GATEWAY_ERROR},
    {kGatewayTimeout, kGatewayTimeoutAnswer, TEXT_GATEWAY_TIMEOUT_ERROR},
    {kInternalServerError, kInternalServerErrorAnswer, TEXT_INTERNAL_SERVER_ERROR},
};
constexpr ErrorStatus kOtherStatus{0, kOtherStatusAnswer, TEXT_UNKNOWN_ERROR};

const ErrorStatus& ToErrorStatus(int64_t status) {
  for (const ErrorStatus& known : kErrorStatuses) {
    if (known.Status == status) return known;
  }
  return kOtherStatus;
}

// Without its parameters.
std::string MediaType(const HeaderMap& headers) {
  for (const auto& [name, value] : headers) {
    if (Common::ToLowerAscii(name) == "content-type")
      return value.substr(0, value.find_first_of("; "));
  }
  return "unknown";
}

}  // namespace

std::string DescribeBody(const TransportResult& result) {
  return Common::ConvertToUtf8(Core::FormatString(TEXT_HTTP_BODY_DESCRIPTION, result.Body.size(),
                                                  MediaType(result.Headers)));
}

Common::Error CreateError(int64_t status, std::string_view uri, std::string_view details) {
  const ErrorStatus& kind = ToErrorStatus(status);
  const Common::String status_text = Core::FormatString(kind.Text, status);
  return {LINE_TAG,
          kind.Code,
          Core::FormatString(TEXT_REQUEST_FAILED_ERROR, uri, status_text, details),
          {{"uri", uri}, {"status", status}}};
}

Common::Error CreateError(const TransportRequest& request, const TransportResult& result) {
  std::string uri = result.Server.Url;
  if (result.Server.Port != ServerAddress::kUnknownPort) {
    uri += ':' + std::to_string(result.Server.Port);
  }
  return CreateError(
      result.Status, uri + request.Path,
      Common::ConvertToUtf8(Core::FormatString(TEXT_HTTP_ANSWER_HAD, DescribeBody(result))));
}

}  // namespace Http
