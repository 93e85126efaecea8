#pragma once

#include "trelvik/file/dir.h"
#include "trelvik/file/file.h"
#include "trelvik/file/requests.h"

// A local file over a descriptor that it does not own. Seeks work whatever the last error is, and
// give 0 when they fail. A full disk or a size limit shows only in the count of a Write.
class posix_base_file : public rio_file {
 public:
  // The file error for the call that has just failed; nothing may touch errno in between, and this
  // leaves it as it is. A known errno has a code of its own, any other gets `default_code`, and it
  // becomes the cause. One path becomes the field "path", two become "path1" and "path2".
  static Common::Error ConvertErrorCode(const Common::LineTag& tag, Common::ErrorCode default_code,
                                        const char* path1 = nullptr, const char* path2 = nullptr);

  int Descriptor() const { return fd_; }

  using i_file::Read;
  using o_file::Write;
  void Read(void* buffer, size_t size, size_t& done) override;
  void Write(const void* buffer, size_t size, size_t& done) override;
  void Flush() override;
  int64_t Seek(int64_t position) override;
  int64_t SeekRel(int64_t delta) override;
  int64_t SeekEnd(int64_t delta) override;
  void Truncate(int64_t size) override;
  // Answers the file requests of requests.h.
  void IOCTL(ioctl_argument& request) override;

 protected:
  explicit posix_base_file(int fd) : fd_(fd) {}

  // Stores the error of a call that did not return 0.
  void Check(const Common::LineTag& tag, int result, Common::ErrorCode default_code);

 private:
  int64_t Seek(int64_t offset, int whence);
  void GetSector(get_sector_request& request);
  void SetAppendMode();
  void Deallocate(const deallocate_request& request);

  const int fd_;
};

// Owns a descriptor from LinuxExOpen and the locks taken through it.
class posix_file final : public posix_base_file {
 public:
  posix_file(int fd, lock_mode locks) : posix_base_file(fd), locks_(locks) {}
  ~posix_file() override;

  void LockShared(int64_t offset, int64_t length, bool wait) override;
  void LockExclusive(int64_t offset, int64_t length, bool wait) override;
  void Unlock(int64_t offset, int64_t length) override;

 private:
  void DoLockFileHandle(short type, int64_t offset, int64_t length, bool wait);

  const lock_mode locks_;
};

// An error about one path, without a cause.
Common::Error PosixFileError(const Common::LineTag& tag, Common::ErrorCode code, const char* path);

// For what another user may have laid there for us. The text says what to do about it.
Common::Error RefusalError(const Common::LineTag& tag, Common::ErrorCode code,
                           Common::ErrorText text, const std::string& path);

// The errno behind a failure, or 0.
int NumberOf(const Common::Error& error);
