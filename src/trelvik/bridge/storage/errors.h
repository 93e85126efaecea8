#pragma once

#include <string>

#include "libkiv_io/error.h"
#include "libvornik/error.h"
#include "trelvik/core/error.h"

namespace OrvelStorage {

// The low 16 bits of this module's codes are a runtime error number.
inline constexpr uint16_t kBridgeErrorModule = 0x29B;
inline constexpr Common::ErrorCode kCannotGetDriveSize{0x20303E9};

// The border between the storage libraries' numbers and the program's errors: the file error that
// fits `number`, or else `otherwise`. Its cause has the number itself, and the fields "path" and
// "operation" of `details`. `lacks_v2`: the server has been asked in vain for version 2.
Common::Error ConvertError(Common::LineTag tag, kiv_err number, Common::ErrorCode otherwise,
                           const std::string& server, const ar_error& details, bool lacks_v2);

}  // namespace OrvelStorage
