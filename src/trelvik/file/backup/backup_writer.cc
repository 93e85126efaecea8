#include "trelvik/file/backup/backup_writer.h"

#include <utility>

#include "trelvik/file/backup/chunk_format.h"

namespace BackupHelpers {
namespace {

// Why `object` has returned nothing. That is a failure even when it does not say.
Common::Error ReasonOf(file_object& object, Common::ErrorCode fallback) {
  return object.HasError() ? object.TakeError() : FileError(LINE_TAG, fallback);
}

Common::Error FileBackupError(const Common::LineTag& tag, const Common::String& path,
                              const Common::String& name) {
  return FileError(tag, kFileBackupError, {{"path", path}, {"name", name}});
}

Common::Error BackupData(i_file& file, const backup_file_params& params) {
  std::unique_ptr<file_backup_stream> chunk;
  if (auto error = OpenChunk(*params.Sink, chunk_type::data, chunk)) return error;
  return BackupPlainStream(file, *chunk, params);
}

Common::Error BackupTimes(i_dir::iterator& entry, file_backup_sink& sink) {
  const file_times times{.Modification = entry.ModificationTime(),
                         .Creation = entry.CreationTime()};
  if (times.Modification == 0 && times.Creation == 0) return Common::Success;
  return WriteChunk(sink, chunk_type::times, EncodeTimes(times));
}

Common::Error BackupIdentity(i_dir::iterator& entry, file_type type, file_backup_sink& sink) {
  posix_identity identity{.Type = type, .Permissions = entry.UnixPermissions()};
  // Only this chunk can tell what a node or a link is.
  const bool is_special = !IsRegularFile(type) && type <= file_type::symbolic_link;
  if (!is_special && identity.Permissions == kUnknownAttribute) return Common::Success;

  identity.Owner = entry.OwnerID();
  identity.Group = entry.GroupID();
  if (IsDevice(type)) {
    identity.DeviceMajor = entry.DeviceMajor();
    identity.DeviceMinor = entry.DeviceMinor();
  } else if (type == file_type::symbolic_link) {
    identity.LinkTarget = entry.SymbolicLinkTarget();
  }
  if (identity.LinkTarget.size() > posix_identity::kMaxLinkTarget) {
    return FileError(LINE_TAG, kFileWriteError);
  }
  return WriteChunk(sink, chunk_type::identity, EncodeIdentity(identity));
}

}  // namespace

Common::Error CommonBackupFile(i_dir& dir, const file_identifier* identifier,
                               const backup_file_params& params) {
  const auto entry = identifier ? dir.GetIterator(identifier) : dir.GetSelfIterator();
  if (!entry) return ReasonOf(dir, kFileOpenError);
  const bool wants_data = identifier && (params.Flags & backup_file_params::kWithoutData) == 0;
  std::unique_ptr<i_file> file;
  if (wants_data && IsRegularFile(entry->FileType())) {
    file = dir.OpenI(entry.get(), lock_mode::byte_ranges);
    if (!file) return ReasonOf(dir, kFileOpenError);
  }
  return CommonBackupFile(dir, file.get(), *entry, params);
}

Common::Error CommonBackupFile(i_dir& dir, i_file* file, i_dir::iterator& entry,
                               const backup_file_params& params) {
  const Common::Error error = CommonBackupFile(file, &entry, params);
  if (!error) return error;
  return FileBackupError(LINE_TAG, dir.FullPath(), entry.FileName()).SetCause(error);
}

Common::Error CommonBackupFile(i_file* file, i_dir::iterator* entry,
                               const backup_file_params& params) {
  if (!entry) return FileError(LINE_TAG, kFileOpenError);
  if (!params.Sink) return FileError(LINE_TAG, kFileWriteError);
  file_backup_sink& sink = *params.Sink;
  const bool wants_attributes = (params.Flags & backup_file_params::kWithoutCommonAttributes) == 0;

  uint32_t attributes = entry->DOSAttributes();
  const file_type type = entry->FileType();
  if (attributes == kUnknownAttribute) attributes = IsDirectory(type) ? kDosDirectory : 0;

  if (wants_attributes) {
    if (auto error = WriteChunk(sink, chunk_type::dos_attributes, EncodeWord(attributes))) {
      return error;
    }
  }
  if (file) {
    if (auto error = BackupData(*file, params)) return error;
  }
  if (!wants_attributes) return Common::Success;
  if ((attributes & kDosDirectory) == 0) {
    if (auto error = BackupTimes(*entry, sink)) return error;
  }
  return BackupIdentity(*entry, type, sink);
}

Common::Error BackupPlainStream(i_file& source, file_backup_stream& chunk,
                                const backup_file_params& params) {
  for (uint64_t total = 0;;) {
    if (auto error = CheckCanceled(params.Callback)) return error;
    auto buffer = chunk.RequestBuffer(kCopyStep);
    if (!buffer) return ReasonOf(chunk, kFileOutOfMemory);

    size_t count = 0;
    source.Read(buffer->Payload(), buffer->Length, count);
    if (source.HasError()) return source.TakeError();
    if (count == 0) return chunk.TakeError();
    buffer->Length = count;

    if (auto error = CheckCanceled(params.Callback)) return error;
    chunk.CommitBuffer(std::move(buffer));
    if (chunk.HasError()) return chunk.TakeError();
    total += count;
    if (params.Callback) params.Callback->ReportProgress(total);
  }
}

Common::Error OpenChunk(file_backup_sink& sink, chunk_type type,
                        std::unique_ptr<file_backup_stream>& chunk) {
  chunk = sink.OpenChunk(type);
  return chunk ? Common::Success : ReasonOf(sink, kFileWriteError);
}

Common::Error AppendToChunk(file_backup_stream& chunk, std::string_view bytes) {
  auto buffer = chunk.RequestBuffer(bytes.size());
  if (!buffer) return ReasonOf(chunk, kFileOutOfMemory);
  bytes.copy(buffer->Payload(), bytes.size());
  chunk.CommitBuffer(std::move(buffer));
  return chunk.TakeError();
}

Common::Error WriteChunk(file_backup_sink& sink, chunk_type type, std::string_view payload) {
  std::unique_ptr<file_backup_stream> chunk;
  if (auto error = OpenChunk(sink, type, chunk)) return error;
  return AppendToChunk(*chunk, payload);
}

}  // namespace BackupHelpers
