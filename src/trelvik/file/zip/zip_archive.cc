#include "trelvik/file/zip/zip_archive.h"

#include <algorithm>
#include <string_view>

#include "trelvik/file/little_endian.h"

namespace {

using namespace std::string_view_literals;

// Each record: its signature, its size without the texts behind it, and where its fields are.
namespace end_record {
constexpr auto kSignature = "PK\5\6"sv;
constexpr int64_t kSize = 22;
constexpr size_t kDisk = 4, kDirectoryDisk = 6, kEntriesOnDisk = 8, kEntries = 10;
constexpr size_t kDirectorySize = 12, kDirectoryOffset = 16;
}  // namespace end_record

namespace central_header {
constexpr auto kSignature = "PK\1\2"sv;
constexpr size_t kSize = 46;
constexpr size_t kMethod = 10, kCrc = 16, kCompressedSize = 20, kDataSize = 24;
constexpr size_t kNameLength = 28, kExtraLength = 30, kCommentLength = 32, kLocalHeader = 42;
}  // namespace central_header

namespace local_header {
constexpr auto kSignature = "PK\3\4"sv;
constexpr int64_t kSize = 30;
constexpr size_t kFlags = 6, kMethod = 8, kCrc = 14, kCompressedSize = 18, kDataSize = 22;
constexpr size_t kNameLength = 26, kExtraLength = 28;
constexpr uint16_t kFlagSizesFollowData = 1 << 3;
}  // namespace local_header

constexpr int64_t kLongestComment = 65513;
constexpr int64_t kSearchStep = 1024;

uint16_t Load16(std::string_view record, size_t field) {
  return LoadLittleEndian<uint16_t>(record, field);
}

uint32_t Load32(std::string_view record, size_t field) {
  return LoadLittleEndian<uint32_t>(record, field);
}

bool IsOnOneDisk(std::string_view end) {
  using namespace end_record;
  return Load16(end, kDisk) == 0 && Load16(end, kDirectoryDisk) == 0 &&
         Load16(end, kEntriesOnDisk) == Load16(end, kEntries);
}

bool Agrees(std::string_view local, const zip_file_header& entry) {
  using namespace local_header;
  if (!local.starts_with(kSignature) || Load16(local, kMethod) != entry.Method) return false;
  if ((Load16(local, kFlags) & kFlagSizesFollowData) != 0) return true;
  return Load32(local, kCrc) == entry.Crc &&
         Load32(local, kCompressedSize) == entry.CompressedSize &&
         Load32(local, kDataSize) == entry.Size;
}

Common::Error ReadError(const Common::LineTag& tag, Common::Error cause) {
  return FileError(tag, kFileReadError).SetCause(std::move(cause));
}

}  // namespace

Common::Error zip_file_state::Load() {
  int64_t end_position = 0;
  std::string end;
  if (auto error = SearchCentralDir(end_position)) return error;
  if (auto error = ReadRecord(end_position, end_record::kSize, end)) return error;

  // The directory ends where the end record begins. What its recorded offset leaves unexplained
  // stands in front of the archive, as in a self-extracting one.
  const size_t count = Load16(end, end_record::kEntries);
  const uint32_t size = Load32(end, end_record::kDirectorySize);
  const int64_t archive_offset = end_position - size - Load32(end, end_record::kDirectoryOffset);
  if (!IsOnOneDisk(end) || count == 0 || archive_offset < 0) {
    return FileError(LINE_TAG, kFileCorrupted);
  }

  std::string directory;
  if (auto error = ReadRecord(end_position - size, size, directory)) return error;
  if (!ParseCentralDir(directory, count, archive_offset)) {
    return FileError(LINE_TAG, kFileCorrupted);
  }
  return Common::Success;
}

Common::Error zip_file_state::SearchCentralDir(int64_t& end_record_position) {
  const int64_t file_size = source_->Size();
  if (source_->HasError()) return ReadError(LINE_TAG, source_->TakeError());

  // At least one entry comes first, so the record is never at 0.
  const int64_t first = std::max<int64_t>(file_size - end_record::kSize - kLongestComment, 1);
  const int64_t signature_size = std::ssize(end_record::kSignature);
  std::string chunk;
  for (int64_t last = file_size - end_record::kSize; last >= first;) {
    const int64_t start = std::max(last + signature_size - kSearchStep, first);
    if (auto error = ReadRecord(start, last + signature_size - start, chunk)) return error;
    if (const size_t found = chunk.rfind(end_record::kSignature); found != std::string::npos) {
      end_record_position = start + static_cast<int64_t>(found);
      return Common::Success;
    }
    last = start - 1;
  }
  return FileError(LINE_TAG, kFileCorrupted);
}

bool zip_file_state::ParseCentralDir(std::string_view directory, size_t count,
                                     int64_t archive_offset) {
  using namespace central_header;
  while (entries_.size() < count) {
    if (directory.size() < kSize || !directory.starts_with(kSignature)) return false;
    const size_t name_length = Load16(directory, kNameLength);
    const size_t length =
        kSize + name_length + Load16(directory, kExtraLength) + Load16(directory, kCommentLength);
    if (directory.size() < length) return false;

    entries_.push_back({
        .Method = Load16(directory, kMethod),
        .Crc = Load32(directory, kCrc),
        .CompressedSize = Load32(directory, kCompressedSize),
        .Size = Load32(directory, kDataSize),
        .LocalHeader = archive_offset + Load32(directory, kLocalHeader),
        .Name = Common::Widen(directory.substr(kSize, name_length)),
    });
    directory.remove_prefix(length);
  }
  return true;
}

Common::Error zip_file_state::ReadLocalHeader(const zip_file_header& entry,
                                              int64_t& data_position) {
  using namespace local_header;
  if (entry.Method != zip_file_header::kStored && entry.Method != zip_file_header::kDeflated) {
    return FileError(LINE_TAG, kFileUnsupported);
  }
  std::string local;
  if (auto error = ReadRecord(entry.LocalHeader, kSize, local)) return error;
  if (!Agrees(local, entry)) return FileError(LINE_TAG, kFileCorrupted);
  data_position =
      entry.LocalHeader + kSize + Load16(local, kNameLength) + Load16(local, kExtraLength);
  return Common::Success;
}

Common::Error zip_file_state::ReadRecord(int64_t position, size_t size, std::string& record) {
  record.resize(size);
  size_t done = 0;
  if (auto error = ReadAt(position, record, done)) return error;
  return done == size ? Common::Success : ReadError(LINE_TAG, FileError(LINE_TAG, kFileEof));
}

Common::Error zip_file_state::ReadAt(int64_t position, std::span<char> buffer, size_t& done) {
  std::unique_lock lock(mutex_);
  source_->Seek(position);
  source_->Read(buffer.data(), buffer.size(), done);
  const Common::Error cause = source_->TakeError();
  // Fetching a text takes locks whose holder may be waiting for this archive.
  lock.unlock();
  return cause ? ReadError(LINE_TAG, cause) : Common::Success;
}
