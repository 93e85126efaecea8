#include "trelvik/file/file_error.h"

#include "trelvik/core/texts.h"

namespace {

struct CodeText {
  Common::ErrorCode Code;
  TextFromMessageFile Text;
};

constexpr CodeText kTexts[] = {
    {kFileReadError, TEXT_FILE_READ_ERROR},
    {kFileEof, TEXT_FILE_EOF},
    {kFileWriteError, TEXT_FILE_WRITE_ERROR},
    {kFileDiskFull, TEXT_FILE_DISK_FULL},
    {kFileSeekError, TEXT_FILE_SEEK_ERROR},
    {kFileOutOfMemory, TEXT_FILE_OUT_OF_MEMORY},
    {kFileOpenError, TEXT_FILE_OPEN_ERROR},
    {kFileRemoveError, TEXT_FILE_REMOVE_ERROR},
    {kFileRenameError, TEXT_FILE_RENAME_ERROR},
    {kFileCreateError, TEXT_FILE_CREATE_ERROR},
    {kFileNotReady, TEXT_FILE_NOT_READY},
    {kFileReadOnly, TEXT_FILE_READONLY},
    {kFileCorrupted, TEXT_FILE_CORRUPTED},
    {kFileUnsupported, TEXT_FILE_UNSUPPORTED},
    {kFileCanceled, TEXT_FILE_CANCELED},
    {kFileDeviceBusy, TEXT_FILE_DEVICE_BUSY},
    {kFileNotFound, TEXT_FILE_NOT_FOUND},
    {kFileAlreadyExists, TEXT_FILE_ALREADY_EXIST},
    {kFileAccessDenied, TEXT_FILE_ACCESS_DENIED},
    {kFileNetworkError, TEXT_FILE_NETWORK_ERROR},
    {kFileNetworkTimeout, TEXT_FILE_NETWORK_TIMEOUT},
    {kFileLockError, TEXT_FILE_LOCK_ERROR},
    {kFileBackupError, TEXT_FILE_BACKUP_ERROR},
    {kFileRestoreError, TEXT_FILE_RESTORE_ERROR},
    {kFileQuotaViolation, TEXT_FILE_BLQUOTA_VIOLATION},
    {kFileInvalidUsage, TEXT_FILE_INVALID_USAGE},
    {kFileSecurityWriteError, TEXT_FILE_SECURITY_WRITE_ERROR},
    {kFileInvalidPassword, TEXT_FILE_INVALID_PASSWORD},
};

Common::ErrorText TextOf(Common::ErrorCode code) {
  for (const CodeText& entry : kTexts) {
    if (entry.Code == code) return entry.Text;
  }
  return {};
}

}  // namespace

Common::Error FileError(const Common::LineTag& tag, Common::ErrorCode code,
                        std::initializer_list<Common::ErrorField> fields) {
  return Common::Error(tag, code, TextOf(code), fields);
}
