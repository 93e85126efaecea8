#include "trelvik/file/backup/entry_builder.h"

#include "trelvik/file/utils.h"

namespace RestoreHelpers {

Common::String DirEntryBuilder::Path() const {
  return readable_ ? readable_->FullPath() + name_ : name_;
}

Common::Error DirEntryBuilder::CreateFile() {
  // Through a link the data would overwrite a file that nobody has named.
  const file_access_internals access{.FollowsLink = false};
  target_ = dir_.CreateO(name_, lock_mode::whole_file, &access);
  if (Common::Error error = dir_.TakeError()) return error;
  if (!target_) return FileError(LINE_TAG, kFileCreateError);
  MakePrivate();
  return Common::Success;
}

void DirEntryBuilder::MakePrivate() {
  const auto entry = LookAtEntry();
  const uint32_t mode = entry ? entry->UnixPermissions() : kUnknownAttribute;
  if (mode == kUnknownAttribute) return;
  // A refusal is no failure: the file may be another user's, or its file system without modes.
  if (!SetPermissions(kPrivateMode)) former_mode_ = mode & ~kSetIdBits;
}

Common::Error DirEntryBuilder::CreateDir() {
  dir_.CreateDir(name_, nullptr);
  Common::Error error = dir_.TakeError();
  return error.Code() == kFileAlreadyExists && IsFolder() ? Common::Success : error;
}

std::unique_ptr<i_dir::iterator> DirEntryBuilder::LookAtEntry() const {
  if (!readable_) return nullptr;
  auto entry = readable_->GetIterator(name_);
  readable_->TakeError();
  return entry;
}

bool DirEntryBuilder::IsFolder() const {
  if (!readable_) return true;  // There is no way to look.
  const auto entry = LookAtEntry();
  return entry && IsDirectory(entry->FileType());
}

Common::Error DirEntryBuilder::CreateNode(const posix_identity& identity) {
  dir_.CreateDeviceNode(name_, identity.Type, kPrivateMode, identity.DeviceMajor,
                        identity.DeviceMinor);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::CreateSymLink(Common::StringView target) {
  dir_.CreateSymLink(name_, target, file_type::symbolic_link, nullptr);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::SetDOSAttributes(uint32_t attributes) {
  dir_.SetDOSAttributes(name_, attributes);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::SetTimes(const file_times& times) {
  if (target_) {
    set_file_times_request request;
    request.Times = times;
    target_->IOCTL(request);
    return target_->TakeError();
  }
  set_entry_times_request request;
  request.Name = name_;
  request.Times = times;
  dir_.IOCTL(request);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::SetOwner(uint32_t user, uint32_t group) {
  dir_.SetUnixOwner(name_, user, group);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::SetPermissions(uint32_t mode) {
  dir_.SetUnixPermissions(name_, mode);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::SetUsualPermissions() {
  return former_mode_ ? SetPermissions(*former_mode_) : Common::Success;
}

void DirEntryBuilder::SetMacFlags(uint32_t flags) {
  static_cast<void>(target_ ? ::SetMacFlags(*target_, flags) : ::SetMacFlags(dir_, name_, flags));
}

void DirEntryBuilder::Remove() {
  target_.reset();
  dir_.Remove(name_);
  dir_.TakeError();
}

}  // namespace RestoreHelpers
