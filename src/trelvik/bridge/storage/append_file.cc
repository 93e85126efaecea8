#include "trelvik/bridge/storage/append_file.h"

#include <algorithm>
#include <utility>

#include "libvornik/remote_api.h"
#include "trelvik/bridge/storage/session.h"
#include "trelvik/logging/log.h"

namespace OrvelStorage::File {
namespace {

using Work = Session::Work;

// Of the read-ahead window, and of any one transfer.
constexpr size_t kMaxPieceSize = 4 << 20;

}  // namespace

AppendFile::AppendFile(std::shared_ptr<Session> session, ar_io_file* handle)
    : session_(std::move(session)), handle_(handle) {
  uint64_t size = 0;
  last_error = session_->Call(LINE_TAG, kFileOpenError, [&](ar_error* details) {
    return remote_file_get_file_size(handle_, &size, details);
  });
  size_ = static_cast<int64_t>(std::min<uint64_t>(size, INT64_MAX));
}

AppendFile::~AppendFile() {
  ar_io_orvel_get_file_timeout(handle_)[AR_ORVEL_CLOSE] = session_->TimeoutFor(Work::CleanUp);
  const auto close = [&](ar_error* details) { return remote_file_close(handle_, details); };
  const Common::Error error = session_->Call(LINE_TAG, kFileWriteError, close, Work::CleanUp);
  // A failed write fails the close again, and its writer has been told.
  if (error) Logging::LogError(failure_told_ ? Logging::kDebug : Logging::kWarning, error);
}

void AppendFile::LockWholeFile() {
  Call(
      LINE_TAG, kFileLockError,
      [&](ar_error* details) { return remote_file_lock(handle_, AR_LOCK_EXCLUSIVE, details); },
      Work::Metadata);
}

void AppendFile::Read(void* buffer, size_t size, size_t& done) {
  done = 0;
  while (done < size && !HasError()) {
    const size_t count = ReadPiece(static_cast<uint8_t*>(buffer) + done, size - done);
    if (count == 0) return;
    done += count;
    position_ += static_cast<int64_t>(count);
  }
}

size_t AppendFile::ReadPiece(uint8_t* buffer, size_t size) {
  if (position_ < window_start_ || position_ - window_start_ >= std::ssize(window_)) {
    if (size >= kMaxPieceSize) return Fetch(buffer, kMaxPieceSize);
    window_.resize(kMaxPieceSize);
    window_.resize(Fetch(window_.data(), window_.size()));
    window_start_ = position_;
  }
  const auto offset = static_cast<size_t>(position_ - window_start_);
  const size_t count = std::min(size, window_.size() - offset);
  std::copy_n(window_.data() + offset, count, buffer);
  return count;
}

size_t AppendFile::Fetch(uint8_t* buffer, size_t size) {
  return Call(LINE_TAG, kFileReadError, [&](ar_error* details) {
    return remote_file_pread(handle_, buffer, static_cast<uint32_t>(size), position_, details);
  });
}

void AppendFile::Write(const void* buffer, size_t size, size_t& done) {
  done = 0;
  while (done < size) {
    const auto length = static_cast<uint32_t>(std::min(size - done, kMaxPieceSize));
    const size_t count = Call(LINE_TAG, kFileWriteError, [&](ar_error* details) {
      return remote_file_pwrite(handle_, 0, static_cast<const uint8_t*>(buffer) + done, length,
                                size_, details);
    });
    if (count == 0) return;
    done += count;
    size_ += static_cast<int64_t>(count);
  }
}

void AppendFile::Flush() {
  Call(LINE_TAG, kFileWriteError,
       [&](ar_error* details) { return remote_file_sync(handle_, 0, details); });
}

void AppendFile::Truncate(int64_t size) {
  Call(LINE_TAG, kFileWriteError,
       [&](ar_error* details) { return remote_file_trunc(handle_, size, details); });
  if (HasError()) return;
  size_ = size;
  window_.clear();
}

int64_t AppendFile::SeekFrom(int64_t origin, int64_t delta) {
  if (HasError()) return position_;
  if (delta < -origin || delta > INT64_MAX - origin) {
    last_error = FileError(LINE_TAG, kFileSeekError);
  } else {
    position_ = origin + delta;
  }
  return position_;
}

size_t AppendFile::Call(Common::LineTag tag, Common::ErrorCode otherwise,
                        const std::function<int(ar_error*)>& call, Work work) {
  if (HasError()) return 0;
  int result = 0;
  last_error = session_->Call(
      tag, otherwise, [&](ar_error* details) { return result = call(details); }, work);
  failure_told_ |= HasError();
  return std::max(result, 0);
}

}  // namespace OrvelStorage::File
