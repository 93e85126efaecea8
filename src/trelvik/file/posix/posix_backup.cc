#include "trelvik/file/posix/posix_backup.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "platform/extended_attributes.h"
#include "platform/file_control.h"
#include "trelvik/file/backup/backup_writer.h"
#include "trelvik/file/backup/chunk_format.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_iterator.h"
#include "trelvik/file/posix/posix_path.h"

namespace {

using BackupHelpers::AppendToChunk;
using BackupHelpers::WriteChunk;

// What is backed up. It is held, so that every question is about one and the same entry, whatever
// others put in its place meanwhile.
struct Source {
  int Descriptor() const { return File ? File->Descriptor() : Held.Get(); }
  Common::Error ErrorOf(const Common::LineTag& tag, const char* detail = nullptr) const {
    return posix_base_file::ConvertErrorCode(tag, kFileReadError, Path.c_str(), detail);
  }

  std::string Path;
  Platform::UniqueFd Held;
  std::unique_ptr<posix_file> File;  // open if it is a regular file whose data is wanted
  std::unique_ptr<posix_dir::self_iterator> Entry;
};

bool IsText(const std::string& bytes) {
  return ConvertFileNameToAscii(ConvertFileNameFromAscii(bytes)) == bytes;
}

// The stream holds names and the targets of links as text; other bytes would come back as others.
Common::Error NoText(const std::string& path) {
  return PosixFileError(LINE_TAG, kFileBackupError, path.c_str()).AddPosixError(LINE_TAG, EILSEQ);
}

Common::Error Open(posix_dir& dir, const posix_dir::place& found, bool wants_data, Source& source) {
  const std::string& name = found.Name;
  source.Held = Platform::OpenIfFolder(found.Folder.Hold(name));
  if (!source.Held) return source.ErrorOf(LINE_TAG);
  if (!IsText(name)) return NoText(source.Path);

  source.Entry = std::make_unique<posix_dir::self_iterator>(name, source.Held.Get());
  if (!wants_data || !IsRegularFile(source.Entry->FileType())) return source.Entry->TakeError();

  // Without a lock: a backup shall not stand in the way of the file's users.
  auto file = dir.OpenHeld(source.Held.Get(), O_RDONLY, lock_mode::byte_ranges, source.Path);
  if (!file) return dir.TakeError();
  source.File.reset(dynamic_cast<posix_file*>(file.release()));
  // Once more: it may have grown.
  source.Entry = std::make_unique<posix_dir::self_iterator>(name, source.File->Descriptor());
  return source.Entry->TakeError();
}

// A file's data up to the size that it had when it was opened. It may grow while it is read, even
// by this very backup. Only the files of /proc have data and no size.
class DataAtOpening final : public i_file {
 public:
  explicit DataAtOpening(const Source& source) : file_(*source.File), size_(source.Entry->Size()) {}

  using i_file::Read;
  void Read(void* buffer, size_t size, size_t& done) override {
    const auto left = static_cast<size_t>(size_ - position_);
    file_.Read(buffer, size_ == 0 ? size : std::min(size, left), done);
    last_error = file_.TakeError();
    if (size_ == 0 && done > 0 && HasSize()) done = 0;
    if (size_ > 0) position_ += static_cast<int64_t>(done);
  }

 private:
  bool HasSize() const {
    struct stat status;
    return fstat(file_.Descriptor(), &status) != 0 || status.st_size > 0;
  }

  posix_file& file_;
  const int64_t size_;
  int64_t position_ = 0;
};

Common::Error BackupCommonChunks(posix_dir& dir, const Source& source,
                                 const backup_file_params& params) {
  if (!source.File) return BackupHelpers::CommonBackupFile(dir, nullptr, *source.Entry, params);
  DataAtOpening data(source);
  return BackupHelpers::CommonBackupFile(dir, &data, *source.Entry, params);
}

// A fork is the file's data too: it is copied with progress and can be cancelled.
Common::Error BackupResourceFork(const std::string& fork, file_backup_stream& chunk,
                                 const backup_file_params& params) {
  const auto source = CreateMemoryFile();
  source->Write(fork.data(), fork.size());
  source->Rewind();
  return BackupHelpers::BackupPlainStream(*source, chunk, params);
}

Common::Error BackupAttribute(const Source& source, const std::string& name,
                              file_backup_stream& chunk, const backup_file_params& params) {
  // The value is read before its size is announced, so that the two cannot disagree.
  std::string value;
  if (Platform::GetAttribute(source.Descriptor(), name, value) != 0) {
    if (Platform::IsMissingAttribute(errno)) return Common::Success;  // removed since the listing
    return source.ErrorOf(LINE_TAG, name.c_str());
  }
  const std::string head = EncodeAttributeHead({.Name = name, .ValueSize = value.size()});
  if (name != kResourceForkName) return AppendToChunk(chunk, head + value);
  if (auto error = AppendToChunk(chunk, head)) return error;
  return BackupResourceFork(value, chunk, params);
}

Common::Error BackupAttributes(const Source& source, const backup_file_params& params) {
  std::unique_ptr<file_backup_stream> chunk;
  if (auto error = BackupHelpers::OpenChunk(*params.Sink, chunk_type::extended_attributes, chunk)) {
    return error;
  }
  std::vector<std::string> names;
  if (Platform::ListAttributes(source.Descriptor(), names) != 0) {
    auto error = source.ErrorOf(LINE_TAG);
    if (error.Code() != kFileUnsupported) return error;
  }
  for (const std::string& name : names) {
    if (auto error = BackupAttribute(source, name, *chunk, params)) return error;
  }
  return chunk->TakeError();
}

// Flags that cannot be read are flags that the entry does not have.
Common::Error BackupFlags(const Source& source, file_backup_sink& sink) {
  get_ext2_flags_request inode;
  if (source.File) {
    source.File->IOCTL(inode);
    source.File->TakeError();
  }
  if (inode.Flags != 0) {
    if (auto error = WriteChunk(sink, chunk_type::inode_flags, EncodeWord(inode.Flags))) {
      return error;
    }
  }
  uint32_t flags = 0;
  if (Platform::GetFileFlags(source.Descriptor(), flags) != 0 || flags == 0) return Common::Success;
  return WriteChunk(sink, chunk_type::mac_flags, EncodeWord(flags));
}

}  // namespace

Common::Error PosixBackupFile(posix_dir& dir, const file_identifier* identifier,
                              const backup_file_params& params) {
  const posix_dir::place found = dir.Locate(identifier ? entry_ref(identifier) : u".");
  if (!found.Folder) return dir.TakeError();
  Source source{.Path = found.Path};
  const bool wants_data = identifier && (params.Flags & backup_file_params::kWithoutData) == 0;
  if (auto error = Open(dir, found, wants_data, source)) return error;

  if (auto error = BackupCommonChunks(dir, source, params)) return error;
  if (auto error = BackupAttributes(source, params)) return error;

  const file_type type = source.Entry->FileType();
  if (type == file_type::symbolic_link) {
    return IsText(source.Entry->LinkText()) ? Common::Success : NoText(source.Path);
  }
  if (type != file_type::regular && type != file_type::directory) return Common::Success;
  return BackupFlags(source, *params.Sink);
}
