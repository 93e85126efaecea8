#include "trelvik/file/posix/posix_entry_builder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <random>
#include <vector>

#include "libplinth/file_lock.h"
#include "platform/access_lists.h"
#include "platform/extended_attributes.h"
#include "platform/file_control.h"
#include "platform/other_users.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/posix/node_kind.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/posix/posix_time.h"

using RestoreHelpers::kPrivateMode;
using RestoreHelpers::kSetIdBits;

namespace {

constexpr mode_t kUsualDirMode = 0755;
constexpr uint32_t kFixingFlags = 0x20000 | 0x40000;  // immutable and append-only

// Nobody can guess it and lie in wait for the new file.
std::string TemporaryName() {
  std::random_device source;
  return ".restore-" + std::to_string(source()) + '-' + std::to_string(source());
}

bool IsForbidden(const Common::Error& error) {
  return NumberOf(error) == EACCES || NumberOf(error) == EPERM;
}

Common::Error AsCreateError(Common::Error error) {
  if (error.Code() != kFileOpenError) return error;
  return FileError(LINE_TAG, kFileCreateError).SetCause(error);
}

}  // namespace

PosixEntryBuilder::PosixEntryBuilder(posix_dir& dir, Common::StringView name)
    : dir_(dir), shown_path_(dir.FullPath() + Common::String(name)) {
  posix_dir::place found = dir.Locate(name);
  unopened_ = dir.TakeError();
  folder_ = std::move(found.Folder);
  name_ = std::move(found.Name);
  path_ = std::move(found.Path);
  if (unopened_ || RestoreHelpers::StaysInside(name)) return;
  errno = EACCES;  // The name may come from an archive that somebody has forged.
  unopened_ = ErrorOf(LINE_TAG, kFileOpenError);
}

Common::Error PosixEntryBuilder::ErrorOf(const Common::LineTag& tag, Common::ErrorCode default_code,
                                         const char* detail) const {
  return posix_base_file::ConvertErrorCode(tag, default_code, path_.c_str(), detail);
}

// --- Files ---

Common::Error PosixEntryBuilder::CreateFile() {
  if (unopened_) return AsCreateError(unopened_);
  if (auto error = OpenOld()) return AsCreateError(error);
  if (old_status_ && !MayReplaceOld()) return OverwriteOld();
  const Common::Error error = CreateNew();
  return old_status_ && IsForbidden(error) ? OverwriteOld() : AsCreateError(error);
}

Common::Error PosixEntryBuilder::OpenOld() {
  held_old_ = folder_.Hold(name_);
  struct stat status;
  if (!held_old_ || fstat(held_old_.Get(), &status) != 0) {
    return errno == ENOENT ? Common::Success : ErrorOf(LINE_TAG, kFileOpenError);
  }
  if (!S_ISREG(status.st_mode)) {
    errno = S_ISLNK(status.st_mode) ? ELOOP : S_ISDIR(status.st_mode) ? EISDIR : EINVAL;
    return ErrorOf(LINE_TAG, kFileOpenError);
  }
  old_status_ = status;
  inherits_from_old_ = Platform::MayTake(folder_.Descriptor(), status);
  const auto open_old = [&](int flags) {
    auto file = dir_.OpenHeld(held_old_.Get(), flags, lock_mode::whole_file, path_);
    old_.reset(dynamic_cast<posix_file*>(file.release()));
  };
  open_old(O_RDWR);
  unwritable_ = dir_.TakeError();
  const int refusal = NumberOf(unwritable_);
  // Only a share refuses that to root, and what root makes there may have another owner.
  const bool is_own = geteuid() == 0 ? inherits_from_old_ : status.st_uid == geteuid();
  if (!(is_own && refusal == EACCES) && refusal != ETXTBSY) return unwritable_;
  // Read-only for its owner, or a program that is running: it can be replaced all the same.
  open_old(O_RDONLY | LinuxEx::kOpenExclusiveLock);
  Common::Error unlocked = dir_.TakeError();
  const int reason = NumberOf(unlocked);
  // EBADF: NFS locks only what is open for writing.
  return reason == EACCES || reason == EBADF ? Common::Success : unlocked;
}

// What a rename would refuse only after all the data has been written.
bool PosixEntryBuilder::MayReplaceOld() const {
  uint32_t flags = 0;
  if (Platform::GetFileFlags(folder_.Descriptor(), flags) == 0 && (flags & kFixingFlags) != 0) {
    return false;
  }
  struct stat folder;
  const uid_t user = geteuid();
  const bool others_stay = fstat(folder_.Descriptor(), &folder) == 0 && user != 0 &&
                           (folder.st_mode & S_ISVTX) != 0 && folder.st_uid != user;
  return !(others_stay && old_status_->st_uid != user) &&
         !Platform::IsMountPoint(folder_.Descriptor(), name_);
}

std::unique_ptr<posix_file> PosixEntryBuilder::OpenNew(uint32_t mode, std::string& name) {
  const auto open_new = [&](const std::string& path, int flags) {
    auto file = dir_.Open(path, O_RDWR | flags, lock_mode::whole_file, mode, /*no_cache=*/false,
                          /*known_as=*/path_);
    return std::unique_ptr<posix_file>(dynamic_cast<posix_file*>(file.release()));
  };
  name.clear();
  if (auto file = open_new(folder_.PathOf("."), O_TMPFILE)) return file;
  name = TemporaryName();
  auto file = open_new(folder_.PathOf(name), O_CREAT | O_EXCL);
  if (file || NumberOf(dir_.last_error) != EACCES) return file;
  // On a share, fs.protected_regular refuses root what it has just made, as another's.
  const Common::Error refusal = dir_.TakeError();
  file = open_new(folder_.PathOf(name), O_NOFOLLOW);
  if (!file) dir_.last_error = refusal;
  return file;
}

Common::Error PosixEntryBuilder::CreateNew() {
  std::string name;
  new_ = OpenNew(kPrivateMode, name);
  if (!new_) return dir_.TakeError();
  made_name_ = name;
  target_ = new_.get();
  // The lists that it inherits from the folder would take part in what its mode means.
  static_cast<void>(Platform::RemoveAccessLists(target_->Descriptor()));
  if (inherits_from_old_) TakeAttributesOfOld();
  return Common::Success;
}

void PosixEntryBuilder::TakeAttributesOfOld() {
  std::vector<std::string> names;
  static_cast<void>(Platform::ListAttributes(held_old_.Get(), names));
  for (const std::string& name : names) {
    std::string value;
    if (!Platform::IsBoundToOwnerAndMode(name) &&
        Platform::GetAttribute(held_old_.Get(), name, value) == 0) {
      Platform::SetAttribute(target_->Descriptor(), name, value);
    }
  }
  uint32_t flags = 0;
  if (Platform::GetFileFlags(held_old_.Get(), flags) == 0 && (flags & ~kFixingFlags) != 0) {
    Platform::SetFileFlags(target_->Descriptor(), flags & ~kFixingFlags);
  }
}

Common::Error PosixEntryBuilder::OverwriteOld() {
  if (unwritable_) return AsCreateError(unwritable_);
  if (!inherits_from_old_) {
    return RefusalError(LINE_TAG, kFileAccessDenied, TEXT_FILE_ANOTHER_USERS, path_);
  }
  target_ = old_.get();
  target_->Truncate(0);
  if (target_->HasError()) return AsCreateError(target_->TakeError());
  // A refusal is no failure: the file may be another user's, or its file system without modes.
  if (!SetPermissions(kPrivateMode)) former_mode_ = old_status_->st_mode & ~kSetIdBits;
  return Common::Success;
}

uint32_t PosixEntryBuilder::PlainModeOf(int entry) {
  struct stat status;
  if (fstat(entry, &status) != 0) return kPrivateMode;
  std::string list;
  const bool has_list = Platform::GetAttribute(entry, Platform::kAccessListName, list) == 0;
  return status.st_mode & ~kSetIdBits & (has_list ? Platform::ModeBitsWithoutList(list) : ~0u);
}

Common::Error PosixEntryBuilder::SetUsualPermissions() {
  if (!target_) return Common::Success;
  if (target_ == old_.get()) {
    return former_mode_ ? SetPermissions(*former_mode_) : Common::Success;
  }
  if (inherits_from_old_) {
    // Nothing is known about the owner either, or nothing that can be set: the file stays his.
    uint32_t mode = PlainModeOf(held_old_.Get());
    if (Platform::SetOwner(Descriptor(), old_status_->st_uid, old_status_->st_gid) != 0 &&
        Platform::SetOwner(Descriptor(), -1, old_status_->st_gid) != 0) {
      mode &= ~S_IRWXG;
    }
    return SetPermissions(mode);
  }
  // Only a file that is made without a mode of its own tells what the folder and the umask allow.
  std::string name;
  const auto usual = OpenNew(file_access_internals::kDefaultFileMode, name);
  if (!usual) return dir_.TakeError();
  if (!name.empty()) folder_.Remove(name);
  return SetPermissions(PlainModeOf(usual->Descriptor()));
}

Common::Error PosixEntryBuilder::Complete() {
  if (target_ && target_ == new_.get() && GiveNewItsName() != 0) {
    return ErrorOf(LINE_TAG, kFileCreateError);
  }
  made_name_.clear();
  is_complete_ = true;
  return Common::Success;
}

int PosixEntryBuilder::GiveNewItsName() {
  if (made_name_.empty()) {
    // A link replaces nothing.
    const std::string name = old_status_ ? TemporaryName() : name_;
    if (Platform::LinkNameless(new_->Descriptor(), folder_.Descriptor(), name) != 0) return -1;
    if (!old_status_) return 0;
    made_name_ = name;
  }
  return old_status_ ? folder_.Rename(made_name_, name_)
                     : Platform::RenameToNewName(folder_.Descriptor(), made_name_, name_);
}

// --- All others ---

Common::Error PosixEntryBuilder::CreateDir() {
  if (unopened_) return unopened_;
  const int result = mkdirat(folder_.Descriptor(), name_.c_str(), kUsualDirMode);
  if (result != 0 && errno != EEXIST) return ErrorOf(LINE_TAG, kFileCreateError);
  is_new_folder_ = result == 0;
  std::string refused;
  const bool is_top = path_ == dir_.GetPath(u".");
  OpenFolder folder = is_top ? dir_.OpenSelf() : folder_.OpenBelow(name_, &refused);
  made_ = Platform::OpenIfFolder(folder.Release());
  if (made_) return Common::Success;
  if (is_top) return dir_.TakeError();
  if (!refused.empty()) {
    return RefusalError(LINE_TAG, kFileAccessDenied, TEXT_FILE_LINK_REFUSED, path_);
  }
  errno = EEXIST;
  return ErrorOf(LINE_TAG, kFileCreateError);
}

Common::Error PosixEntryBuilder::CheckFolder(uint32_t owner) {
  struct stat folder;
  if (fstat(made_.Get(), &folder) != 0) return ErrorOf(LINE_TAG, kFileCreateError);
  if (is_new_folder_ || Platform::MayTake(folder_.Descriptor(), folder, owner)) {
    return Common::Success;
  }
  if (errno != EACCES) return ErrorOf(LINE_TAG, kFileCreateError);
  return RefusalError(LINE_TAG, kFileAlreadyExists, TEXT_FILE_ANOTHER_USERS, path_);
}

Common::Error PosixEntryBuilder::CreateNode(const posix_identity& identity) {
  if (unopened_) return unopened_;
  const mode_t kind = *NodeKind(identity.Type);
  const dev_t device = IsDevice(identity.Type)
                           ? Platform::MakeDevice(identity.DeviceMajor, identity.DeviceMinor)
                           : 0;
  if (mknodat(folder_.Descriptor(), name_.c_str(), kind | kPrivateMode, device) != 0) {
    return ErrorOf(LINE_TAG, kFileCreateError);
  }
  return Hold(kind, device);
}

Common::Error PosixEntryBuilder::CreateSymLink(Common::StringView target) {
  if (unopened_) return unopened_;
  const std::string text = ConvertFileNameToAscii(target);
  if (symlinkat(text.c_str(), folder_.Descriptor(), name_.c_str()) != 0) {
    return ErrorOf(LINE_TAG, kFileCreateError, text.c_str());
  }
  return Hold(S_IFLNK);
}

Common::Error PosixEntryBuilder::Hold(mode_t kind, dev_t device) {
  made_ = folder_.Hold(name_);
  struct stat status;
  if (!made_ || fstat(made_.Get(), &status) != 0) return ErrorOf(LINE_TAG, kFileCreateError);
  if ((status.st_mode & S_IFMT) != kind || status.st_rdev != device) {
    errno = EEXIST;  // Somebody has put an entry of his own in its place.
    return ErrorOf(LINE_TAG, kFileCreateError);
  }
  made_name_ = name_;
  return Common::Success;
}

// --- What is known about it ---

Common::Error PosixEntryBuilder::SetDOSAttributes(uint32_t) {
  return FileError(LINE_TAG, kFileUnsupported);
}

Common::Error PosixEntryBuilder::SetTimes(const file_times& times) {
  if (Platform::SetTimes(Descriptor(), ToHostTimes(times)) == 0) return Common::Success;
  return ErrorOf(LINE_TAG, kFileWriteError);
}

Common::Error PosixEntryBuilder::SetOwner(uint32_t user, uint32_t group) {
  // A new file stands for the old one, whose owner stays where another is unknown or refused.
  const bool replaces = target_ == new_.get() && inherits_from_old_;
  if (replaces && user == kUnknownAttribute) user = old_status_->st_uid;
  if (replaces && group == kUnknownAttribute) group = old_status_->st_gid;
  if (Platform::SetOwner(Descriptor(), user, group) == 0) return Common::Success;
  const Common::Error refusal = ErrorOf(LINE_TAG, kFileAccessDenied);
  // Who may not give it to its owner may still give it to a group of his own.
  if (Platform::SetOwner(Descriptor(), -1, group) != 0 && replaces) {
    static_cast<void>(Platform::SetOwner(Descriptor(), -1, old_status_->st_gid));
  }
  return refusal;
}

Common::Error PosixEntryBuilder::SetPermissions(uint32_t mode) {
  if (Platform::SetMode(Descriptor(), mode & ALLPERMS) == 0) return Common::Success;
  return ErrorOf(LINE_TAG, kFileAccessDenied);
}

void PosixEntryBuilder::SetMacFlags(uint32_t flags) {
  // What is to be removed must stay removable.
  const bool may_be_removed = !is_complete_ && (new_ || !made_name_.empty());
  if (!may_be_removed) static_cast<void>(Platform::SetFileFlags(Descriptor(), flags));
}

void PosixEntryBuilder::Remove() {
  if (!made_name_.empty()) folder_.Remove(made_name_);
  made_name_.clear();
}
