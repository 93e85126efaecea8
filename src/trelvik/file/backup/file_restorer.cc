#include "trelvik/file/backup/file_restorer.h"

#include <sys/stat.h>

#include <utility>

namespace RestoreHelpers {

EasyFileRestorer::~EasyFileRestorer() {
  if (failure_ && type_ && type_ != file_type::directory) entry_.Remove();
}

void EasyFileRestorer::Record(Common::Error error) {
  if (!failure_) failure_ = std::move(error);
}

void EasyFileRestorer::RecordUnlessUnsupported(Common::Error error) {
  if (error.Code() != kFileUnsupported) Record(std::move(error));
}

bool EasyFileRestorer::MayCreate(file_type type) {
  if (type_ && type_ != type) Record(FileError(LINE_TAG, kFileCorrupted));
  return !type_;
}

void EasyFileRestorer::Created(file_type type, Common::Error error) {
  if (!error) type_ = type;
  Record(std::move(error));
}

void EasyFileRestorer::CreateFile() {
  if (MayCreate(file_type::regular)) Created(file_type::regular, entry_.CreateFile());
}

void EasyFileRestorer::CreateDir() {
  if (MayCreate(file_type::directory)) Created(file_type::directory, entry_.CreateDir());
}

void EasyFileRestorer::CreateNode(const posix_identity& identity) {
  if (MayCreate(identity.Type)) Created(identity.Type, entry_.CreateNode(identity));
}

void EasyFileRestorer::CreateSymLink(Common::StringView target) {
  if (!MayCreate(file_type::symbolic_link)) return;
  Created(file_type::symbolic_link, entry_.CreateSymLink(target));
}

void EasyFileRestorer::CheckFolder(uint32_t owner) {
  if (!failure_ && type_ == file_type::directory) Record(entry_.CheckFolder(owner));
}

void EasyFileRestorer::SetDOSAttributes(uint32_t attributes) {
  RecordUnlessUnsupported(entry_.SetDOSAttributes(attributes));
}

void EasyFileRestorer::SetTimes(file_times times) {
  if (times.Modification == 0) times.Modification = times.Creation;
  if (times.Access == 0) times.Access = times.Modification;
  Common::Error error = entry_.SetTimes(times);
  // An open file must take them.
  if (Target()) return Record(std::move(error));
  RecordUnlessUnsupported(std::move(error));
}

void EasyFileRestorer::SetOwnerAndPermissions(const posix_identity& identity) {
  // The owner comes first, since changing it clears the set-id bits.
  Common::Error refusal = entry_.SetOwner(identity.Owner, identity.Group);
  // A program must not come to run as the user who restored it. On a folder, the bits
  // only say whose its new entries are.
  uint32_t withheld = refusal ? kSetIdBits : 0;
  if (identity.Owner == kUnknownAttribute) withheld |= S_ISUID;
  if (identity.Group == kUnknownAttribute) withheld |= S_ISGID;
  if (type_ == file_type::directory) withheld = 0;
  RecordUnlessUnsupported(std::move(refusal));
  if (identity.Permissions == kUnknownAttribute) return;
  RecordUnlessUnsupported(entry_.SetPermissions(identity.Permissions & ~withheld));
}

void EasyFileRestorer::SetUsualPermissions() { Record(entry_.SetUsualPermissions()); }

void EasyFileRestorer::Complete() {
  if (!failure_) Record(entry_.Complete());
}

security_answer EasyFileRestorer::Ask4SecurityWriting(const restore_file_params& params) const {
  if (!params.Callback) return security_answer::ignore;
  return params.Callback->QuerySecurityWrite(
      FileError(LINE_TAG, kFileSecurityWriteError).SetCause(failure_), entry_.Path());
}

}  // namespace RestoreHelpers
