#include <climits>
#include <memory>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/poisoned.h"
#include "libkiv_io/process.h"
#include "liborvel_client/file.h"
#include "libvornik/io/orvel_call.h"
#include "libvornik/orvel.h"

namespace {

struct service_file : ar_io_file, poisoned_when_freed {};

struct file_data : poisoned_when_freed {
  orvel_client* client;  // Counted: the open file needs it.
  orvel_file* file;
  ar_io_orvel_timeouts timeouts;
};

int service_file_close(ar_io_file* handle, ar_error* error);

file_data& data_of(ar_io_file* handle) {
  KIV_ASSERT(handle->ops.close == service_file_close);
  return *static_cast<file_data*>(handle->private_data);
}

// Runs a function of the client on the handle's file.
template <typename Function, typename... Arguments>
int call(ar_io_file* handle, ar_io_orvel_operation operation, Function function,
         Arguments... arguments) {
  const file_data& data = data_of(handle);
  const orvel_call_scope scope(data.timeouts, operation, orvel_file_get_log_tag(data.file));
  return function(data.file, arguments...);
}

int service_file_get_size(ar_io_file* handle, uint64_t* size, ar_error* error) {
  const int result = orvel_file_get_size(data_of(handle).file, size);
  return ar_orvel_error(result, handle->path, "orvel_file_get_size", error);
}

int service_file_pread(ar_io_file* handle, void* buffer, uint32_t length, uint64_t offset,
                       ar_error* error) {
  const int result = length > INT_MAX ? -KIV_ERR_INVALID_PARAMS
                                      : call(handle, AR_ORVEL_READ, orvel_file_pread, offset,
                                             static_cast<int>(length), buffer);
  return ar_orvel_error(result, handle->path, "orvel_file_pread", error);
}

int service_file_pwritev(ar_io_file* handle, uint8_t /*write_class*/, std::span<const iovec> pieces,
                         uint64_t offset, ar_error* error) {
  const int result = offset != orvel_file_get_append_offset(data_of(handle).file)
                         ? -KIV_ERR_INVALID_PARAMS
                         : call(handle, AR_ORVEL_WRITE, orvel_file_append, pieces.data(),
                                static_cast<int>(pieces.size()));
  return ar_orvel_error(result, handle->path, "orvel_file_append", error);
}

int service_file_pwrite(ar_io_file* handle, uint8_t write_class, const void* buffer,
                        uint32_t length, uint64_t offset, ar_error* error) {
  const iovec piece{const_cast<void*>(buffer), length};
  return service_file_pwritev(handle, write_class, {&piece, 1}, offset, error);
}

int service_file_sync(ar_io_file* handle, uint32_t flags, ar_error* error) {
  const uint32_t sync_flags = flags & AR_IO_SYNC_SNAPSHOT ? kOrvelSyncSnapshot : 0;
  const int result = call(handle, AR_ORVEL_WRITE, orvel_file_sync, sync_flags);
  return ar_orvel_error(result, handle->path, "orvel_file_sync", error);
}

int service_file_trunc(ar_io_file* handle, uint64_t size, ar_error* error) {
  if (size != 0) {
    kiv_log(KIV_LOG_ERROR, "ar_io_file_orvel is append-only, can only truncate() it to zero size");
    return -KIV_ERR_NOT_SUPPORTED;
  }
  const int result = call(handle, AR_ORVEL_WRITE, orvel_file_trunc);
  return ar_orvel_error(result, handle->path, "orvel_file_trunc", error);
}

int service_file_punch_holes(ar_io_file* handle, std::span<const ar_io_range> ranges,
                             ar_error* error) {
  std::vector<orvel_punch_range> holes;
  for (const ar_io_range& range : ranges) holes.push_back({range.offset, range.length});
  const int result = call(handle, AR_ORVEL_WRITE, orvel_file_punch_holes,
                          static_cast<int>(holes.size()), holes.data());
  return ar_orvel_error(result, handle->path, "orvel_file_punch_holes", error);
}

int service_file_stat(ar_io_file* handle, kiv_stat* status, ar_error* /*error*/) {
  orvel_file_info info;
  const int result = call(handle, AR_ORVEL_METADATA, orvel_file_get_info, &info);
  if (result >= 0) *status = orvel_info_to_stat(info);
  return result;
}

int service_file_close(ar_io_file* handle, ar_error* /*error*/) {
  const std::unique_ptr<service_file> owned(static_cast<service_file*>(handle));
  const std::unique_ptr<file_data> data(&data_of(handle));
  const int result = call(handle, AR_ORVEL_CLOSE, orvel_file_close);
  orvel_client_put(data->client);
  return result;
}

int service_file_lock(ar_io_file* handle, ar_lock_kind kind, ar_error* /*error*/) {
  // The service's lock lasts as long as the file is open; it cannot be dropped.
  if (kind < AR_LOCK_READ || kind > AR_LOCK_EXCLUSIVE) return -KIV_ERR_INVALID_PARAMS;
  constexpr int kLevels[] = {kOrvelLockRead, kOrvelLockWrite, kOrvelLockExclusive};
  return call(handle, AR_ORVEL_OPEN, orvel_file_change_lock_level, kLevels[kind]);
}

[[gnu::format(printf, 2, 0)]] void service_file_set_log_tag(ar_io_file* handle, const char* format,
                                                            va_list arguments) {
  orvel_file_set_log_tag(data_of(handle).file, format, arguments);
}

constexpr ar_io_file_ops orvel_file_ops = {
    .get_file_size = service_file_get_size,
    .pread = service_file_pread,
    .pwrite = service_file_pwrite,
    .pwritev = service_file_pwritev,
    .sync = service_file_sync,
    .trunc = service_file_trunc,
    .punch_holes = service_file_punch_holes,
    .stat = service_file_stat,
    .close = service_file_close,
    .lock = service_file_lock,
    .set_log_tag = service_file_set_log_tag,
};

// The two sets of flags use the same bits, with "create" and "truncate" the other way round.
int to_open_mode(uint32_t flags) {
  return (flags & KIV_O_ACCMODE ? kOrvelOpenWrite : kOrvelOpenRead) |
         (flags & KIV_O_CREAT ? kOrvelOpenCreate : 0) |
         (flags & KIV_O_TRUNC ? kOrvelOpenTruncate : 0);
}

}  // namespace

int orvel_open_file(orvel_client* client, const std::string& path, uint32_t flags,
                    const ar_io_orvel_timeouts& timeouts, ar_io_file** file, ar_error* error) {
  const orvel_call_scope scope(timeouts, AR_ORVEL_OPEN);
  orvel_file* opened = nullptr;
  const int result = flags & KIV_O_EXCL
                         ? -KIV_ERR_INVALID_PARAMS
                         : orvel_file_open(client, &opened, path, to_open_mode(flags));
  if (result < 0) {
    kiv_log(KIV_LOG_ERROR, "io: failed to open '%s' (kiv_err=%d)", path.c_str(), result);
    return ar_orvel_error(result, path, "orvel_file_open", error);
  }
  ar_io_wrap_orvel_file(opened, &timeouts, file);
  return 0;
}

int ar_io_open_orvel_file_cl(orvel_client* client, const std::string& path, uint32_t flags,
                             ar_io_file** file, ar_error* error) {
  return orvel_open_file(client, path, flags, orvel_timeout, file, error);
}

void ar_io_wrap_orvel_file(orvel_file* open_file, const ar_io_orvel_timeouts* timeouts,
                           ar_io_file** file) {
  auto* data = new file_data{.client = orvel_client_get(orvel_file_get_client(open_file)),
                             .file = open_file,
                             .timeouts = timeouts != nullptr ? *timeouts : orvel_timeout};
  *file = new service_file{
      {kiv_current_process(), orvel_file_get_path(open_file), orvel_file_ops, data}};
}

orvel_file* ar_io_file_orvel_get_file(ar_io_file* file) { return data_of(file).file; }

orvel_client* ar_io_orvel_get_file_client(ar_io_file* file) { return data_of(file).client; }

ar_io_orvel_timeouts& ar_io_orvel_get_file_timeout(ar_io_file* file) {
  return data_of(file).timeouts;
}
