#pragma once

#include <string>

#include "trelvik/core/error.h"

namespace Backup::Online {

// How the account server says that a request went.
struct ResponseStatus {
  // The description to keep for a status: for bad credentials our own words, else the server's.
  static std::string AdjustDescription(const std::string& status, std::string description);

  // "OK" in any letter case. All other statuses are compared exactly.
  bool IsOk() const;
  bool IsBadRequest() const;

  // Success for OK; else the error for the status, with Describe as its cause.
  Common::Error MakeErrorForStatus(const Common::LineTag& tag) const;

  // Why a login was refused, or else kRequestFailed with the status and its description.
  Common::Error Describe(const Common::LineTag& tag) const;

  std::string Status;
  std::string Description;
};

}  // namespace Backup::Online
