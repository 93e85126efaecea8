#include "trelvik/file/posix/posix_iterator.h"

#include <fcntl.h>

#include <cerrno>

#include "platform/file_control.h"
#include "platform/held_entry.h"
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
  const OpenFolder folder = OpenSelf();
  if (!folder) return nullptr;
  DIR* stream = folder.OpenListing();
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

bool posix_dir::stat_iterator::ReadRecord(int folder, const std::string& name) {
  link_text_.clear();
  if (Platform::StatEntry(folder, name, status_) != 0) return false;
  return !S_ISLNK(status_.st_mode) || Platform::ReadLink(folder, name, link_text_) == 0 ||
         errno != ENOENT;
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
  return StatFile() ? ToMilliseconds(Platform::ChangeTime(status_)) : 0;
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
  return StatFile() ? ConvertFileNameFromAscii(link_text_) : Common::String();
}

// --- list_iterator ---

posix_dir::list_iterator::list_iterator(const std::string& folder, DIR* stream)
    : base_(WithTrailingSlash(folder)), stream_(stream) {
  if (lstat(folder.c_str(), &folder_status_) != 0) folder_status_ = {};
  Next();
}

void posix_dir::list_iterator::Next() {
  if (HasError()) return;
  unreadable_ = Common::Success;
  while (ReadName()) {
    if (ReadRecord(dirfd(stream_.get()), name_)) return;
    if (errno == ENOENT) continue;
    const std::string path = base_ + name_;
    unreadable_ = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path.c_str());
    return;
  }
}

bool posix_dir::list_iterator::ReadName() {
  do {
    errno = 0;
    const dirent* entry = readdir(stream_.get());
    if (!entry) {
      // A listing that broke off must not pass for a complete one.
      const Common::ErrorCode code = errno == 0 ? kFileEof : kFileReadError;
      last_error = posix_base_file::ConvertErrorCode(LINE_TAG, code, base_.c_str());
      name_.clear();
      return false;
    }
    name_ = entry->d_name;
  } while (name_ == "." || name_ == "..");
  return true;
}

bool posix_dir::list_iterator::StatFile() {
  if (!HasError() && unreadable_) last_error = unreadable_;
  return !HasError();
}

file_type posix_dir::list_iterator::FileType() {
  const file_type type = stat_iterator::FileType();
  // The device of a link says nothing about the folder behind it.
  if (type != file_type::directory || S_ISLNK(folder_status_.st_mode)) return type;
  const bool is_mounted = status_.st_dev != folder_status_.st_dev ||
                          Platform::IsMountPoint(dirfd(stream_.get()), name_);
  return is_mounted ? file_type::mount_point : type;
}

// --- self_iterator ---

posix_dir::self_iterator::self_iterator(const std::string& path) {
  Read(AT_FDCWD, path);
  name_ = path.ends_with('/') ? "/" : path.substr(path.rfind('/') + 1);
}

posix_dir::self_iterator::self_iterator(std::string name, int held) {
  Read(held, "");
  name_ = std::move(name);
}

void posix_dir::self_iterator::Read(int folder, const std::string& path) {
  has_record_ = ReadRecord(folder, path);
  if (has_record_) return;
  last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path.c_str());
}

void posix_dir::self_iterator::Next() { RefuseAsUnsupported(LINE_TAG); }

bool posix_dir::self_iterator::StatFile() {
  if (!has_record_) RefuseAsUnsupported(LINE_TAG);
  return !HasError();
}
