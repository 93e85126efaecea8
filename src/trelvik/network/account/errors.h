#pragma once

#include "trelvik/core/error_code.h"

namespace Backup::Online {

// The exchange with the server.
inline constexpr Common::ErrorCode kCannotConnectToServer{0x012700AE};
inline constexpr Common::ErrorCode kRequestFailed{0x012700BD};
inline constexpr Common::ErrorCode kStorageNotAvailable{0x012700FE};
inline constexpr Common::ErrorCode kCannotParseResponse{0x012700AC};
inline constexpr Common::ErrorCode kInvalidXml{0x012700D0};
inline constexpr Common::ErrorCode kInternalError{0x012700B9};

// The statuses of a refused login; they come as the cause of the file layer's "access denied".
inline constexpr Common::ErrorCode kBadCredentials{0x01270003};
inline constexpr Common::ErrorCode kBrandAccountDisabled{0x01270004};
inline constexpr Common::ErrorCode kAccountAbsent{0x01270005};

// The other statuses.
inline constexpr Common::ErrorCode kUndefinedStatus{0x01270006};
inline constexpr Common::ErrorCode kSubaccountAbsent{0x012700A1};
inline constexpr Common::ErrorCode kSubaccountDisabled{0x012700B5};
inline constexpr Common::ErrorCode kBadSubaccount{0x012700B6};
inline constexpr Common::ErrorCode kInvalidSubaccount{0x012700B7};
inline constexpr Common::ErrorCode kIncorrectDataCenter{0x012700BA};
inline constexpr Common::ErrorCode kCannotCreateAccount{0x012700BB};
inline constexpr Common::ErrorCode kDataCenterError{0x012700BC};
inline constexpr Common::ErrorCode kEmptyRegionalServer{0x012700BE};
inline constexpr Common::ErrorCode kIncorrectStatus{0x012700C1};

// Answers that mean "no".
inline constexpr Common::ErrorCode kNoSubaccountForMachine{0x012700C3};
inline constexpr Common::ErrorCode kQuotaExceeded{0x012700D3};

// The operations; the cause tells why.
inline constexpr Common::ErrorCode kCannotGetActiveSubaccount{0x0127000A};
inline constexpr Common::ErrorCode kCannotGetRedirect{0x012700A7};
inline constexpr Common::ErrorCode kCannotGetSubaccounts{0x012700A8};
inline constexpr Common::ErrorCode kCannotSetDescription{0x012700AA};
inline constexpr Common::ErrorCode kCannotSetStorageSize{0x012700CD};
inline constexpr Common::ErrorCode kCannotGetAccessToken{0x012700FA};
inline constexpr Common::ErrorCode kCannotStartMovingToCloud{0x012700FB};
inline constexpr Common::ErrorCode kCannotFinishMovingToCloud{0x012700FC};

}  // namespace Backup::Online
