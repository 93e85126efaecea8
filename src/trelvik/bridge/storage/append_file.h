#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "trelvik/bridge/storage/session.h"
#include "trelvik/file/file.h"

namespace OrvelStorage::File {

// A file of the storage service. Writes always go to its end, and the position is that of reads
// alone. What was written is safe once Flush has succeeded; the destructor flushes too, but can
// only log a failure.
class AppendFile final : public rio_file {
 public:
  // Takes the open handle over.
  AppendFile(std::shared_ptr<Session> session, ar_io_file* handle);
  ~AppendFile() override;

  // Keeps everybody else out for as long as the file is open.
  void LockWholeFile();

  using rio_file::Read;
  using rio_file::Write;
  void Read(void* buffer, size_t size, size_t& done) override;
  void Write(const void* buffer, size_t size, size_t& done) override;
  void Flush() override;
  // Only to size 0.
  void Truncate(int64_t size) override;

  int64_t Seek(int64_t position) override { return SeekFrom(0, position); }
  int64_t SeekRel(int64_t delta) override { return SeekFrom(position_, delta); }
  int64_t SeekEnd(int64_t delta) override { return SeekFrom(size_, delta); }

 private:
  int64_t SeekFrom(int64_t origin, int64_t delta);
  size_t ReadPiece(uint8_t* buffer, size_t size);
  size_t Fetch(uint8_t* buffer, size_t size);
  // The call's count; 0 when it fails, and without making it when an earlier one has.
  size_t Call(Common::LineTag tag, Common::ErrorCode otherwise,
              const std::function<int(ar_error*)>& call, Session::Work work = Session::Work::Data);

  std::shared_ptr<Session> session_;
  ar_io_file* handle_;
  bool failure_told_ = false;
  int64_t size_ = 0;
  int64_t position_ = 0;
  std::vector<uint8_t> window_;  // read ahead, so that small reads need no request each
  int64_t window_start_ = 0;
};

}  // namespace OrvelStorage::File
