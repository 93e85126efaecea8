#pragma once

#include <cstdint>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/network/http/transport.h"

namespace Http {

// A transfer failed. The fields are "requestType", "uri", "host" (the server's URL), "port" and
// "curlResult"; after a redirect host and port are those it led to. "ownFailure" is the errno with
// which this machine could not begin the connection, or 0. The cause has libcurl's text, and its
// result as a number of kCurlErrorModule.
inline constexpr Common::ErrorCode kTransferFailed{0x2470001};
inline constexpr Common::ErrorCode kCannotInitializeCurl{0x2470007};
inline constexpr Common::ErrorCode kCannotEscape{0x2470008};
// The trusted certificates cannot be read or used.
inline constexpr Common::ErrorCode kTrustFailure{0x247FFFF};

inline constexpr uint16_t kCurlErrorModule = 0x226;
inline constexpr Common::ErrorCode kCurlCannotResolveProxy{kCurlErrorModule, 5};
inline constexpr Common::ErrorCode kCurlCannotResolveHost{kCurlErrorModule, 6};
inline constexpr Common::ErrorCode kCurlCannotConnect{kCurlErrorModule, 7};

// The statuses that the clients tell apart.
enum Status : int64_t {
  kOk = 200,
  kMultipleChoices = 300,
  kBadRequest = 400,
  kUnauthorized = 401,
  kForbidden = 403,
  kNotFound = 404,
  kMethodNotAllowed = 405,
  kConflict = 409,
  kRequestEntityTooLarge = 413,
  kUnsupportedMediaType = 415,
  kLocked = 423,
  kTooManyRequests = 429,
  kInternalServerError = 500,
  kBadGateway = 502,
  kServiceUnavailable = 503,
  kGatewayTimeout = 504,
};

// The codes of CreateError. The last is for every status that has none of its own.
inline constexpr Common::ErrorCode kBadRequestAnswer{0x247000A};
inline constexpr Common::ErrorCode kUnauthorizedAnswer{0x247000B};
inline constexpr Common::ErrorCode kForbiddenAnswer{0x247000C};
inline constexpr Common::ErrorCode kNotFoundAnswer{0x247000D};
inline constexpr Common::ErrorCode kMethodNotAllowedAnswer{0x247000E};
inline constexpr Common::ErrorCode kConflictAnswer{0x247000F};
inline constexpr Common::ErrorCode kRequestEntityTooLargeAnswer{0x2470010};
inline constexpr Common::ErrorCode kUnsupportedMediaTypeAnswer{0x2470011};
inline constexpr Common::ErrorCode kServiceUnavailableAnswer{0x2470012};
inline constexpr Common::ErrorCode kBadGatewayAnswer{0x2470015};
inline constexpr Common::ErrorCode kGatewayTimeoutAnswer{0x2470016};
inline constexpr Common::ErrorCode kInternalServerErrorAnswer{0x2470017};
inline constexpr Common::ErrorCode kOtherStatusAnswer{0x2470013};

// The error for a status that its caller takes for a failure, whichever it is. The fields are "uri"
// and "status".
Common::Error CreateError(int64_t status, std::string_view uri, std::string_view details);

// The size and type of an answer's body. The body itself is never told: a server may have echoed
// the request, credentials and all.
std::string DescribeBody(const TransportResult& result);

// The same error for a finished request, with that description as the details.
Common::Error CreateError(const TransportRequest& request, const TransportResult& result);

}  // namespace Http
