#include "libkiv_io/local_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <optional>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/host_stat.h"
#include "libkiv_io/internal/io_vector.h"
#include "libkiv_io/internal/scheduler.h"
#include "libkiv_io/process.h"
#include "platform/file_control.h"
#include "platform/unique_fd.h"
#include "platform/volume.h"

namespace {

constexpr std::uint32_t kLockFlags = KIV_O_SHLOCK | KIV_O_EXLOCK;
constexpr std::uint32_t kKnownFlags =
    KIV_O_ACCMODE | kLockFlags | KIV_O_CREAT | KIV_O_TRUNC | KIV_O_EXCL;

constexpr useconds_t kLeasePauseUs = 2000;

// Copying more than this would hold the loop up for longer than a worker's help costs.
constexpr std::size_t kMaxReadOnLoop = 256 * 1024;

// Makes a system call, again if a signal has interrupted it.
template <class Call>
kiv_sys_result call_host(Call call) {
  for (;;) {
    const kiv_sys_result result = kiv_sys_result::of_call(call());
    if (result.errno_value() != EINTR) return result;
  }
}

template <class Call>
kiv_sys_result call_host_on_worker(kiv_disk disk, Call call) {
  return kiv_co_filejob(disk, [&] { return call_host(call); });
}

template <class Call>
kiv_sys_result try_lock(Call call) {
  const kiv_sys_result result = call_host(call);
  // Some file systems say this of a lock that is held.
  return result.errno_value() == EACCES ? KIV_TRY_AGAIN : result;
}

// The one place where the storage libraries' open flags become the host's.
int host_open_flags(std::uint32_t flags) {
  constexpr int kAccess[] = {O_RDONLY, O_WRONLY, O_RDWR};
  int host = kAccess[flags & KIV_O_ACCMODE] | O_CLOEXEC | O_NOCTTY;
  if (flags & KIV_O_CREAT) host |= O_CREAT;
  if (flags & KIV_O_EXCL) host |= O_EXCL;
  // A file that is to be locked is emptied only under its lock.
  if ((flags & KIV_O_TRUNC) && !(flags & kLockFlags)) host |= O_TRUNC;
  return host;
}

// A tape would be rewound, and a pipe would keep us waiting for its other end.
bool is_special(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode);
}

// Waits for no pipe that has just taken the file's place, but for a process that has a lease on the
// file and is being told to let go.
kiv_sys_result open_file(const std::string& path, int flags, mode_t mode) {
  for (;;) {
    const kiv_sys_result opened =
        call_host([&] { return open(path.c_str(), flags | O_NONBLOCK, mode); });
    if (opened.ok()) fcntl(opened.raw(), F_SETFL, 0);
    if (opened.errno_value() != EWOULDBLOCK) return opened;
    usleep(kLeasePauseUs);
  }
}

kiv_sys_result lock_on_opening(int descriptor, std::uint32_t flags) {
  const int kind = flags & KIV_O_EXLOCK ? LOCK_EX : LOCK_SH;
  const kiv_sys_result locked = try_lock([&] { return flock(descriptor, kind | LOCK_NB); });
  if (locked.failed() || !(flags & KIV_O_TRUNC)) return locked;
  return call_host([&] { return ftruncate(descriptor, 0); });
}

short host_lock_type(kiv_lock_type type) {
  if (type == kiv_lock_type::shared) return F_RDLCK;
  return type == kiv_lock_type::exclusive ? F_WRLCK : F_UNLCK;
}

class RegularFile final : public kiv::VectoredFile {
 public:
  using VectoredFile::VectoredFile;
  ~RegularFile() override {
    if (is_open_) ::close(descriptor());
  }

  kiv_sys_result sync(unsigned) override {
    return call_host_on_worker(disk(), [this] { return fsync(descriptor()); });
  }
  kiv_sys_result close() override { return kiv_co_file_close_fd(release()); }

  int release() {
    KIV_ASSERT(is_open_);
    is_open_ = false;
    return descriptor();
  }

 private:
  kiv_disk disk() {
    if (!disk_) disk_ = kiv_disk_of(descriptor());
    return *disk_;
  }

  kiv_sys_result read_into(std::span<const iovec> buffers, std::uint64_t offset,
                           unsigned flags) override {
    kiv::IoVector vector(buffers);
    if (vector.size() <= kMaxReadOnLoop && kiv_in_coroutine()) read_cached(vector, offset);
    if (vector.finished()) return kiv_sys_result::counted(vector.size());
    return transfer_on_worker(preadv, vector, offset, flags);
  }
  kiv_sys_result write_from(std::span<const iovec> buffers, std::uint64_t offset,
                            unsigned flags) override {
    kiv::IoVector vector(buffers);
    return transfer_on_worker(pwritev, vector, offset, flags);
  }

  // A short or failed try tells nothing about the file: only a worker finds its end or an error.
  void read_cached(kiv::IoVector& vector, std::uint64_t offset) {
    // The host takes an offset of -1 for the descriptor's own position.
    if (!can_read_cached_ || offset > INT64_MAX) return;
    kiv::give_way_if_due();
    const std::span<iovec> pieces = vector.next();
    const kiv_sys_result result = kiv_sys_result::of_call(
        Platform::ReadCached(descriptor(), pieces.data(), pieces.size(), offset));
    if (result.errno_value() == ENOTSUP) can_read_cached_ = false;
    vector.advance(result.count());
  }

  kiv_sys_result transfer_on_worker(ssize_t (*call)(int, const iovec*, int, off_t),
                                    kiv::IoVector& vector, std::uint64_t offset, unsigned flags) {
    const auto step = [&](std::span<iovec> rest, std::size_t done) {
      return call_host([&] { return call(descriptor(), rest.data(), rest.size(), offset + done); });
    };
    return kiv_co_filejob(disk(), [&] { return kiv::transfer(vector, flags, step); });
  }

  bool is_open_ = true;
  bool can_read_cached_ = true;
  std::optional<kiv_disk> disk_;
};

}  // namespace

kiv_sys_result kiv_sync_open(const std::string& path, std::uint32_t flags, std::uint32_t mode,
                             int& descriptor) {
  if ((flags & ~kKnownFlags) || (flags & KIV_O_ACCMODE) > KIV_O_RDWR)
    return kiv_sys_result::failure(EINVAL);
  if (!(flags & KIV_O_EXCL) && is_special(path)) return kiv_sys_result::failure(ENOTSUP);
  const kiv_sys_result opened = open_file(path, host_open_flags(flags), mode);
  if (opened.failed()) return opened;
  RegularFile file(opened.raw());
  const kiv_sys_result result =
      flags & kLockFlags ? lock_on_opening(file.descriptor(), flags) : KIV_OK;
  if (result.ok()) descriptor = file.release();
  return result;
}

kiv_sys_result kiv_sync_unlock(int descriptor) {
  return call_host([&] { return flock(descriptor, LOCK_UN); });
}

kiv_sys_result kiv_sync_stat(const std::string& path, std::uint32_t flags, kiv_stat& status) {
  return kiv::stat_at(AT_FDCWD, path.c_str(), flags & KIV_STAT_NOFOLLOW ? AT_SYMLINK_NOFOLLOW : 0,
                      status);
}

kiv_sys_result kiv_sync_rename(const std::string& from, const std::string& to) {
  return kiv_sys_result::of_call(std::rename(from.c_str(), to.c_str()));
}

kiv_sys_result kiv_sync_unlink(const std::string& path) {
  return kiv_sys_result::of_call(unlink(path.c_str()));
}

kiv_sys_result kiv_sync_mkdir(const std::string& path, std::uint32_t mode) {
  return kiv_sys_result::of_call(mkdir(path.c_str(), mode));
}

kiv_sys_result kiv_sync_rmdir(const std::string& path) {
  return kiv_sys_result::of_call(rmdir(path.c_str()));
}

kiv_sys_result kiv_sync_punch_hole(int descriptor, std::uint64_t offset, std::uint64_t length) {
  return call_host([&] { return Platform::PunchHole(descriptor, offset, length); });
}

kiv_sys_result kiv_sync_flush_dir(const std::string& path) {
  const kiv_sys_result opened =
      call_host([&] { return open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
  if (opened.failed()) return opened;
  const Platform::UniqueFd directory(opened.raw());
  const kiv_sys_result result = call_host([&] { return fsync(directory.Get()); });
  // So say the file systems whose directories have nothing to flush, such as some shares.
  return result.errno_value() == EINVAL ? KIV_OK : result;
}

void kiv_sync_start_write_back(int descriptor) { Platform::StartWriteBack(descriptor); }

kiv_sys_result kiv_sync_drop_cache(int descriptor) {
  return call_host([&] { return Platform::DropCachedPages(descriptor); });
}

kiv_disk kiv_disk_of(int descriptor) { return kiv_disk{Platform::MountOf(descriptor)}; }
kiv_disk kiv_disk_of(const std::string& path) { return kiv_disk{Platform::MountOf(path)}; }

kiv_co_file_ptr kiv_co_file_alloc_regular(int descriptor) {
  return std::make_unique<RegularFile>(descriptor);
}

int kiv_co_file_release_fd(kiv_co_file_ptr file) {
  auto* regular = dynamic_cast<RegularFile*>(file.get());
  KIV_ASSERT(regular);
  return regular->release();
}

kiv_sys_result kiv_co_file_open(const std::string& path, std::uint32_t flags, std::uint32_t mode,
                                kiv_co_file_ptr& file) {
  int descriptor = -1;
  const kiv_sys_result result = kiv_co_filejob(
      kiv_disk_of(path), [&] { return kiv_sync_open(path, flags, mode, descriptor); });
  if (result.ok()) file = kiv_co_file_alloc_regular(descriptor);
  return result;
}

kiv_sys_result kiv_co_file_close_fd(int descriptor) {
  // Never repeated: the descriptor is gone even if the call was interrupted.
  return kiv_co_filejob(kiv_disk_of(descriptor),
                        [descriptor] { return kiv_sys_result::of_call(close(descriptor)); });
}

kiv_sys_result kiv_co_file_unlink(const std::string& path) {
  return kiv_co_filejob(kiv_disk_of(path), [&] { return kiv_sync_unlink(path); });
}

kiv_sys_result kiv_co_file_fstat(int descriptor, kiv_stat& status) {
  return kiv_co_filejob(kiv_disk_of(descriptor),
                        [&] { return kiv::stat_open_file(descriptor, status); });
}

kiv_sys_result kiv_co_file_getfsize(int descriptor, std::uint64_t& size) {
  kiv_stat status;
  const kiv_sys_result result = kiv_co_file_fstat(descriptor, status);
  if (result.ok()) size = status.size;
  return result;
}

kiv_sys_result kiv_co_file_ftruncate(int descriptor, std::uint64_t size) {
  return call_host_on_worker(kiv_disk_of(descriptor),
                             [&] { return ftruncate(descriptor, static_cast<off_t>(size)); });
}

kiv_sys_result kiv_co_file_lock(int descriptor, kiv_lock_type type, std::int64_t offset,
                                std::int64_t length) {
  struct flock range {};
  range.l_type = host_lock_type(type);
  range.l_whence = SEEK_SET;
  range.l_start = offset;
  range.l_len = length;
  return kiv_co_filejob(kiv_disk_of(descriptor), [&] {
    return try_lock([&] { return fcntl(descriptor, F_OFD_SETLK, &range); });
  });
}
