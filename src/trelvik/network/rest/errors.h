#pragma once

#include "trelvik/core/error_code.h"

// The tool's own errors are of the same module, 0x64.
namespace Sorn {

// Statuses above 399; each error has the field "StatusCode".
inline constexpr Common::ErrorCode kUnauthorized{0x640002};     // 401
inline constexpr Common::ErrorCode kServiceFailure{0x640003};   // all others
inline constexpr Common::ErrorCode kAccountDisabled{0x640005};  // 423
inline constexpr Common::ErrorCode kForbidden{0x640006};        // 403

// The answer is not JSON, or one of its values has the wrong type.
inline constexpr Common::ErrorCode kJsonParseError{0x640004};

// The field "Response" has the size and type of the answer's body.
inline constexpr Common::ErrorCode kUnexpectedResponse{0x640008};
// The field "Response" has the size and type of the answer's body.
inline constexpr Common::ErrorCode kInvalidOneTimeCode{0x640011};

}  // namespace Sorn
