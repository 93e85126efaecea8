#include "trelvik/file/backup/restore_processor.h"

#include <limits>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/file/backup/restore_data.h"

namespace RestoreHelpers {

Common::Error CommonRestoreChunkProcessor::DoRestore(const restore_file_params& params) {
  if (!params.Source) return FileError(LINE_TAG, kFileInvalidUsage);
  ProcessChunks(params);
  if (!restorer_.Failure() && !restorer_.Exists()) restorer_.CreateFile();
  restorer_.CheckFolder(identity_ && identity_->HasAccess ? identity_->Owner : kUnknownAttribute);
  if (!restorer_.Failure()) ApplyAttributes(params);
  return restorer_.Failure();
}

void CommonRestoreChunkProcessor::ProcessChunks(const restore_file_params& params) {
  while (!restorer_.Failure()) {
    if (auto error = CheckCanceled(params.Callback)) return restorer_.Record(error);
    chunk_type type{};
    const auto chunk = params.Source->FetchChunk(type);
    if (!chunk) return;
    // A source that has failed must be heard even through a chunk that would be skipped.
    restorer_.Record(chunk->HasError() ? chunk->TakeError() : ProcessChunk(type, *chunk, params));
  }
}

Common::Error CommonRestoreChunkProcessor::ProcessChunk(chunk_type type, i_file& chunk,
                                                        const restore_file_params& params) {
  switch (type) {
    case chunk_type::dos_attributes:
      return RestoreDosAttributes(chunk);
    case chunk_type::windows_streams:
    case chunk_type::data:
      return RestoreData(type, chunk, params.Callback);
    case chunk_type::unrepresentable:
      return restorer_.Exists() ? Common::Success : FileError(LINE_TAG, kFileUnsupported);
    case chunk_type::times:
      if ((params.Flags & restore_file_params::kWithoutTimes) != 0) return Common::Success;
      return ReadTimes(chunk, times_);
    case chunk_type::identity:
      return RestoreIdentity(chunk);
    case chunk_type::mac_flags:
      return ReadWord(chunk, mac_flags_);
    default:
      return Common::Success;
  }
}

Common::Error CommonRestoreChunkProcessor::ProcessWinntStream(i_file&, const win32_stream_id&,
                                                              backup_callback*) {
  return FileError(LINE_TAG, kFileUnsupported);
}

Common::Error CommonRestoreChunkProcessor::RestoreDosAttributes(i_file& chunk) {
  if (auto error = ReadWord(chunk, dos_attributes_)) return error;
  if ((dos_attributes_ & kDosDirectory) != 0) restorer_.CreateDir();
  return restorer_.Failure();
}

Common::Error CommonRestoreChunkProcessor::RestoreData(chunk_type type, i_file& chunk,
                                                       backup_callback* callback) {
  if (!restorer_.Exists()) restorer_.CreateFile();
  ro_file* target = restorer_.Target();
  if (!target) return restorer_.Failure();

  const auto offer = [&](const win32_stream_id& stream) {
    return ProcessWinntStream(chunk, stream, callback);
  };
  constexpr int64_t kToTheEnd = std::numeric_limits<int64_t>::max();
  const Common::Error error = type == chunk_type::data
                                  ? RestorePlainStream(chunk, *target, kToTheEnd, callback)
                                  : RestoreWindowsStream(chunk, *target, callback, offer);
  if (error) return error;
  target->Flush();
  return target->TakeError();
}

Common::Error CommonRestoreChunkProcessor::RestoreIdentity(i_file& chunk) {
  posix_identity& identity = identity_.emplace();
  if (auto error = ReadIdentity(chunk, identity)) return error;
  switch (identity.Type) {
    case file_type::regular:
    case file_type::foreign_regular:
      restorer_.CreateFile();
      break;
    case file_type::character_device:
    case file_type::block_device:
    case file_type::fifo:
    case file_type::socket:
      restorer_.CreateNode(identity);
      break;
    case file_type::symbolic_link:
      restorer_.CreateSymLink(identity.LinkTarget);
      break;
    case file_type::directory:
      restorer_.CreateDir();
      break;
    default:
      SAFE_ASSERT(!"What type is it? You shall create this item.");
      // An empty file in the place of what nobody knows would look like a success.
      if (!restorer_.Exists()) restorer_.Record(FileError(LINE_TAG, kFileCorrupted));
  }
  return restorer_.Failure();
}

void CommonRestoreChunkProcessor::ApplyAttributes(const restore_file_params& params) {
  // A refusal stops none of these: a private file must not stay readable because of its time.
  const bool has_access = identity_ && identity_->HasAccess;
  if (dos_attributes_ != kUnknownAttribute) restorer_.SetDOSAttributes(dos_attributes_);
  if (times_.Modification != 0 || times_.Creation != 0) restorer_.SetTimes(times_);
  if (!has_access || identity_->Permissions == kUnknownAttribute) restorer_.SetUsualPermissions();
  if (!has_access && restorer_.Failure()) return;

  uint32_t unused = kUnknownAttribute;
  restorer_.Record(PrepareAccess(has_access ? identity_->Permissions : unused));
  if (has_access) restorer_.SetOwnerAndPermissions(*identity_);
  restorer_.Record(CompleteAccess());

  bool wants_flags = mac_flags_ != 0;
  if (restorer_.Failure()) {
    const security_answer answer = restorer_.Ask4SecurityWriting(params);
    if (answer == security_answer::fail) return;
    if (answer == security_answer::retry) SAFE_ASSERT(false);
    if (answer == security_answer::ignore) {
      restorer_.Forgive();
      wants_flags = false;
    }
  }
  restorer_.Complete();
  // Last: nothing can be changed about an immutable entry.
  if (wants_flags) restorer_.SetMacFlags(mac_flags_);
}

}  // namespace RestoreHelpers
