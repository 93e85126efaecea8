#include "trelvik/file/posix/posix_file.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "libplinth/file_lock.h"
#include "platform/file_control.h"
#include "trelvik/file/posix/posix_time.h"

namespace {

constexpr int64_t kSectorSize = 512;

// Repeats `transfer`, which gets the count so far, until all is moved or it moves nothing more.
// False when it fails.
template <class Transfer>
bool TransferAll(size_t size, size_t& done, Transfer transfer) {
  while (done < size) {
    const ssize_t count = transfer(done);
    if (count <= 0) return count == 0;
    done += count;
  }
  return true;
}

Common::Error RequestError(const Common::LineTag& tag, int number) {
  return Common::Error(tag, kFileWriteError).AddPosixError(tag, number);
}

}  // namespace

void posix_base_file::Read(void* buffer, size_t size, size_t& done) {
  done = 0;
  if (HasError()) return;
  const auto read_from = [&](size_t at) {
    return read(fd_, static_cast<char*>(buffer) + at, size - at);
  };
  if (!TransferAll(size, done, read_from)) last_error = ConvertErrorCode(LINE_TAG, kFileReadError);
}

void posix_base_file::Write(const void* buffer, size_t size, size_t& done) {
  done = 0;
  if (HasError()) return;
  const auto write_from = [&](size_t at) {
    return write(fd_, static_cast<const char*>(buffer) + at, size - at);
  };
  if (TransferAll(size, done, write_from)) return;
  const bool no_room = errno == EINVAL || errno == EFBIG || errno == ENOSPC;
  if (!no_room) last_error = ConvertErrorCode(LINE_TAG, kFileWriteError);
}

void posix_base_file::Flush() {
  if (!HasError()) Check(LINE_TAG, fsync(fd_), kFileWriteError);
}

int64_t posix_base_file::Seek(int64_t position) { return Seek(position, SEEK_SET); }

int64_t posix_base_file::SeekRel(int64_t delta) { return Seek(delta, SEEK_CUR); }

int64_t posix_base_file::SeekEnd(int64_t delta) {
  const off_t position = lseek(fd_, delta, SEEK_END);
  if (position >= 0) return position;
  // Some network file systems refuse to seek from the end, but do tell the size.
  struct stat status;
  if (errno == EBADF && fstat(fd_, &status) == 0) return Seek(status.st_size + delta, SEEK_SET);
  last_error = ConvertErrorCode(LINE_TAG, kFileSeekError);
  return 0;
}

int64_t posix_base_file::Seek(int64_t offset, int whence) {
  const off_t position = lseek(fd_, offset, whence);
  if (position >= 0) return position;
  last_error = ConvertErrorCode(LINE_TAG, kFileSeekError);
  return 0;
}

void posix_base_file::Truncate(int64_t size) {
  if (!HasError()) Check(LINE_TAG, ftruncate(fd_, size), kFileWriteError);
}

void posix_base_file::IOCTL(ioctl_argument& request) {
  if (HasError()) return;
  if (auto* sector = request.As<get_sector_request>()) {
    GetSector(*sector);
  } else if (auto* host = request.As<host_ioctl_request>()) {
    host->Result = ioctl(fd_, host->Request, host->Argument);
    if (host->Result != 0) host->ErrorNumber = errno;
  } else if (auto* get_flags = request.As<get_mac_flags_request>()) {
    Check(LINE_TAG, Platform::GetFileFlags(fd_, get_flags->Flags), kFileReadError);
  } else if (auto* set_flags = request.As<set_mac_flags_request>()) {
    Check(LINE_TAG, Platform::SetFileFlags(fd_, set_flags->Flags), kFileWriteError);
  } else if (request.As<set_append_mode_request>()) {
    SetAppendMode();
  } else if (auto* range = request.As<deallocate_request>()) {
    Deallocate(*range);
  } else if (auto* times = request.As<set_file_times_request>()) {
    Check(LINE_TAG, futimens(fd_, ToHostTimes(times->Times).data()), kFileWriteError);
  } else {
    file_object::IOCTL(request);
  }
}

void posix_base_file::Check(const Common::LineTag& tag, int result,
                            Common::ErrorCode default_code) {
  if (result != 0) last_error = ConvertErrorCode(tag, default_code);
}

void posix_base_file::GetSector(get_sector_request& request) {
  uint32_t block_size = 0;
  Check(LINE_TAG, Platform::GetBlockSize(fd_, block_size), kFileUnsupported);
  const int64_t sector = HasError() ? 0 : SeekRel(0) / kSectorSize;
  if (HasError()) return;

  const int64_t sectors_per_block = std::max<int64_t>(block_size / kSectorSize, 1);
  int64_t physical_block = 0;
  Check(LINE_TAG, Platform::MapBlock(fd_, sector / sectors_per_block, physical_block),
        kFileUnsupported);
  if (HasError()) return;

  const int64_t within = sector % sectors_per_block;
  request.Sector = physical_block == 0 ? -1 : physical_block * sectors_per_block + within;
  request.Count = sectors_per_block - within;
  request.Flag = false;
}

void posix_base_file::SetAppendMode() {
  const int flags = fcntl(fd_, F_GETFL);
  if (flags < 0 || fcntl(fd_, F_SETFL, flags | O_APPEND) != 0) {
    last_error = RequestError(LINE_TAG, errno);
  }
}

void posix_base_file::Deallocate(const deallocate_request& request) {
  while (Platform::PunchHole(fd_, request.Offset, request.Length) != 0) {
    if (errno == EINTR) continue;
    last_error = RequestError(LINE_TAG, errno == ENOTTY ? ENOSYS : errno);
    return;
  }
}

posix_file::~posix_file() { LinuxExClose(Descriptor()); }

void posix_file::LockShared(int64_t offset, int64_t length, bool wait) {
  DoLockFileHandle(F_RDLCK, offset, length, wait);
}

void posix_file::LockExclusive(int64_t offset, int64_t length, bool wait) {
  DoLockFileHandle(F_WRLCK, offset, length, wait);
}

void posix_file::Unlock(int64_t offset, int64_t length) {
  DoLockFileHandle(F_UNLCK, offset, length, /*wait=*/false);
}

void posix_file::DoLockFileHandle(short type, int64_t offset, int64_t length, bool wait) {
  if (HasError() || locks_ != lock_mode::byte_ranges) return;
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = offset;
  lock.l_len = length;
  Check(LINE_TAG, LinuxExRangeLock(Descriptor(), wait ? F_SETLKW : F_SETLK, &lock), kFileLockError);
}
