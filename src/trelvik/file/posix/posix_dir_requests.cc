// The requests that a posix_dir answers through IOCTL.

#include <fcntl.h>
#include <sys/stat.h>

#include <cctype>
#include <cerrno>

#include "platform/file_control.h"
#include "platform/volume.h"
#include "trelvik/core/host/file_system_names.h"
#include "trelvik/file/posix/posix_backup.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/posix/posix_restore.h"
#include "trelvik/file/posix/posix_time.h"

void posix_dir::IOCTL(ioctl_argument& request) {
  if (auto* times = request.As<set_entry_times_request>()) {
    SetTimes(*times);
  } else if (auto* get_flags = request.As<get_entry_mac_flags_request>()) {
    GetFlags(*get_flags);
  } else if (auto* set_flags = request.As<set_entry_mac_flags_request>()) {
    SetFlags(*set_flags);
  } else if (auto* file_system = request.As<get_file_system_request>()) {
    GetFileSystem(*file_system);
  } else if (auto* volume = request.As<get_volume_request>()) {
    GetVolume(*volume);
  } else if (auto* backup = request.As<backup_request>()) {
    last_error = PosixBackupFile(*this, backup->Entry, backup->Params);
  } else if (auto* restore = request.As<restore_request>()) {
    last_error = PosixRestoreFile(*this, restore->Name, restore->Params);
  } else {
    rio_dir::IOCTL(request);
  }
}

void posix_dir::SetTimes(const set_entry_times_request& request) {
  const std::string path = GetPath(request.Name);
  struct stat status;
  if (HasError() || !Check(LINE_TAG, lstat(path.c_str(), &status), kFileReadError, path)) return;
  if (S_ISLNK(status.st_mode)) {
    last_error = FileError(LINE_TAG, kFileUnsupported);
  } else if (utimensat(AT_FDCWD, path.c_str(), ToHostTimes(request.Times).data(), 0) != 0) {
    last_error = FileError(LINE_TAG, kFileWriteError);
  }
}

void posix_dir::GetFlags(get_entry_mac_flags_request& request) {
  const std::string path = GetPath(request.Name);
  if (HasError()) return;
  Check(LINE_TAG, Platform::GetFileFlags(path.c_str(), request.Flags), kFileRestoreError, path);
}

void posix_dir::SetFlags(const set_entry_mac_flags_request& request) {
  const std::string path = GetPath(request.Name);
  // Asked first, so that no device is opened.
  uint32_t present = 0;
  if (HasError() ||
      !Check(LINE_TAG, Platform::GetFileFlags(path.c_str(), present), kFileRestoreError, path))
    return;
  const auto entry = Open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK, lock_mode::byte_ranges);
  if (!entry) return;
  const int fd = dynamic_cast<posix_file&>(*entry).Descriptor();
  Check(LINE_TAG, Platform::SetFileFlags(fd, request.Flags), kFileRestoreError, path);
}

void posix_dir::GetFileSystem(get_file_system_request& request) {
  const std::string path = WithTrailingSlash(path_);
  const auto volume = Platform::VolumeOf(path.c_str());
  if (!volume) {
    last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileUnsupported, path.c_str());
    return;
  }
  request.Name = Common::Widen(LinuxEx::MountedFSTypeToString(volume->Type));
  for (char16_t& letter : request.Name) letter = static_cast<char16_t>(std::toupper(letter));
}

void posix_dir::GetVolume(get_volume_request& request) {
  std::string path = path_;
  struct stat status;
  while (stat(WithTrailingSlash(path).c_str(), &status) != 0) {
    if ((errno != ENOENT && errno != ENOTDIR) || path == "/") {
      last_error = FileError(LINE_TAG, kFileUnsupported);
      return;
    }
    GetPosixPath(path, "..");
  }
  request.Path = FullPath();
  request.DeviceMajor = Platform::DeviceMajor(status.st_dev);
  request.DeviceMinor = Platform::DeviceMinor(status.st_dev);
  last_error = Common::Success;
}
