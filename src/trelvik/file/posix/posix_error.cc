// How a failed call of the operating system becomes a file error.

#include <cerrno>

#include "trelvik/file/posix/posix_file.h"

namespace {

Common::ErrorCode CodeOf(int number, Common::ErrorCode default_code) {
  switch (number) {
    case EPERM:
    case EACCES:
    case ETXTBSY:
      // Some systems answer a lock that is held with EACCES.
      return default_code == kFileLockError ? kFileLockError : kFileAccessDenied;
    case ENOENT:
      return kFileNotFound;
    case ENOMEM:
      return kFileOutOfMemory;
    case EBUSY:
    case ENODEV:
      return kFileNotReady;
    case EEXIST:
      return kFileAlreadyExists;
    case ENOSPC:
      return kFileDiskFull;
    case EROFS:
      return kFileReadOnly;
    default:
      // These two are one number on some systems.
      for (const int unsupported : {ENOTSUP, EOPNOTSUPP}) {
        if (number == unsupported) return kFileUnsupported;
      }
      return default_code;
  }
}

Common::Error PosixTwoFilesError(const Common::LineTag& tag, Common::ErrorCode code,
                                 const char* path1, const char* path2) {
  return FileError(tag, code, {{"path1", path1}, {"path2", path2}});
}

}  // namespace

Common::Error PosixFileError(const Common::LineTag& tag, Common::ErrorCode code, const char* path) {
  return FileError(tag, code, {{"path", path}});
}

Common::Error RefusalError(const Common::LineTag& tag, Common::ErrorCode code,
                           Common::ErrorText text, const std::string& path) {
  return Common::Error(tag, code, text, {{"path", path.c_str()}}).AddPosixError(tag, EACCES);
}

int NumberOf(const Common::Error& error) {
  const Common::Error cause = error.Find(Common::kPosixError);
  return cause ? static_cast<int>(cause.Head()->GetNumber("code")) : 0;
}

Common::Error posix_base_file::ConvertErrorCode(const Common::LineTag& tag,
                                                Common::ErrorCode default_code, const char* path1,
                                                const char* path2) {
  const int number = errno;
  const Common::ErrorCode code = CodeOf(number, default_code);
  Common::Error error = !path1   ? FileError(tag, code)
                        : !path2 ? PosixFileError(tag, code, path1)
                                 : PosixTwoFilesError(tag, code, path1, path2);
  error.AddPosixError(tag, number);
  errno = number;
  return error;
}
