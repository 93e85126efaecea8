#include "trelvik/bridge/storage/errors.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"

namespace OrvelStorage {
namespace {

Common::ErrorCode ToFileError(kiv_err number, Common::ErrorCode otherwise) {
  switch (number) {
    case KIV_ERR_NO_MEMORY:
      return kFileOutOfMemory;
    case KIV_ERR_READ_ONLY:
      return kFileReadOnly;
    case KIV_ERR_NOT_SUPPORTED:
      return kFileUnsupported;
    case KIV_ERR_EXISTS:
      return kFileAlreadyExists;
    case KIV_ERR_QUOTA:
      return kFileQuotaViolation;
    case KIV_ERR_RESOLVE:
    case KIV_ERR_SSL:
    case KIV_ERR_SSL_SERVER_CERT:
      return kFileNetworkError;
    default:
      break;
  }
  // For the rest, the archive library's grouping will do.
  switch (ar_kiv_error(number)) {
    case AR_ERR_ACCESS:
      return kFileAccessDenied;
    case AR_ERR_NET_FAILED:
      return kFileNetworkError;
    case AR_ERR_NET_TIMEOUT:
      return kFileNetworkTimeout;
    case AR_ERR_NO_SPACE:
      return kFileDiskFull;
    case AR_ERR_FILE_NOT_FOUND:
      return kFileNotFound;
    case AR_ERR_CANCELED:
      return kFileCanceled;
    case AR_ERR_LOCKED:
      return kFileLockError;
    default:
      return otherwise;
  }
}

}  // namespace

Common::String ExplainFailure(kiv_err number, Common::StringView server, bool lacks_v2) {
  if (number == KIV_ERR_NOT_SUPPORTED && lacks_v2) {
    return Core::FormatString(TEXT_ORVELSTORAGE_VERSION_2_UNAVAILABLE, server);
  }
  const Common::String text =
      Core::FormatString(TEXT_ORVELSTORAGE_REQUEST_FAILED, server, kiv_strerror(number));
  switch (number) {
    case KIV_ERR_WRONG_LOCK_ID:
      return text + u' ' + GetTextFromMessageFile(TEXT_ORVELSTORAGE_LOCK_LOST);
    case KIV_ERR_SSL_CERT_REVOKED:
    case KIV_ERR_SSL_CERT_EXPIRED:
    case KIV_ERR_SSL_CERT_UNTRUSTED:
      return text + u' ' + GetTextFromMessageFile(TEXT_ORVELSTORAGE_NEW_CERTIFICATE);
    default:
      return text;
  }
}

Common::Error ConvertError(Common::LineTag tag, kiv_err number, Common::ErrorCode otherwise,
                           Common::StringView text, const ar_error& details) {
  const Common::ErrorCode code(kBridgeErrorModule, static_cast<uint16_t>(number));
  const Common::Error cause =
      details.operation == nullptr
          ? Common::Error(tag, code, text)
          : Common::Error(tag, code, text,
                          {{"path", details.path}, {"operation", details.operation}});
  const Common::ErrorCode kind = ToFileError(number, otherwise);
  // The file error's own text would send people to this machine's disks.
  return (kind == kFileDiskFull ? Common::Error(tag, kind, TEXT_ORVELSTORAGE_FULL)
                                : FileError(tag, kind))
      .SetCause(cause);
}

}  // namespace OrvelStorage
