#include "trelvik/config/registry/file_accessor.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "platform/access_lists.h"
#include "platform/extended_attributes.h"
#include "platform/missing_locks.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/threads/thread.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/utils.h"

namespace Common::Registry {
namespace {

constexpr StringView tmpSuffix = u".tmp";
constexpr StringView kDamagedSuffix = u".damaged";
constexpr file_access_internals kOwnerOnly{.UnixMode = S_IRUSR | S_IWUSR, .FollowsLink = false};

// Each lost attempt means that somebody else is at work on a file. The limit is for a file system
// on which a file never looks the same twice.
constexpr int kMaxLockAttempts = 10000;
constexpr uint32_t kLockPauseMs = 1;
// The host takes the locks of a killed saver back one after the other.
constexpr int kTemporaryLockAttempts = 1000;

void LockFirstByte(ri_file& file) { file.LockShared(0, 1, /*wait=*/true); }
void LockFirstByte(rio_file& file) { file.LockExclusive(0, 1, /*wait=*/true); }

// Unlike a folder's iterators, this follows symbolic links.
bool Describe(StringView path, struct stat& status) {
  return stat(ConvertToUtf8(path).c_str(), &status) == 0;
}

Error Unless(ErrorCode harmless, Error error) { return error.Code() == harmless ? Success : error; }

int ErrnoOf(const Error& error) {
  const Error cause = error.Find(kPosixError);
  return cause ? static_cast<int>(cause.Head()->GetNumber("code")) : 0;
}

// The host looks for deadlocks between processes, not threads: two processes that each hold a lock
// in one thread and wait for the other's in a second look like one. It is none, because a thread
// never waits for a registry file while it holds another.
bool IsSeemingDeadlock(const Error& error) { return ErrnoOf(error) == EDEADLK; }

// A save must not run into another, but whoever reads can go without the lock.
bool MayBeIgnored(const Error& error, const ri_file&) {
  return Platform::IsWithoutLocks(ErrnoOf(error));
}
bool MayBeIgnored(const Error&, const rio_file&) { return false; }

}  // namespace

// A save replaces the file, so one who waited for its lock may hold a file that is no longer there.
template <typename File, typename Open>
Error FileAccessor::OpenLocked(std::unique_ptr<File>& file, Open open) {
  // Opening a FIFO would wait for ever, and a device may never end.
  struct stat status = {};
  if (Describe(Path(), status) && !S_ISREG(status.st_mode)) {
    return FileError(LINE_TAG, kFileUnsupported);
  }
  for (int attempt = 0; attempt < kMaxLockAttempts; ++attempt) {
    std::unique_ptr<File> opened = open();
    if (!opened) return folder_->TakeError();
    LockFirstByte(*opened);
    const Error refusal = Unless(kFileUnsupported, opened->TakeError());
    if (IsSeemingDeadlock(refusal)) {
      Sleep(kLockPauseMs);
      continue;
    }
    if (refusal && !MayBeIgnored(refusal, *opened)) return refusal;
    if (folder_->NameLeadsTo(name_, *opened)) {
      file = std::move(opened);
      return Success;
    }
    if (Error error = Unless(kFileNotFound, folder_->TakeError())) return error;
  }
  return FileError(LINE_TAG, kFileLockError);
}

Error FileAccessor::OpenI(std::unique_ptr<ri_file>& file) {
  return OpenLocked(file, [&] { return folder_->OpenI(name_, lock_mode::byte_ranges); });
}

Error FileAccessor::OpenIO(std::unique_ptr<rio_file>& file) {
  created_temporary_ = false;
  return OpenLocked(file, [&] {
    std::unique_ptr<rio_file> opened = folder_->OpenIO(name_, lock_mode::byte_ranges);
    created_file_ = !opened && folder_->last_error.Code() == kFileNotFound;
    // Somebody else may create and fill it first, so this must not truncate.
    if (created_file_) opened = folder_->OpenOrCreate(name_, lock_mode::byte_ranges, nullptr);
    return opened;
  });
}

Error FileAccessor::Remove() {
  // What cannot be opened is removed without the lock.
  std::unique_ptr<ri_file> locked;
  OpenI(locked);
  folder_->Remove(name_);
  return folder_->TakeError();
}

Error FileAccessor::TmpOpenO(std::unique_ptr<ro_file>& temporary) {
  std::unique_ptr<ro_file> created;
  for (int attempt = 1;; ++attempt) {
    created = folder_->CreateO(TmpName(), lock_mode::whole_file, &kOwnerOnly);
    if (created) break;
    Error error = folder_->TakeError();
    if (error.Code() != kFileLockError || attempt == kTemporaryLockAttempts) return error;
    Sleep(kLockPauseMs);
  }
  created_temporary_ = true;
  if (Error error = CopyAccessRights(TmpName())) return error;
  temporary = std::move(created);
  return Success;
}

Error FileAccessor::CopyAccessRights(const String& target_name) {
  const std::string target = ConvertToUtf8(folder_->FullPath() + target_name);
  struct stat status = {};
  if (!Describe(Path(), status) || Platform::RemoveAccessLists(target.c_str()) != 0) {
    const int number = errno;
    return FileError(LINE_TAG, kFileReadError).AddPosixError(LINE_TAG, number);
  }
  // Who may not give a file away may still be a member of its group.
  folder_->SetUnixOwner(target_name, status.st_uid, status.st_gid);
  if (folder_->TakeError()) {
    folder_->SetUnixOwner(target_name, static_cast<uid_t>(-1), status.st_gid);
  }

  std::error_code gone;
  const std::string file = std::filesystem::canonical(ConvertToUtf8(Path()), gone);
  std::string list;
  if (Platform::GetAttribute(file.c_str(), Platform::kAccessListName, list) == 0) {
    // The list brings its mode along.
    if (Platform::SetAttribute(target.c_str(), Platform::kAccessListName, list) == 0)
      return Success;
    status.st_mode &= Platform::ModeBitsWithoutList(list);
  }
  folder_->SetUnixPermissions(target_name, status.st_mode & ACCESSPERMS);
  return folder_->TakeError();
}

// A link needs no room on the disk and keeps the access rights. Not every file system has links.
Error FileAccessor::KeepAside(rio_file& file) {
  const String first_choice = String(name_).append(kDamagedSuffix);
  for (uint64_t number = 1;; ++number) {
    const String new_name = number == 1 ? first_choice : first_choice + u'.' + ToString(number);
    folder_->CreateHardLink(new_name, name_);
    Error error = folder_->TakeError();
    if (error && error.Code() != kFileAlreadyExists) error = CopyTo(new_name, file);
    if (error.Code() != kFileAlreadyExists) return error;
  }
}

Error FileAccessor::CopyTo(const String& new_name, rio_file& file) {
  constexpr file_access_internals kNew{
      .UnixMode = kOwnerOnly.UnixMode, .FollowsLink = false, .MustBeNew = true};
  const std::unique_ptr<ro_file> copy = folder_->CreateO(new_name, lock_mode::byte_ranges, &kNew);
  if (!copy) return folder_->TakeError();
  file.Rewind();
  Error error = SimpleCopyFile(&file, copy.get());
  if (!error) copy->Flush();
  if (!error) error = copy->TakeError();
  if (!error) error = CopyAccessRights(new_name);
  if (error) folder_->Remove(new_name);
  return error;
}

Error FileAccessor::TmpRename() {
  folder_->Rename(TmpName(), name_);
  return folder_->TakeError();
}

void FileAccessor::Abandon(rio_file& file) {
  if (created_temporary_) folder_->Remove(TmpName());
  if (created_file_ && file.Size() == 0 && !file.HasError()) folder_->Remove(name_);
}

String FileAccessor::TmpName() const { return String(name_).append(tmpSuffix); }

}  // namespace Common::Registry
