#include "trelvik/network/account/response_status.h"

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/account/errors.h"

namespace Backup::Online {
namespace {

constexpr std::string_view BadCredentialsValue = "BadCredentials";

struct KnownStatus {
  std::string_view Status;
  Common::ErrorCode Code;
  TextFromMessageFile Text;
};

constexpr KnownStatus kKnownStatuses[] = {
    {"SubaccountDisabled", kSubaccountDisabled, TEXT_ERROR_OAL_SUBACCOUNT_DISABLED},
    {"BadSubaccount", kBadSubaccount, TEXT_ERROR_OAL_BAD_SUBACCOUNT},
    {"InvalidSubaccount", kInvalidSubaccount, TEXT_ERROR_OAL_INVALID_SUBACCOUNT},
    {"EmptyRegionalServer", kEmptyRegionalServer, TEXT_ERROR_OAL_EMPTY_REGIONAL_SERVER},
    {"InternalError", kInternalError, TEXT_ERROR_OAL_INTERNAL_ERROR},
    {"DcNotFound", kIncorrectDataCenter, TEXT_ERROR_OAL_INCORRECT_DC},
    {"DataCenterError", kDataCenterError, TEXT_ERROR_OAL_DATACENTER_ERROR},
    {"CreateAccountError", kCannotCreateAccount, TEXT_ERROR_OAL_SPEED_TEST_FAILED},
    {"IncorrectStatus", kIncorrectStatus, TEXT_ERROR_OAL_INCORRECT_STATUS},
};

// None unless the status refuses a login.
std::optional<Common::ErrorCode> LoginRefusal(std::string_view status) {
  if (status == BadCredentialsValue) return kBadCredentials;
  if (status == "BrandAccountDisabled") return kBrandAccountDisabled;
  if (status == "AccountAbsent") return kAccountAbsent;
  return std::nullopt;
}

// For every status but OK and those of LoginRefusal.
Common::Error ErrorOfStatus(const ResponseStatus& answer, const Common::LineTag& tag) {
  if (answer.Status == "SubaccountAbsent") {
    return {tag, kSubaccountAbsent, Common::ConvertFromUtf8(answer.Description)};
  }
  for (const KnownStatus& known : kKnownStatuses) {
    if (known.Status == answer.Status) return {tag, known.Code, known.Text};
  }
  return {tag, kUndefinedStatus, TEXT_ERROR_RESPONSE_STATUS_UNDEFINED};
}

}  // namespace

std::string ResponseStatus::AdjustDescription(const std::string& status, std::string description) {
  if (status != BadCredentialsValue) return description;
  return Common::ConvertToUtf8(GetTextFromMessageFile(TEXT_ERROR_OAL_STATUS_BAD_CREDENTIALS));
}

bool ResponseStatus::IsOk() const { return Common::ToLowerAscii(Status) == "ok"; }

bool ResponseStatus::IsBadRequest() const { return Status == "BadRequest"; }

Common::Error ResponseStatus::MakeErrorForStatus(const Common::LineTag& tag) const {
  if (IsOk()) return Common::Success;
  Common::Error head =
      LoginRefusal(Status) ? FileError(LINE_TAG, kFileAccessDenied) : ErrorOfStatus(*this, tag);
  return head.SetCause(Describe(tag));
}

Common::Error ResponseStatus::Describe(const Common::LineTag& tag) const {
  if (const auto refusal = LoginRefusal(Status)) {
    return {tag, *refusal, Common::ConvertFromUtf8(Description)};
  }
  return {tag, kRequestFailed,
          Core::FormatString(TEXT_ERROR_OAL_REQUEST_FAILED, Status, Description)};
}

}  // namespace Backup::Online
