#include "trelvik/bridge/storage/dir.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "libkiv_io/context.h"
#include "libkiv_io/process.h"
#include "liborvel_client/account.h"
#include "libvornik/remote_api.h"
#include "trelvik/bridge/storage/append_file.h"
#include "trelvik/bridge/storage/dir_iterator.h"
#include "trelvik/bridge/storage/errors.h"
#include "trelvik/bridge/storage/session.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace OrvelStorage::File {
namespace {

using Common::ConvertToUtf8;
using Common::StringView;

std::optional<Common::String> NameOf(entry_ref entry) {
  if (const auto* name = std::get_if<StringView>(&entry)) return Common::String(*name);
  const auto* iterator = std::get_if<dir_iterator*>(&entry);
  if (iterator != nullptr && *iterator != nullptr) return (*iterator)->FileName();
  return std::nullopt;
}

int64_t ToSigned(uint64_t bytes) {
  return static_cast<int64_t>(std::min<uint64_t>(bytes, INT64_MAX));
}

// The back end has no slot for this, so the deadline is ours to set.
int GetSpaceUsage(ar_io_dir* dir, orvel_space_usage& usage) {
  return run_in(*dir->process, [&] {
    const uint32_t timeout = ar_io_orvel_get_dir_timeout(dir)[AR_ORVEL_METADATA];
    if (timeout > 0) kiv_co_ctx_set_timeout_(timeout);
    return orvel_get_space_usage(ar_io_orvel_get_dir_client(dir), &usage);
  });
}

}  // namespace

Dir::Dir(std::shared_ptr<Session> session, ar_io_dir* handle)
    : session_(std::move(session)), handle_(handle, remote_dir_put) {}

std::unique_ptr<dir_iterator> Dir::GetIterator() {
  last_error = Common::Success;
  return std::make_unique<DirIterator>(session_, handle_);
}

std::unique_ptr<dir_iterator> Dir::GetIterator(StringView name) {
  std::unique_ptr<iterator> entries = GetIterator();
  for (; !entries->HasError(); entries->Next()) {
    if (entries->FileName() == name) return entries;
  }
  last_error = entries->last_error.Code() == kFileEof
                   ? FileError(LINE_TAG, kFileNotFound, {{"name", name}})
                   : entries->TakeError();
  return nullptr;
}

std::unique_ptr<dir_iterator> Dir::GetIterator(const file_identifier* /*identifier*/) {
  return Unsupported(LINE_TAG);
}

std::unique_ptr<dir_iterator> Dir::GetSelfIterator() { return Unsupported(LINE_TAG); }

Common::String Dir::FullPath() {
  last_error = Common::Success;
  return Common::ConvertFromUtf8(handle_->path);
}

dir_relation Dir::CompareDir(const i_dir* other) {
  const auto* peer = dynamic_cast<const Dir*>(other);
  if (peer == nullptr || peer->session_ != session_) return dir_relation::unrelated;
  if (peer->handle_->path == handle_->path) return dir_relation::same;
  return handle_->path == "/" ? dir_relation::contains : dir_relation::unrelated;
}

int Dir::CompareIDs(const file_identifier& /*first*/, const file_identifier& /*second*/) {
  Unsupported(LINE_TAG);
  return 0;
}

void Dir::GetDriveSize(int64_t& total, int64_t& free, int64_t& available) {
  orvel_space_usage usage;
  last_error = session_->Call(LINE_TAG, kFileReadError,
                              [&](ar_error*) { return GetSpaceUsage(handle_.get(), usage); });
  if (HasError()) {
    if (last_error.Code() == kFileUnsupported) return;
    last_error = Common::Error(LINE_TAG, kCannotGetDriveSize,
                               TEXT_ORVELSTORAGE_ORVEL_CLIENT_ERR_FAILED_TO_GET_DRIVE_SIZE)
                     .SetCause(last_error.Cause());
    return;
  }
  const int64_t limit = ToSigned(usage.data_hard_limit);
  const int64_t used = ToSigned(usage.data_current);
  total = std::max(limit, used);
  free = total - used;
  available = limit - used;
}

std::unique_ptr<rio_file> Dir::Create(StringView name, lock_mode locks,
                                      const file_access_internals* /*access*/) {
  return OpenFile(name, KIV_O_RDWR | KIV_O_CREAT, locks == lock_mode::whole_file);
}

std::unique_ptr<rio_file> Dir::OpenIO(entry_ref entry, lock_mode locks) {
  return OpenFile(entry, KIV_O_RDWR, locks == lock_mode::whole_file);
}

std::unique_ptr<ro_file> Dir::OpenO(entry_ref entry, lock_mode locks) {
  return OpenIO(entry, locks);
}

ri_file* Dir::DoOpenI(entry_ref entry, lock_mode /*locks*/) {
  return OpenFile(entry, KIV_O_RDONLY, false).release();
}

bool Dir::Refuses(StringView name, Common::ErrorCode failure) {
  if (name.find(u'\0') == StringView::npos) return false;
  last_error = FileError(LINE_TAG, failure);
  return true;
}

std::unique_ptr<rio_file> Dir::OpenFile(entry_ref entry, uint32_t flags, bool exclusive) {
  const std::optional<Common::String> name = NameOf(entry);
  if (!name) return Unsupported(LINE_TAG);
  if (Refuses(*name, kFileOpenError)) return nullptr;
  ar_io_file* handle = nullptr;
  last_error = session_->Call(LINE_TAG, kFileOpenError, [&](ar_error* details) {
    return remote_dir_open_file(handle_.get(), ConvertToUtf8(*name), flags, &handle, details);
  });
  if (HasError()) return nullptr;
  auto file = std::make_unique<AppendFile>(session_, handle);
  if (exclusive) file->LockWholeFile();
  last_error = file->TakeError();
  return HasError() ? nullptr : std::move(file);
}

rio_dir* Dir::DoOpenDir(entry_ref entry) {
  const std::optional<Common::String> name = NameOf(entry);
  if (!name) return Unsupported(LINE_TAG);
  if (Refuses(*name, kFileOpenError)) return nullptr;
  const bool is_itself = name == u".";
  // The service lists a missing directory as empty; only its parent's listing tells.
  if (!is_itself && !GetIterator(*name)) return nullptr;
  const std::string path = is_itself ? handle_->path : ConvertToUtf8(*name);
  ar_io_dir* handle = nullptr;
  last_error = session_->Call(LINE_TAG, kFileOpenError, [&](ar_error* details) {
    return remote_dir_open_dir(handle_.get(), path, &handle, details);
  });
  return HasError() ? nullptr : new Dir(session_, handle);
}

rio_dir* Dir::DoOpenDirOfFile(StringView& /*name*/) { return Unsupported(LINE_TAG); }

void Dir::Remove(StringView name) {
  if (Refuses(name, kFileRemoveError)) return;
  const auto remove = [&](ar_error* details) {
    return remote_dir_unlink_file(handle_.get(), ConvertToUtf8(name), details);
  };
  uint32_t& timeout = ar_io_orvel_get_dir_timeout(handle_.get())[AR_ORVEL_METADATA];
  const uint32_t usual = std::exchange(timeout, session_->TimeoutFor(Session::Work::CleanUp));
  last_error = session_->Call(LINE_TAG, kFileRemoveError, remove, Session::Work::CleanUp);
  timeout = usual;
}

void Dir::Rename(StringView old_name, StringView new_name) {
  if (Refuses(old_name, kFileRenameError) || Refuses(new_name, kFileRenameError)) return;
  last_error = session_->Call(LINE_TAG, kFileRenameError, [&](ar_error* details) {
    return remote_dir_rename_file(handle_.get(), ConvertToUtf8(old_name), ConvertToUtf8(new_name),
                                  details);
  });
}

void Dir::CreateDir(StringView /*name*/, const file_access_internals* /*access*/) {
  Unsupported(LINE_TAG);
}

void Dir::RemoveDir(StringView name) {
  const auto dir = OpenDir(name);
  if (!dir) return;
  const Common::Error end = dir->GetIterator()->TakeError();
  if (end.Code() == kFileEof) return;
  last_error = end ? end : FileError(LINE_TAG, kFileRemoveError);
}

std::nullptr_t Dir::Unsupported(Common::LineTag tag) {
  last_error = FileError(tag, kFileUnsupported);
  return nullptr;
}

}  // namespace OrvelStorage::File
