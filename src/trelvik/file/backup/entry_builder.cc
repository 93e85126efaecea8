#include "trelvik/file/backup/entry_builder.h"

#include <algorithm>

#include "trelvik/file/utils.h"

namespace RestoreHelpers {

bool StaysInside(Common::StringView name) {
  if (name.starts_with(u'/')) return false;
  int depth = 0;
  while (depth >= 0 && !name.empty()) {
    const size_t end = std::min(name.find(u'/'), name.size());
    const Common::StringView component = name.substr(0, end);
    if (component == u"..") {
      --depth;
    } else if (!component.empty() && component != u".") {
      ++depth;
    }
    name.remove_prefix(std::min(end + 1, name.size()));
  }
  return depth >= 0;
}

Common::Error DirEntryBuilder::CheckName() const {
  return StaysInside(name_) ? Common::Success : FileError(LINE_TAG, kFileAccessDenied);
}

Common::String DirEntryBuilder::Path() const {
  return readable_ ? readable_->FullPath() + name_ : name_;
}

Common::Error DirEntryBuilder::CreateFile() {
  if (auto error = CheckName()) return error;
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
  if (auto error = CheckName()) return error;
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
  if (auto error = CheckName()) return error;
  dir_.CreateDeviceNode(name_, identity.Type, kPrivateMode, identity.DeviceMajor,
                        identity.DeviceMinor);
  return dir_.TakeError();
}

Common::Error DirEntryBuilder::CreateSymLink(Common::StringView target) {
  if (auto error = CheckName()) return error;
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
