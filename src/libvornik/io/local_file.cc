#include <sys/stat.h>

#include <cstdlib>
#include <memory>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_io/system.h"
#include "libvornik/io/local_name.h"
#include "libvornik/local.h"
#include "platform/access_lists.h"
#include "platform/file_control.h"
#include "platform/largest_file_size.h"
#include "platform/missing_locks.h"

namespace {

constexpr uint32_t kFileMode = 0600;

// The bytes whose record locks stand for the file's lock, far beyond the end of any file.
constexpr int64_t kReaderByte = INT64_MAX - 1;
constexpr int64_t kWriterByte = INT64_MAX - 2;

// Left alone, the host would keep all that is written in its cache until the sync.
constexpr uint64_t kWriteBackBytes = 4 << 20;

// The time of a change moves in steps. While it is this young, another change may leave no trace.
constexpr int64_t kYoungNs = 20'000'000;

ar_safe_posix_calls posix_calls;

struct lock_byte {
  int64_t offset;
  kiv_lock_type held = kiv_lock_type::unlocked;
};

struct local_file final : ar_io_file {
  int descriptor() const { return kiv_co_file_fd(*host_file); }

  kiv_co_file_ptr host_file;
  lock_byte reader{kReaderByte};
  lock_byte writer{kWriterByte};
  bool is_locked_whole = false;  // By the opening, on a share.
  Platform::FileState state;     // As the last read, or the opening, has left it.
  bool is_settled = false;       // Whether a later change would show in it.
  uint64_t written = 0;          // Since the last write-back began.
  kiv_co_ref write_back;         // It uses the descriptor.
};

local_file& local_file_of(ar_io_file* file) {
  return *static_cast<local_file*>(file->private_data);
}

int local_file_get_size(ar_io_file* file, uint64_t* size, ar_error* error) {
  const kiv_sys_result result = kiv_co_file_getfsize(local_file_of(file).descriptor(), *size);
  return ar_io_convert_sys_err(result, "kiv_co_file_getfsize", file->path, error);
}

uint64_t local_file_get_max_size(ar_io_file* file) {
  return Platform::LargestFileSize(local_file_of(file).descriptor());
}

// Comes behind each read: whoever copies something over the file writes as its owner does.
void note_changes(local_file& file) {
  Platform::FileState state;
  if (Platform::GetKnownState(file.descriptor(), state) != 0) return;
  if (file.is_settled && state == file.state) return;
  const int64_t age_ns = static_cast<int64_t>(get_real_time_ms()) * 1'000'000 - state.changed_ns;
  file.state = state;
  file.is_settled = std::abs(age_ns) > kYoungNs;
  ++file.version;
}

int local_file_pread(ar_io_file* file, void* buffer, uint32_t length, uint64_t offset,
                     ar_error* error) {
  const kiv_sys_result result =
      kiv_co_file_read(*local_file_of(file).host_file, buffer, length, offset);
  note_changes(local_file_of(file));
  return ar_io_convert_sys_err(result, "kiv_co_file_read", file->path, error);
}

int local_file_preadv(ar_io_file* file, std::span<const iovec> pieces, uint64_t offset,
                      ar_error* error) {
  const kiv_sys_result result = kiv_co_file_readv(*local_file_of(file).host_file, pieces, offset);
  note_changes(local_file_of(file));
  return ar_io_convert_sys_err(result, "kiv_co_file_readv", file->path, error);
}

// The write-back runs beside the next writes: starting it takes about as long as they do.
void count_written(local_file& file, size_t count) {
  file.written += count;
  if (file.written < kWriteBackBytes || !kiv_co_is_done(file.write_back)) return;
  file.written = 0;
  file.write_back = kiv_co_create(nullptr, [descriptor = file.descriptor()] {
    kiv_co_filejob(kiv_disk_of(descriptor),
                   [descriptor] { kiv_sync_start_write_back(descriptor); });
    return 0;
  });
}

int local_file_pwrite(ar_io_file* file, uint8_t /*write_class*/, const void* buffer,
                      uint32_t length, uint64_t offset, ar_error* error) {
  const kiv_sys_result result =
      kiv_co_file_write(*local_file_of(file).host_file, buffer, length, offset);
  count_written(local_file_of(file), result.count());
  return ar_io_convert_sys_err(result, "kiv_co_file_write", file->path, error);
}

int local_file_pwritev(ar_io_file* file, uint8_t /*write_class*/, std::span<const iovec> pieces,
                       uint64_t offset, ar_error* error) {
  const kiv_sys_result result = kiv_co_file_writev(*local_file_of(file).host_file, pieces, offset);
  count_written(local_file_of(file), result.count());
  return ar_io_convert_sys_err(result, "kiv_co_file_writev", file->path, error);
}

int local_file_sync(ar_io_file* file, uint32_t /*flags*/, ar_error* error) {
  local_file_of(file).written = 0;
  const kiv_sys_result result = kiv_co_file_sync(*local_file_of(file).host_file);
  return ar_io_convert_sys_err(result, "kiv_co_file_sync", file->path, error);
}

int local_file_trunc(ar_io_file* file, uint64_t size, ar_error* error) {
  const kiv_sys_result result = kiv_co_file_ftruncate(local_file_of(file).descriptor(), size);
  return ar_io_convert_sys_err(result, "kiv_co_file_ftruncate", file->path, error);
}

int local_file_punch_holes(ar_io_file* file, std::span<const ar_io_range> ranges, ar_error* error) {
  const int descriptor = local_file_of(file).descriptor();
  const kiv_sys_result result = kiv_co_filejob(kiv_disk_of(descriptor), [&] {
    for (const ar_io_range& range : ranges) {
      const kiv_sys_result punched = kiv_sync_punch_hole(descriptor, range.offset, range.length);
      if (punched.failed()) return punched;
    }
    return KIV_OK;
  });
  return ar_io_convert_sys_err(result, "kiv_sync_punch_hole", file->path, error);
}

int local_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error) {
  const kiv_sys_result result = kiv_co_file_fstat(local_file_of(file).descriptor(), *status);
  return ar_io_convert_sys_err(result, "kiv_co_file_fstat", file->path, error);
}

// A file system without modes refuses, and there a new file would be no more private.
int local_file_set_access(ar_io_file* file, ar_io_file* model, ar_error* /*error*/) {
  const int descriptor = local_file_of(file).descriptor();
  kiv_co_filejob(kiv_disk_of(descriptor), [&] {
    const int result = fchmod(descriptor, kFileMode);
    if (model != nullptr) Platform::ShareLike(descriptor, local_file_of(model).descriptor());
    return result;
  });
  return 0;
}

// A program that another thread is starting has a copy of the descriptor until it calls `exec`, and
// a forked child for as long as it lives. Closing alone would leave the locks to them.
void give_locks_up(local_file& file) {
  for (lock_byte* byte : {&file.reader, &file.writer}) {
    if (byte->held == kiv_lock_type::unlocked) continue;
    static_cast<void>(
        posix_calls.lock(file.descriptor(), kiv_lock_type::unlocked, byte->offset, 1));
  }
  if (file.is_locked_whole) {
    static_cast<void>(kiv_co_filejob([&file] { return kiv_sync_unlock(file.descriptor()); }));
  }
}

int local_file_close(ar_io_file* file, ar_error* error) {
  const std::unique_ptr<local_file> local(&local_file_of(file));
  kiv_co_join(local->write_back);
  give_locks_up(*local);
  const int descriptor = kiv_co_file_release_fd(std::move(local->host_file));
  return ar_io_convert_sys_err(ar_safe_posix_close(descriptor), "kiv_co_file_close", file->path,
                               error);
}

// For the calls that take a lock.
int convert_lock_err(kiv_sys_result result, const char* operation, const std::string& path,
                     ar_error* error) {
  ar_error details;
  const int converted = ar_io_convert_sys_err(result, operation, path, &details);
  const bool without_locks = result.failed() && Platform::IsWithoutLocks(result.errno_value());
  if (without_locks) details.message = "The file system has no locks, and an archive needs them";
  ar_error_test_and_set(error, &details);
  if (without_locks) return -KIV_ERR_NOT_SUPPORTED;
  return result == KIV_TRY_AGAIN ? -KIV_ERR_LOCKED : converted;
}

int set_lock(local_file& file, lock_byte& byte, kiv_lock_type type, ar_error* error) {
  if (byte.held == type) return 0;
  const kiv_sys_result result = posix_calls.lock(file.descriptor(), type, byte.offset, 1);
  if (result.ok()) byte.held = type;
  return convert_lock_err(result, "fcntl", file.path, error);
}

int lock_exclusively(local_file& file, ar_error* error) {
  const kiv_lock_type before = file.writer.held;
  if (const int result = set_lock(file, file.writer, kiv_lock_type::exclusive, error))
    return result;
  const int result = set_lock(file, file.reader, kiv_lock_type::exclusive, error);
  // Whoever was refused must not keep the writers out.
  if (result != 0) set_lock(file, file.writer, before, error);
  return result;
}

int local_file_lock(ar_io_file* handle, ar_lock_kind kind, ar_error* error) {
  local_file& file = local_file_of(handle);
  switch (kind) {
    case AR_LOCK_NONE:
      if (const int result = set_lock(file, file.reader, kiv_lock_type::unlocked, error))
        return result;
      return set_lock(file, file.writer, kiv_lock_type::unlocked, error);
    case AR_LOCK_READ:
      KIV_ASSERT(file.writer.held == kiv_lock_type::unlocked);
      return set_lock(file, file.reader, kiv_lock_type::shared, error);
    case AR_LOCK_WRITE:
      KIV_ASSERT(file.reader.held != kiv_lock_type::shared);
      if (const int result = set_lock(file, file.reader, kiv_lock_type::unlocked, error))
        return result;
      return set_lock(file, file.writer, kiv_lock_type::exclusive, error);
    case AR_LOCK_EXCLUSIVE:
      KIV_ASSERT(file.reader.held != kiv_lock_type::shared);
      return lock_exclusively(file, error);
  }
  kiv_bug();
}

bool is_writable(uint32_t flags) { return (flags & KIV_O_ACCMODE) != KIV_O_RDONLY; }

ar_io_file_ops operations(uint32_t flags, bool on_share) {
  ar_io_file_ops ops = {.get_file_size = local_file_get_size,
                        .get_max_size = local_file_get_max_size,
                        .pread = local_file_pread,
                        .preadv = local_file_preadv,
                        .stat = local_file_stat,
                        .close = local_file_close,
                        .lock = local_file_lock,
                        .set_log_tag = [](ar_io_file*, const char*, va_list) {}};
  if (on_share) ops.lock = [](ar_io_file*, ar_lock_kind, ar_error*) { return 0; };
  if (!is_writable(flags)) return ops;
  ops.pwrite = local_file_pwrite;
  ops.pwritev = local_file_pwritev;
  ops.sync = local_file_sync;
  ops.trunc = local_file_trunc;
  ops.punch_holes = local_file_punch_holes;
  ops.set_access = local_file_set_access;
  return ops;
}

// After a failure the engine opens the files of a share again and reads back what it has written.
// That must come from the server, not from the host's cache.
int forget_cached_pages(ar_io_file* file, ar_error* error) {
  const int descriptor = local_file_of(file).descriptor();
  const kiv_sys_result result =
      kiv_co_filejob(kiv_disk_of(descriptor), [&] { return kiv_sync_drop_cache(descriptor); });
  return ar_io_convert_sys_err(result, "kiv_sync_drop_cache", file->path, error);
}

int open_local_file(const std::string& path, uint32_t flags, bool by_rule, ar_io_file** file,
                    ar_error* error) {
  ar_error refusal;
  bool on_share = false;
  int descriptor = -1;
  const kiv_sys_result opened = kiv_co_filejob(kiv_disk_of(path), [&] {
    on_share = ar_io_local_path_is_network(path);
    if (on_share) flags |= is_writable(flags) ? KIV_O_EXLOCK : KIV_O_SHLOCK;
    return by_rule ? ar_io_open_by_rule(path, flags, kFileMode, descriptor, refusal)
                   : ar_safe_posix_sync_open(path, flags, kFileMode, descriptor);
  });
  if (opened.failed()) {
    kiv_log(KIV_LOG_ERROR, "io: failed to open '%s' (%s=%d)", path.c_str(), "errno", opened.raw());
    ar_error_test_and_set(error, &refusal);
    return convert_lock_err(opened, "kiv_sync_open", path, error);
  }

  auto* local = new local_file;
  local->process = kiv_current_process();
  local->path = path;
  local->ops = operations(flags, on_share);
  local->private_data = local;
  local->host_file = kiv_co_file_alloc_regular(descriptor);
  local->is_locked_whole = on_share;
  note_changes(*local);
  local->version = 0;
  if (const int result = on_share ? forget_cached_pages(local, error) : 0) {
    local_file_close(local, error);
    return result;
  }
  *file = local;
  return 0;
}

}  // namespace

int ar_io_open_local_file(const std::string& path, uint32_t flags, const ar_io_token* /*token*/,
                          ar_io_file** file, ar_error* error) {
  return open_local_file(path, flags, false, file, error);
}

int ar_io_open_local_name(const std::string& path, uint32_t flags, ar_io_file** file,
                          ar_error* error) {
  return open_local_file(path, flags, true, file, error);
}

kiv_co_file& ar_io_file_local_get_file(ar_io_file* file) {
  KIV_ASSERT(file->ops.close == local_file_close);
  return *local_file_of(file).host_file;
}

void ar_safe_posix_init(const ar_safe_posix_calls& calls) { posix_calls = calls; }

kiv_sys_result ar_safe_posix_sync_open(const std::string& path, uint32_t flags, uint32_t mode,
                                       int& descriptor) {
  return posix_calls.open(path, flags, mode, descriptor);
}

kiv_sys_result ar_safe_posix_close(int descriptor) { return posix_calls.close(descriptor); }
