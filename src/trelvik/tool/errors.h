#pragma once

#include "trelvik/core/error_code.h"

// The tool's own errors. They share the module of the REST client's.
namespace Tool {

inline constexpr Common::ErrorCode kCannotOpenAccountDir{0x64000A};
// The REST client's error is the cause.
inline constexpr Common::ErrorCode kCannotGetHostList{0x64000B};
inline constexpr Common::ErrorCode kServersUnreachable{0x64000C};
// Of several gateways some failed; the first one's error is the cause.
inline constexpr Common::ErrorCode kStorageServersFailed{0x640013};
inline constexpr Common::ErrorCode kNoAccountInRegistry{0x64000D};
// Neither the agent's settings nor the named file gave one; the cause tells why.
inline constexpr Common::ErrorCode kNoCertificate{0x640012};

}  // namespace Tool
