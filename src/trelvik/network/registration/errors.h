#pragma once

#include "trelvik/core/error_code.h"

namespace OrvelStorage::RegServer {

inline constexpr Common::ErrorCode kCannotConvertFromUtf8{0x272012D};
inline constexpr Common::ErrorCode kKeyGenerationFailed{0x272012F};
inline constexpr Common::ErrorCode kRequestSigningFailed{0x2720130};
// The file's own error is the cause.
inline constexpr Common::ErrorCode kFileCreationFailed{0x2720131};
// The file's own error is the cause.
inline constexpr Common::ErrorCode kFileSavingFailed{0x2720132};
// One attempt failed: the server answered with a fault, or did not answer. Without an answer the
// fields are "address" and "port" and, through a proxy, "proxyAddress", "proxyPort".
inline constexpr Common::ErrorCode kCallFailed{0x2720133};
inline constexpr Common::ErrorCode kCertificatesLimitExceeded{0x2720134};
// Every attempt failed; the last one's error is the cause.
inline constexpr Common::ErrorCode kServerUnavailable{0x2720136};
inline constexpr Common::ErrorCode kUnexpectedResponseFormat{0x2720137};

}  // namespace OrvelStorage::RegServer
