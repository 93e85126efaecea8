#include "trelvik/network/smb/errors.h"

#include <cerrno>

#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/velsmb_bin.h"

namespace LinuxEx {
namespace {

using Common::Error;

Error ProtocolError(const Common::LineTag& tag) {
  return FileError(tag, kFileNetworkError)
      .SetCause(Error(tag, kServerProtocolError, TEXT_LINEX_ERROR_SERVER_PROTOCOL_ERROR));
}

Error OutOfMemoryError(const Common::LineTag& tag) {
  return FileError(tag, kFileNetworkError)
      .SetCause(Error(tag, kServerOutOfMemory, TEXT_LINEX_ERROR_SERVER_OUT_OF_MEMORY));
}

Error HostDownError(const Common::LineTag& tag, Common::ErrorCode code) {
  return FileError(tag, code).AddPosixError(tag, EHOSTDOWN);
}

}  // namespace

Error GetVelsmbError(int status, Common::StringView host_name) {
  Error error(LINE_TAG, kLinexSmbHostError, TEXT_LINEX_ERROR_SMB_RESOLVE_HOST,
              {{"hostName", host_name}, {"statusCode", status}});
  switch (status) {
    case VelsmbBin::kProtocolError:
      return error.SetCause(ProtocolError(LINE_TAG));
    case VelsmbBin::kAccessDenied:
      return error.SetCause(FileError(LINE_TAG, kFileAccessDenied));
    case VelsmbBin::kHostDown:
      return error.SetCause(HostDownError(LINE_TAG, kFileNetworkError));
    case VelsmbBin::kServerOutOfMemory:
      return error.SetCause(OutOfMemoryError(LINE_TAG));
    default:
      return error.SetCause(FileError(LINE_TAG, kFileNotFound));
  }
}

Error GetListingError(int status) {
  if (status == VelsmbBin::kServerOutOfMemory) return OutOfMemoryError(LINE_TAG);
  if (status == VelsmbBin::kHostDown) return HostDownError(LINE_TAG, kFileNotReady);
  return FileError(LINE_TAG, kFileNotReady)
      .SetCause(Error(LINE_TAG, kSambaErrorCode, TEXT_LINEX_ERROR_SMB_UNEXPECTED_ERROR,
                      {{"Status", status}}));
}

Error GetMountingError(int status) {
  if (status == VelsmbBin::kProtocolError) return ProtocolError(LINE_TAG);
  if (status == VelsmbBin::kServerOutOfMemory) return OutOfMemoryError(LINE_TAG);
  if (status == VelsmbBin::kHostDown) return HostDownError(LINE_TAG, kFileNotReady);
  return FileError(LINE_TAG, kFileNotReady);
}

Error MakeMountError(const Common::LineTag& tag, Common::StringView share_name, Error cause) {
  Common::String text(
      Common::ViewOrEmpty(GetTextFromMessageFile(TEXT_LINEX_ERROR_SMB_MOUNT_FAILED)));
  text.append(u" '").append(share_name).append(u"'.");
  return Error(tag, kSmbMountFailed, text).SetCause(std::move(cause));
}

}  // namespace LinuxEx
