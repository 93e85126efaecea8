// The gateway's error codes: 0, or 0x0098xxxx with bit 15 for "fatal" and a number below it. They
// never leave the library; its callers see runtime error numbers.
#pragma once

#include <cstdint>

#include "libkiv_io/error.h"
#include "platform/export.h"

// The codes that the protocol itself looks at.
inline constexpr uint32_t kGatewayRedirected = 0x00980080;
inline constexpr uint32_t kGatewayRedirectedTemp = 0x00980081;
inline constexpr uint32_t kGatewayWrongRequestType = 0x00980195;
inline constexpr uint32_t kGatewayInvalidFragmentId = 0x009801F7;

// The (positive) runtime number of a code. One that is neither fatal nor known to be definite gives
// KIV_ERR_GATEWAY, which is retried.
TRELVIK_EXPORT kiv_err orvel_err_vuz2kiv(uint32_t code);

// The code's name, for the log. Never null.
TRELVIK_EXPORT const char* get_gw_error_string(uint32_t code);
