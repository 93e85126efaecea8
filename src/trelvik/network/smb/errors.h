#pragma once

// What the exit statuses of the SMB helper program mean as errors.

#include "trelvik/core/error.h"

namespace LinuxEx {

inline constexpr Common::ErrorCode kServerOutOfMemory{0x59002F};
inline constexpr Common::ErrorCode kServerProtocolError{0x590030};
inline constexpr Common::ErrorCode kSmbMountFailed{0x590050};
inline constexpr Common::ErrorCode kLinexSmbHostError{0x590051};  // "hostName", "statusCode"
inline constexpr Common::ErrorCode kSambaErrorCode{0x590052};     // "Status"

// Why a host was not resolved: kLinexSmbHostError, caused by the file error that fits the status.
Common::Error GetVelsmbError(int status, Common::StringView host_name);

// The file error for a "shares" and for a "mount" that failed for another reason than the password.
Common::Error GetListingError(int status);
Common::Error GetMountingError(int status);

// kSmbMountFailed, with a text that names the share.
Common::Error MakeMountError(const Common::LineTag& tag, Common::StringView share_name,
                             Common::Error cause);

}  // namespace LinuxEx
