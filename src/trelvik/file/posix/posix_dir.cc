#include "trelvik/file/posix/posix_dir.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <optional>
#include <thread>

#include "libplinth/file_lock.h"
#include "platform/file_control.h"
#include "platform/missing_locks.h"
#include "platform/trusted_variable.h"
#include "platform/volume.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/os_files.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_iterator.h"
#include "trelvik/file/posix/posix_path.h"

namespace {

constexpr char kApplicationSupportDir[] = "/Library/Application Support";

std::string CurrentDirectory() {
  std::error_code failure;
  const std::filesystem::path path = std::filesystem::current_path(failure);
  return failure ? "/" : path.native();
}

// The variable's bytes when they are an absolute path, else null.
const char* AbsolutePathIn(const char* variable) {
  const char* value = Platform::TrustedVariable(variable);
  return value && value[0] == '/' ? value : nullptr;
}

bool MakeBlocking(int fd) {
  const int flags = fcntl(fd, F_GETFL);
  return flags >= 0 && fcntl(fd, F_SETFL, flags & ~O_NONBLOCK) == 0;
}

std::string_view IdentifiedName(const file_identifier* identifier) {
  const auto* ours = dynamic_cast<const the_identifier*>(identifier);
  return ours ? ours->NativeName() : std::string_view();
}

// The entry's name in the bytes of the operating system; none when it has no such name.
std::optional<std::string> NativeName(entry_ref entry) {
  if (const auto* name = std::get_if<Common::StringView>(&entry)) {
    // The operating system would stop at the zero and act on another entry.
    if (name->find(u'\0') != Common::StringView::npos) return std::nullopt;
    return ConvertFileNameToAscii(*name);
  }
  std::string_view name;
  if (auto* const* iterator = std::get_if<dir_iterator*>(&entry)) {
    const auto* ours = dynamic_cast<posix_dir::stat_iterator*>(*iterator);
    if (ours && !ours->HasError()) name = ours->GetFileName();
  } else {
    name = IdentifiedName(std::get<const file_identifier*>(entry));
  }
  if (name.empty()) return std::nullopt;
  return std::string(name);
}

}  // namespace

std::unique_ptr<rio_dir> OpenOSFiles() {
  // Nothing in here may raise an error: its text would be loaded through this very function.
  static const auto* const start = new std::string(CurrentDirectory());
  return std::make_unique<posix_dir>(*start, posix_dir::kAll);
}

std::string posix_dir::GetPath(entry_ref entry, Common::ErrorCode failure) {
  const std::optional<std::string> name = NativeName(entry);
  if (!name) {
    last_error = FileError(LINE_TAG, failure);
    return {};
  }
  std::string path = path_;
  GetPosixPath(path, *name);
  last_error = Common::Success;
  return path;
}

size_t posix_dir::NamedIn(entry_ref entry, const std::string& path) const {
  const auto* name = std::get_if<Common::StringView>(&entry);
  const std::string named = WithTrailingSlash(path_.substr(0, named_));
  const bool is_below = WithTrailingSlash(path).starts_with(named);
  return is_below && !(name && name->starts_with(u'/')) ? named.size() : path.size();
}

OpenFolder posix_dir::OpenAt(const std::string& path, size_t named, const std::string& wanted,
                             Common::ErrorCode failure) {
  // In most cases there is no link, and one call does it.
  if (OpenFolder direct = OpenFolder::OpenWithoutLinks(path)) return direct;
  std::string refused;
  OpenFolder folder = OpenFolder::Open(path.substr(0, named), &refused);
  if (folder && named < path.size()) {
    folder = folder.OpenBelow(path.substr(named), &refused);
    if (!refused.empty()) refused.insert(0, path, 0, named);
  }
  if (!refused.empty()) {
    last_error = RefusalError(LINE_TAG, kFileAccessDenied, TEXT_FILE_LINK_REFUSED, refused);
  } else {
    Check(LINE_TAG, folder ? 0 : -1, failure, wanted);
  }
  return folder;
}

posix_dir::place posix_dir::Locate(entry_ref entry, Common::ErrorCode failure) {
  place found;
  found.Path = GetPath(entry, failure);
  if (HasError()) return found;
  const size_t start = found.Path.rfind('/') + 1;
  found.Name = start == found.Path.size() ? "." : found.Path.substr(start);
  const std::string around = found.Path.substr(0, start);
  found.Folder = OpenAt(around, NamedIn(entry, around), found.Path, failure);
  return found;
}

OpenFolder posix_dir::OpenSelf() {
  return OpenAt(path_, NamedIn(u".", path_), path_, kFileOpenError);
}

bool posix_dir::Check(const Common::LineTag& tag, int result, Common::ErrorCode default_code,
                      const std::string& path, const char* second_path) {
  if (result == 0) return true;
  last_error = posix_base_file::ConvertErrorCode(tag, default_code, path.c_str(), second_path);
  return false;
}

std::unique_ptr<rio_file> posix_dir::Open(const std::string& path, int flags, lock_mode locks,
                                          uint32_t mode, bool no_cache,
                                          const std::string& known_as) {
  const char* name = known_as.empty() ? path.c_str() : known_as.c_str();
  const bool writes = (flags & O_ACCMODE) != O_RDONLY;
  const bool whole_file = locks == lock_mode::whole_file;
  const bool truncate_later = whole_file && (flags & O_TRUNC) != 0;
  if (writes) Platform::IgnoreFileSizeSignal();
  if (whole_file) {
    flags &= ~O_TRUNC;
    flags |= O_NONBLOCK | (writes ? LinuxEx::kOpenExclusiveLock : LinuxEx::kOpenSharedLock);
  }

  int fd = LinuxExOpen(path.c_str(), flags | O_CLOEXEC, static_cast<int>(mode));
  // Where nobody can lock, a reader goes without. A writer must know that he has the file alone.
  if (fd < 0 && whole_file && !writes && Platform::IsWithoutLocks(errno)) {
    fd = LinuxExOpen(path.c_str(), (flags & ~LinuxEx::kOpenSharedLock) | O_CLOEXEC, 0);
  }
  if (fd < 0) {
    const int number = errno;
    if (number == ENOENT && !Platform::HasPathsOfHeld()) name = path.c_str();  // that is missing
    errno = number;
    last_error = whole_file && (number == EAGAIN || number == EBUSY)
                     ? FileError(LINE_TAG, kFileLockError).AddPosixError(LINE_TAG, number)
                     : posix_base_file::ConvertErrorCode(LINE_TAG, kFileOpenError, name);
    return nullptr;
  }

  auto file = std::make_unique<posix_file>(fd, locks);
  const bool prepared = ((flags & O_NONBLOCK) == 0 || MakeBlocking(fd)) &&
                        (!no_cache || Platform::AvoidCaching(fd) == 0);
  if (prepared && truncate_later) file->Truncate(0);
  if (!prepared || file->HasError()) {
    last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileOpenError, name);
    if (file->HasError()) last_error.SetCause(file->TakeError());
    return nullptr;
  }
  last_error = Common::Success;
  return file;
}

std::unique_ptr<rio_file> posix_dir::OpenHeld(int held, int flags, lock_mode locks,
                                              const std::string& known_as) {
  constexpr auto kPatience = std::chrono::seconds(1);
  const std::string path = Platform::PathOfHeld(held);
  auto end = std::chrono::steady_clock::now() + kPatience;
  while (true) {
    auto file = Open(path, flags | O_NONBLOCK, locks, /*mode=*/0, /*no_cache=*/false, known_as);
    const bool is_held_up = !file && NumberOf(last_error) == EWOULDBLOCK;
    if (!is_held_up || std::chrono::steady_clock::now() > end) return file;
    if (Open(path, (flags & O_ACCMODE) | O_NONBLOCK, lock_mode::byte_ranges)) {
      end = {};  // There is no lease, or no longer, and who has locked the file is not waited for.
    } else {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }
}

std::unique_ptr<rio_file> posix_dir::OpenEntry(entry_ref entry, int flags, lock_mode locks,
                                               uint32_t mode) {
  const std::string path = GetPath(entry);
  return HasError() ? nullptr : Open(path, flags, locks, mode);
}

std::unique_ptr<rio_file> posix_dir::CreateEntry(Common::StringView name, int flags,
                                                 lock_mode locks,
                                                 const file_access_internals* access) {
  const file_access_internals wanted = access ? *access : file_access_internals{};
  if (!wanted.FollowsLink) flags |= O_NOFOLLOW;
  if (wanted.MustBeNew) flags |= O_EXCL;
  auto file = OpenEntry(name, flags | O_CREAT, locks, wanted.UnixMode);
  if (last_error.Code() == kFileOpenError) {
    last_error = FileError(LINE_TAG, kFileCreateError).SetCause(last_error);
  }
  return file;
}

ri_file* posix_dir::DoOpenI(entry_ref entry, lock_mode locks) {
  return OpenEntry(entry, O_RDONLY, locks).release();
}

std::unique_ptr<ro_file> posix_dir::OpenO(entry_ref entry, lock_mode locks) {
  return OpenEntry(entry, O_WRONLY, locks);
}

std::unique_ptr<rio_file> posix_dir::OpenIO(entry_ref entry, lock_mode locks) {
  return OpenEntry(entry, O_RDWR, locks);
}

std::unique_ptr<rio_file> posix_dir::Create(Common::StringView name, lock_mode locks,
                                            const file_access_internals* access) {
  return CreateEntry(name, O_RDWR | O_TRUNC, locks, access);
}

std::unique_ptr<rio_file> posix_dir::OpenOrCreate(Common::StringView name, lock_mode locks,
                                                  const file_access_internals* access) {
  return CreateEntry(name, O_RDWR, locks, access);
}

bool posix_dir::NameLeadsTo(Common::StringView name, const file_object& file) {
  const auto* local = dynamic_cast<const posix_base_file*>(&file);
  const std::string path = GetPath(name);
  if (HasError() || !local) return false;

  struct stat named;
  struct stat opened;
  if (stat(path.c_str(), &named) == 0 && fstat(local->Descriptor(), &opened) == 0) {
    return named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
  }
  if (errno != ENOENT) {
    last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path.c_str());
  }
  return false;
}

rio_dir* posix_dir::DoOpenDir(entry_ref entry) {
  std::string path = GetPath(entry);
  if (HasError()) return nullptr;
  const size_t named = named_ == kAll ? path.size() : NamedIn(entry, path);
  return new posix_dir(std::move(path), named);
}

rio_dir* posix_dir::DoOpenDirOfFile(Common::StringView& name) {
  const size_t slash = name.rfind(u'/');
  if (slash == Common::StringView::npos) return DoOpenDir(u".");
  rio_dir* dir = DoOpenDir(name.substr(0, slash + 1));
  if (dir) name.remove_prefix(slash + 1);
  return dir;
}

rio_dir* posix_dir::DoOpenSpecialDir(file_type folder) {
  switch (folder) {
    case file_type::application_support: {
      const char* redirected = AbsolutePathIn(kApplicationSupportVariable);
      return new posix_dir(redirected ? redirected : kApplicationSupportDir);
    }
    case file_type::home:
    case file_type::profile:
      if (const char* home = AbsolutePathIn("HOME")) return new posix_dir(home);
      last_error = FileError(LINE_TAG, kFileOpenError);
      return nullptr;
    case file_type::temporary:
      return new posix_dir("/tmp");
    case file_type::logs:
      return new posix_dir("/var/log");
    default:
      return rio_dir::DoOpenSpecialDir(folder);
  }
}

Common::String posix_dir::FullPath() { return ConvertFileNameFromAscii(WithTrailingSlash(path_)); }

dir_relation posix_dir::CompareDir(const i_dir* other) {
  const auto* local = dynamic_cast<const posix_dir*>(other);
  if (!local) return dir_relation::unrelated;
  if (local->path_ == path_) return dir_relation::same;
  return local->path_.starts_with(WithTrailingSlash(path_)) ? dir_relation::contains
                                                            : dir_relation::unrelated;
}

int posix_dir::CompareIDs(const file_identifier& first, const file_identifier& second) {
  return IdentifiedName(&first).compare(IdentifiedName(&second));
}

void posix_dir::GetDriveSize(int64_t& total, int64_t& free, int64_t& available) {
  total = free = available = 0;
  const auto volume = Platform::VolumeOf(path_.c_str());
  if (!volume) {
    last_error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path_.c_str());
  } else if (volume->BlockSize == 0) {
    last_error = PosixFileError(LINE_TAG, kFileReadError, path_.c_str());
  } else {
    total = volume->Blocks * volume->BlockSize;
    free = volume->FreeBlocks * volume->BlockSize;
    available = volume->AvailableBlocks * volume->BlockSize;
    last_error = Common::Success;
  }
}
