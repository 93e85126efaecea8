#include "trelvik/file/backup/file_restorer.h"

#include <sys/stat.h>

#include <utility>

#include "trelvik/file/utils.h"

namespace RestoreHelpers {
namespace {

constexpr uint32_t kPrivateMode = 0600;
constexpr uint32_t kSetIdBits = S_ISUID | S_ISGID;

}  // namespace

EasyFileRestorer::~EasyFileRestorer() {
  target_.reset();
  if (!failure_ || !type_ || type_ == file_type::directory) return;
  dir_.Remove(name_);
  dir_.TakeError();
}

void EasyFileRestorer::Record(Common::Error error) {
  if (!failure_) failure_ = std::move(error);
}

bool EasyFileRestorer::MayCreate(file_type type) {
  if (type_ && type_ != type) Record(FileError(LINE_TAG, kFileCorrupted));
  return !type_;
}

bool EasyFileRestorer::ProceedError(Common::ErrorCode tolerated) {
  Common::Error error = dir_.TakeError();
  if (!error || error.Code() == tolerated) return true;
  Record(std::move(error));
  return false;
}

void EasyFileRestorer::CreateFile() {
  if (!MayCreate(file_type::regular)) return;
  // Through a link the data would overwrite a file that nobody has named.
  const file_access_internals access{.FollowsLink = false};
  target_ = dir_.CreateO(name_, lock_mode::whole_file, &access);
  if (!ProceedError()) return;
  if (!target_) return Record(FileError(LINE_TAG, kFileCreateError));
  type_ = file_type::regular;
  MakePrivate();
}

void EasyFileRestorer::MakePrivate() {
  const auto entry = LookAtEntry();
  const uint32_t mode = entry ? entry->UnixPermissions() : kUnknownAttribute;
  if (mode == kUnknownAttribute) return;
  // A refusal is no failure: the file may be another user's, or its file system without modes.
  dir_.SetUnixPermissions(name_, kPrivateMode);
  if (!dir_.TakeError()) former_mode_ = mode & ~kSetIdBits;
}

void EasyFileRestorer::ReturnToFormerMode() {
  if (!former_mode_) return;
  dir_.SetUnixPermissions(name_, *former_mode_);
  ProceedError();
}

void EasyFileRestorer::CreateDir() {
  if (!MayCreate(file_type::directory)) return;
  dir_.CreateDir(name_, nullptr);
  Common::Error error = dir_.TakeError();
  if (!error || (error.Code() == kFileAlreadyExists && IsFolder())) {
    type_ = file_type::directory;
  } else {
    Record(std::move(error));
  }
}

std::unique_ptr<i_dir::iterator> EasyFileRestorer::LookAtEntry() const {
  if (!readable_) return nullptr;
  auto entry = readable_->GetIterator(name_);
  readable_->TakeError();
  return entry;
}

bool EasyFileRestorer::IsFolder() const {
  if (!readable_) return true;  // There is no way to look.
  const auto entry = LookAtEntry();
  return entry && IsDirectory(entry->FileType());
}

void EasyFileRestorer::CreateNode(const posix_identity& identity) {
  if (!MayCreate(identity.Type)) return;
  dir_.CreateDeviceNode(name_, identity.Type, kPrivateMode, identity.DeviceMajor,
                        identity.DeviceMinor);
  if (ProceedError()) type_ = identity.Type;
}

void EasyFileRestorer::CreateSymLink(Common::StringView target) {
  if (!MayCreate(file_type::symbolic_link)) return;
  dir_.CreateSymLink(name_, target, file_type::symbolic_link, nullptr);
  if (ProceedError()) type_ = file_type::symbolic_link;
}

void EasyFileRestorer::SetDOSAttributes(uint32_t attributes) {
  dir_.SetDOSAttributes(name_, attributes);
  ProceedError(kFileUnsupported);
}

void EasyFileRestorer::SetTimes(file_times times) {
  if (times.Modification == 0) times.Modification = times.Creation;
  if (times.Access == 0) times.Access = times.Modification;
  if (target_) {
    set_file_times_request request;
    request.Times = times;
    target_->IOCTL(request);
    Record(target_->TakeError());
  } else {
    set_entry_times_request request;
    request.Name = name_;
    request.Times = times;
    dir_.IOCTL(request);
    ProceedError(kFileUnsupported);
  }
}

void EasyFileRestorer::SetOwnerAndPermissions(const posix_identity& identity) {
  // The owner comes first, since changing it clears the set-id bits.
  dir_.SetUnixOwner(name_, identity.Owner, identity.Group);
  const bool owner_refused = dir_.HasError();
  ProceedError(kFileUnsupported);
  if (identity.Permissions == kUnknownAttribute) return;

  // A program must not come to run as the user who restored it.
  const uint32_t withheld = owner_refused ? kSetIdBits : 0;
  dir_.SetUnixPermissions(name_, identity.Permissions & ~withheld);
  ProceedError(kFileUnsupported);
}

void EasyFileRestorer::SetMacFlags(uint32_t flags) {
  static_cast<void>(target_ ? ::SetMacFlags(*target_, flags) : ::SetMacFlags(dir_, name_, flags));
}

security_answer EasyFileRestorer::Ask4SecurityWriting(const restore_file_params& params) const {
  if (!params.Callback) return security_answer::ignore;
  const Common::String path = readable_ ? readable_->FullPath() + name_ : name_;
  return params.Callback->QuerySecurityWrite(
      FileError(LINE_TAG, kFileSecurityWriteError).SetCause(failure_), path);
}

}  // namespace RestoreHelpers
