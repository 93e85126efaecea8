#include "trelvik/file/posix/posix_iterator.h"

#include <unistd.h>

#include <cerrno>
#include <climits>

#include "platform/file_control.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/posix/posix_time.h"

namespace {

constexpr int64_t kStatBlockSize = 512;

file_type TypeOf(mode_t mode) {
  if (S_ISDIR(mode)) return file_type::directory;
  if (S_ISLNK(mode)) return file_type::symbolic_link;
  if (S_ISCHR(mode)) return file_type::character_device;
  if (S_ISBLK(mode)) return file_type::block_device;
  if (S_ISFIFO(mode)) return file_type::fifo;
  if (S_ISSOCK(mode)) return file_type::socket;
  return file_type::regular;
}

}  // namespace

// --- posix_dir ---

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator() {
  DIR* stream = opendir(path_.c_str());
  if (!stream) {
    last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileOpenError, path_.c_str());
    return nullptr;
  }
  last_error = Common::Success;
  return std::make_unique<list_iterator>(path_, stream);
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(Common::StringView name) {
  const std::string path = GetPath(name);
  return HasError() ? nullptr : CreateSelfIterator(path);
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(const file_identifier* identifier) {
  const std::string path = GetPath(identifier);
  return HasError() ? nullptr : CreateSelfIterator(path);
}

std::unique_ptr<i_dir::iterator> posix_dir::GetSelfIterator() { return CreateSelfIterator(path_); }

std::unique_ptr<i_dir::iterator> posix_dir::CreateSelfIterator(const std::string& path) {
  auto entry = std::make_unique<self_iterator>(path);
  last_error = entry->TakeError();
  if (HasError()) return nullptr;
  return entry;
}

// --- stat_iterator ---

bool posix_dir::stat_iterator::DoStat() {
  if (lstat(path_.c_str(), &status_) == 0) return true;
  last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path_.c_str());
  return false;
}

std::unique_ptr<file_identifier> posix_dir::stat_iterator::GetIdentifier() {
  if (name_.empty()) return nullptr;
  return std::make_unique<the_identifier>(FileName(), name_);
}

Common::String posix_dir::stat_iterator::FileName() { return ConvertFileNameFromAscii(name_); }

bool posix_dir::stat_iterator::IsHidden() {
  return HasError() || name_.empty() || name_.starts_with('.');
}

int64_t posix_dir::stat_iterator::Size() { return StatFile() ? status_.st_size : 0; }

int64_t posix_dir::stat_iterator::SizeOnDisk() {
  return StatFile() ? status_.st_blocks * kStatBlockSize : 0;
}

file_type posix_dir::stat_iterator::FileType() {
  return StatFile() ? TypeOf(status_.st_mode) : file_type::regular;
}

int64_t posix_dir::stat_iterator::ModificationTime() {
  return StatFile() ? ToMilliseconds(Platform::ModificationTime(status_)) : 0;
}

int64_t posix_dir::stat_iterator::StatusChangeTime() {
  return StatFile() ? ToMilliseconds(Platform::StatusChangeTime(status_)) : 0;
}

int64_t posix_dir::stat_iterator::AccessTime() {
  return StatFile() ? ToMilliseconds(Platform::AccessTime(status_)) : 0;
}

uint32_t posix_dir::stat_iterator::UnixPermissions() {
  return StatFile() ? status_.st_mode : kUnknownAttribute;
}

uint32_t posix_dir::stat_iterator::OwnerID() {
  return StatFile() ? status_.st_uid : kUnknownAttribute;
}

uint32_t posix_dir::stat_iterator::GroupID() {
  return StatFile() ? status_.st_gid : kUnknownAttribute;
}

uint32_t posix_dir::stat_iterator::HardLinkCount() {
  return StatFile() ? static_cast<uint32_t>(status_.st_nlink) : 1;
}

uint32_t posix_dir::stat_iterator::DeviceMajor() {
  return StatFile() ? Platform::DeviceMajor(status_.st_rdev) : 0;
}

uint32_t posix_dir::stat_iterator::DeviceMinor() {
  return StatFile() ? Platform::DeviceMinor(status_.st_rdev) : 0;
}

uint64_t posix_dir::stat_iterator::InodeId() { return StatFile() ? status_.st_ino : 0; }

Common::String posix_dir::stat_iterator::SymbolicLinkTarget() {
  if (!StatFile() || !S_ISLNK(status_.st_mode)) return {};
  char target[PATH_MAX];
  const ssize_t length = readlink(path_.c_str(), target, sizeof target);
  if (length < 0) return {};
  return ConvertFileNameFromAscii(std::string_view(target, length));
}

// --- list_iterator ---

posix_dir::list_iterator::list_iterator(const std::string& folder, DIR* stream)
    : base_(WithTrailingSlash(folder)), stream_(stream) {
  if (lstat(folder.c_str(), &folder_status_) != 0) folder_status_ = {};
  Next();
}

void posix_dir::list_iterator::Next() {
  if (HasError()) return;
  do {
    errno = 0;
    const dirent* entry = readdir(stream_.get());
    if (!entry) {
      // A listing that broke off must not pass for a complete one.
      const Common::ErrorCode code = errno == 0 ? kFileEof : kFileReadError;
      last_error = posix_base_file::ConvertErrorCode(LINE_TAG, code, base_.c_str());
      name_.clear();
      return;
    }
    name_ = entry->d_name;
  } while (name_ == "." || name_ == "..");
  path_ = base_ + name_;
}

bool posix_dir::list_iterator::StatFile() {
  if (!HasError() && name_.empty()) last_error = FileError(LINE_TAG, kFileReadError);
  return !HasError() && DoStat();
}

file_type posix_dir::list_iterator::FileType() {
  const file_type type = stat_iterator::FileType();
  // The device of a link says nothing about the folder behind it.
  const bool on_other_device =
      status_.st_dev != folder_status_.st_dev && !S_ISLNK(folder_status_.st_mode);
  return type == file_type::directory && on_other_device ? file_type::mount_point : type;
}

// --- self_iterator ---

posix_dir::self_iterator::self_iterator(const std::string& path) {
  path_ = path;
  name_ = path.ends_with('/') ? "/" : path.substr(path.rfind('/') + 1);
  has_status_ = DoStat();
}

void posix_dir::self_iterator::Next() { RefuseAsUnsupported(LINE_TAG); }

bool posix_dir::self_iterator::StatFile() {
  if (!has_status_) RefuseAsUnsupported(LINE_TAG);
  return !HasError();
}
