#pragma once

#include "trelvik/core/error.h"

namespace Common {

// Nothing of that kind or name can be created or deleted there.
inline constexpr ErrorCode kRegNotSupported{0xBE0060};
inline constexpr ErrorCode kRegWrongRoot{0xBE0061};
inline constexpr ErrorCode kRegFailedToReadValue{0xBE0062};
inline constexpr ErrorCode kRegBadValueType{0xBE0063};
inline constexpr ErrorCode kRegAccessToDeletedItem{0xBE0064};
// The entry under an iterator has been deleted.
inline constexpr ErrorCode kRegDeletedEntry{0xBE0065};
inline constexpr ErrorCode kRegFailedToCreateDir{0xBE0066};
inline constexpr ErrorCode kRegFailedToRemoveTag{0xBE0068};
// The field "Key" holds the path.
inline constexpr ErrorCode kRegSubkeyNotFound{0xBE0081};
// The field "Value" holds the name.
inline constexpr ErrorCode kRegValueNotFound{0xBE0082};

// The error with one of these codes and the text that belongs to it.
Error RegistryError(const LineTag& tag, ErrorCode code,
                    std::initializer_list<ErrorField> fields = {});

}  // namespace Common
