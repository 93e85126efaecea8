#pragma once

#include <cstdint>

#include "trelvik/core/error_code.h"

// The errors of sockets and certificates. The HTTP layer and each client have their own.
namespace Network {

inline constexpr uint16_t kErrorModule = 3;

inline constexpr Common::ErrorCode kGeneralFailure{0x30002};
inline constexpr Common::ErrorCode kCannotResolveProxy{0x30067};
inline constexpr Common::ErrorCode kCannotLoadCertificate{0x303EB};
inline constexpr Common::ErrorCode kNoPrivateKey{0x303F0};
inline constexpr Common::ErrorCode kCannotEncodeCertificate{0x303F5};
inline constexpr Common::ErrorCode kCannotCopyCertificate{0x303F6};
inline constexpr Common::ErrorCode kUnknownKeyType{0x303FC};
inline constexpr Common::ErrorCode kCannotEncodeKey{0x303FD};
inline constexpr Common::ErrorCode kNoCertificateLocation{0x30406};
inline constexpr Common::ErrorCode kSslError{0x30411};
inline constexpr Common::ErrorCode kCannotCreatePipe{0x3042E};
inline constexpr Common::ErrorCode kPollFailed{0x3042F};
inline constexpr Common::ErrorCode kCannotConnect{0x3043D};

}  // namespace Network
