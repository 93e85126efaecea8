#pragma once

// The errors of module 4. Callers compare these codes, not texts, to learn what happened.

#include <initializer_list>

#include "trelvik/core/error.h"

inline constexpr Common::ErrorCode kFileReadError{0x40001};
inline constexpr Common::ErrorCode kFileEof{0x40002};  // also the regular end of a listing
inline constexpr Common::ErrorCode kFileWriteError{0x40003};
inline constexpr Common::ErrorCode kFileDiskFull{0x40004};
inline constexpr Common::ErrorCode kFileSeekError{0x40005};
inline constexpr Common::ErrorCode kFileOutOfMemory{0x40006};
inline constexpr Common::ErrorCode kFileOpenError{0x40007};
inline constexpr Common::ErrorCode kFileRemoveError{0x40008};
inline constexpr Common::ErrorCode kFileRenameError{0x40009};
inline constexpr Common::ErrorCode kFileCreateError{0x4000A};
inline constexpr Common::ErrorCode kFileNotReady{0x4000B};
inline constexpr Common::ErrorCode kFileReadOnly{0x4000C};
inline constexpr Common::ErrorCode kFileCorrupted{0x4000D};
inline constexpr Common::ErrorCode kFileUnsupported{0x4000E};
inline constexpr Common::ErrorCode kFileCanceled{0x4000F};
inline constexpr Common::ErrorCode kFileDeviceBusy{0x40010};
inline constexpr Common::ErrorCode kFileNotFound{0x40011};
inline constexpr Common::ErrorCode kFileAlreadyExists{0x40013};
inline constexpr Common::ErrorCode kFileAccessDenied{0x40014};
inline constexpr Common::ErrorCode kFileNetworkError{0x40015};
inline constexpr Common::ErrorCode kFileNetworkTimeout{0x40016};
inline constexpr Common::ErrorCode kFileLockError{0x40017};
inline constexpr Common::ErrorCode kFileBackupError{0x40019};
inline constexpr Common::ErrorCode kFileRestoreError{0x4001A};
inline constexpr Common::ErrorCode kFileQuotaViolation{0x4001D};
inline constexpr Common::ErrorCode kFileInvalidUsage{0x4001F};
inline constexpr Common::ErrorCode kFileSecurityWriteError{0x40023};
inline constexpr Common::ErrorCode kFileInvalidPassword{0x4002F};

// The error with one of these codes and the text that belongs to it.
//
//   last_error = FileError(LINE_TAG, kFileReadError).SetCause(source.TakeError());
Common::Error FileError(const Common::LineTag& tag, Common::ErrorCode code,
                        std::initializer_list<Common::ErrorField> fields = {});
