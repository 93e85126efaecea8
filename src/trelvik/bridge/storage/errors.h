#pragma once

#include "libkiv_io/error.h"
#include "libvornik/error.h"
#include "trelvik/core/error.h"

namespace OrvelStorage {

// The low 16 bits of this module's codes are a runtime error number.
inline constexpr uint16_t kBridgeErrorModule = 0x29B;
inline constexpr Common::ErrorCode kCannotGetDriveSize{0x20303E9};

// Which request failed how. `lacks_v2`: the server has been asked in vain for version 2.
Common::String ExplainFailure(kiv_err number, Common::StringView server, bool lacks_v2);

// The border between the storage libraries' numbers and the program's errors: the file error that
// fits `number`, or else `otherwise`. Its cause has the number itself, `text`, and the fields
// "path" and "operation" of `details`.
Common::Error ConvertError(Common::LineTag tag, kiv_err number, Common::ErrorCode otherwise,
                           Common::StringView text, const ar_error& details);

}  // namespace OrvelStorage
