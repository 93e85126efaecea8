#include "trelvik/file/backup/restore_data.h"

#include <algorithm>
#include <limits>

#include "trelvik/file/little_endian.h"

namespace RestoreHelpers {
namespace {

// Counts `left` down by what it copies.
Common::Error Copy(i_file& source, o_file& destination, int64_t& left, backup_callback* callback) {
  char buffer[kCopyStep];
  do {
    if (auto error = CheckCanceled(callback)) return error;
    size_t count = 0;
    source.Read(buffer, std::clamp<int64_t>(left, 0, sizeof buffer), count);
    if (source.HasError() || count == 0) return source.TakeError();

    if (auto error = CheckCanceled(callback)) return error;
    destination.Write(buffer, count);
    if (destination.HasError()) return destination.TakeError();
    left -= static_cast<int64_t>(count);
    if (callback) callback->ReportProgress(count);
  } while (left > 0);
  return Common::Success;
}

// Lays the ranges of one chunk into the file, each behind the one before.
class WindowsStreamWriter {
 public:
  WindowsStreamWriter(i_file& chunk, ro_file& target, backup_callback* callback)
      : chunk_(chunk), target_(target), callback_(callback) {}

  Common::Error Take(const win32_stream_id& stream) {
    if (stream.Size < 0) return FileError(LINE_TAG, kFileCorrupted);
    const bool unnamed = stream.NameSize == 0;
    if (unnamed && stream.StreamId == win32_stream_id::kData) return WriteRange(0, stream.Size);
    if (unnamed && stream.StreamId == win32_stream_id::kSparseBlock) {
      return WriteSparseBlock(stream.Size);
    }
    return SkipBytes(chunk_, stream.NameSize + static_cast<uint64_t>(stream.Size), callback_);
  }

  // An empty last range tells the size of a file that ends with a hole.
  Common::Error Finish() {
    if (written_ == end_) return Common::Success;
    const char zero = 0;
    target_.SeekRel(end_ - written_ - 1);
    target_.Write(&zero, sizeof zero);
    return target_.TakeError();
  }

 private:
  Common::Error WriteSparseBlock(int64_t size) {
    constexpr int64_t kOffsetSize = sizeof(int64_t);
    if (size < kOffsetSize) return FileError(LINE_TAG, kFileCorrupted);
    std::string offset;
    if (auto error = ReadField(chunk_, kOffsetSize, offset)) return error;
    return WriteRange(LoadLittleEndian<int64_t>(offset, 0), size - kOffsetSize);
  }

  Common::Error WriteRange(int64_t offset, int64_t length) {
    if (offset < end_ || length > std::numeric_limits<int64_t>::max() - offset) {
      return FileError(LINE_TAG, kFileCorrupted);
    }
    end_ = offset + length;
    if (length == 0) return Common::Success;

    if (offset > written_) target_.SeekRel(offset - written_);
    if (target_.HasError()) return target_.TakeError();
    written_ = end_;
    return RestoreExactly(chunk_, target_, length, callback_);
  }

  i_file& chunk_;
  ro_file& target_;
  backup_callback* const callback_;
  int64_t written_ = 0;  // where the target stands
  int64_t end_ = 0;      // of the last range, which may be empty
};

}  // namespace

Common::Error RestorePlainStream(i_file& source, o_file& destination, int64_t size,
                                 backup_callback* callback) {
  return Copy(source, destination, size, callback);
}

Common::Error RestoreExactly(i_file& source, o_file& destination, int64_t size,
                             backup_callback* callback) {
  if (auto error = Copy(source, destination, size, callback)) return error;
  return size > 0 ? FileError(LINE_TAG, kFileEof) : Common::Success;
}

Common::Error RestoreWindowsStream(i_file& chunk, ro_file& target, backup_callback* callback,
                                   const WindowsStreamHandler& handler) {
  WindowsStreamWriter writer(chunk, target, callback);
  while (true) {
    std::optional<win32_stream_id> stream;
    if (auto error = ReadStreamHead(chunk, stream)) return error;
    if (!stream) return writer.Finish();

    Common::Error error = handler(*stream);
    if (error.Code() == kFileUnsupported) error = writer.Take(*stream);
    if (error) return error;
  }
}

}  // namespace RestoreHelpers
