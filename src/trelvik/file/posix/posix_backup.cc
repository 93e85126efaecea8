#include "trelvik/file/posix/posix_backup.h"

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/extended_attributes.h"
#include "trelvik/file/backup/backup_writer.h"
#include "trelvik/file/backup/chunk_format.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/utils.h"

namespace {

using BackupHelpers::AppendToChunk;
using BackupHelpers::WriteChunk;

// A fork is the file's data too: it is copied with progress and can be cancelled.
Common::Error BackupResourceFork(const std::string& fork, file_backup_stream& chunk,
                                 const backup_file_params& params) {
  const auto source = CreateMemoryFile();
  source->Write(fork.data(), fork.size());
  source->Rewind();
  return BackupHelpers::BackupPlainStream(*source, chunk, params);
}

Common::Error BackupAttribute(const std::string& path, const std::string& name,
                              file_backup_stream& chunk, const backup_file_params& params) {
  // The value is read before its size is announced, so that the two cannot disagree.
  std::string value;
  if (Platform::GetAttribute(path.c_str(), name, value) != 0) {
    if (Platform::IsMissingAttribute(errno)) return Common::Success;  // removed since the listing
    return posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path.c_str(), name.c_str());
  }
  const std::string head = EncodeAttributeHead({.Name = name, .ValueSize = value.size()});
  if (name != kResourceForkName) return AppendToChunk(chunk, head + value);
  if (auto error = AppendToChunk(chunk, head)) return error;
  return BackupResourceFork(value, chunk, params);
}

Common::Error BackupAttributes(const std::string& path, const backup_file_params& params) {
  std::unique_ptr<file_backup_stream> chunk;
  if (auto error = BackupHelpers::OpenChunk(*params.Sink, chunk_type::extended_attributes, chunk)) {
    return error;
  }
  std::vector<std::string> names;
  if (Platform::ListAttributes(path.c_str(), names) != 0) {
    auto error = posix_base_file::ConvertErrorCode(LINE_TAG, kFileReadError, path.c_str());
    if (error.Code() != kFileUnsupported) return error;
  }
  for (const std::string& name : names) {
    if (auto error = BackupAttribute(path, name, *chunk, params)) return error;
  }
  return chunk->TakeError();
}

Common::Error NoText(const std::string& path) {
  return PosixFileError(LINE_TAG, kFileBackupError, path.c_str()).AddPosixError(LINE_TAG, EILSEQ);
}

// The stream holds a link's target as text; other bytes would come back as another target.
Common::Error CheckLinkTarget(i_dir::iterator& link, const std::string& path) {
  std::error_code unreadable;
  const std::string target = std::filesystem::read_symlink(path, unreadable);
  if (unreadable || ConvertFileNameToAscii(link.SymbolicLinkTarget()) == target) {
    return Common::Success;
  }
  return NoText(path);
}

// Flags that cannot be read are flags that the entry does not have.
Common::Error BackupFlags(rio_dir& dir, Common::StringView name, file_backup_sink& sink) {
  uint32_t flags = 0;
  if (!GetExt2Flags(dir, name, flags) && flags != 0) {
    if (auto error = WriteChunk(sink, chunk_type::inode_flags, EncodeWord(flags))) return error;
  }
  if (GetMacFlags(dir, name, flags) || flags == 0) return Common::Success;
  return WriteChunk(sink, chunk_type::mac_flags, EncodeWord(flags));
}

}  // namespace

Common::Error PosixBackupFile(posix_dir& dir, const file_identifier* identifier,
                              const backup_file_params& params) {
  const auto entry = identifier ? dir.GetIterator(identifier) : dir.GetSelfIterator();
  if (!entry) return dir.TakeError();
  const std::string path = identifier ? dir.GetPath(identifier) : dir.Path();
  // Its caller knows the entry by a text, which other entries may share.
  if (!path.ends_with(ConvertFileNameToAscii(entry->FileName()))) return NoText(path);

  if (auto error = BackupHelpers::CommonBackupFile(dir, identifier, params)) return error;
  if (auto error = BackupAttributes(path, params)) return error;

  const file_type type = entry->FileType();
  if (type == file_type::symbolic_link) return CheckLinkTarget(*entry, path);
  if (type != file_type::regular && type != file_type::directory) return Common::Success;
  return BackupFlags(dir, identifier ? entry->FileName() : u".", *params.Sink);
}
