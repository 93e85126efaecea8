#pragma once

#include "trelvik/core/error.h"

// Inside, the account client throws; its users get their errors returned. This is the border.
namespace Backup::Online {

// What `step` throws, or success.
template <typename Step>
Common::Error Attempt(Step step) {
  try {
    step();
    return Common::Success;
  } catch (const Common::Error& error) {
    return error;
  }
}

// The same, with what is thrown as the cause of an error of the operation's own.
template <typename Step>
Common::Error Attempt(Common::LineTag tag, Common::ErrorCode code, Common::ErrorText text,
                      Step step) {
  const Common::Error cause = Attempt(step);
  if (!cause) return Common::Success;
  return Common::Error(tag, code, text).SetCause(cause);
}

}  // namespace Backup::Online
