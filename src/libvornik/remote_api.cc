#include "libvornik/remote_api.h"

#include "libkiv_io/error.h"
#include "libkiv_io/process.h"

namespace {

template <typename Handle, typename Result, typename... Parameters, typename... Arguments>
Result call_slot(Handle* handle, Result (*slot)(Handle*, Parameters...), Arguments&... arguments) {
  if (slot == nullptr) return static_cast<Result>(-KIV_ERR_NOT_SUPPORTED);
  return run_in(*handle->process, [&] { return slot(handle, arguments...); });
}

}  // namespace

int remote_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry, ar_error* error) {
  return call_slot(dir, dir->ops.find_first, flags, entry, error);
}

int remote_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return call_slot(dir, dir->ops.find_next, entry, error);
}

void remote_dir_find_close(ar_io_dir* dir, kiv_dirent* entry) {
  call_slot(dir, dir->ops.find_close, entry);
}

int remote_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                        ar_error* error) {
  return call_slot(dir, dir->ops.open_dir, name, opened, error);
}

int remote_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags, ar_io_file** file,
                         ar_error* error) {
  return call_slot(dir, dir->ops.open_file, name, flags, file, error);
}

int remote_dir_rename_file(ar_io_dir* dir, const std::string& old_name, const std::string& new_name,
                           ar_error* error) {
  return call_slot(dir, dir->ops.rename_file, old_name, new_name, error);
}

int remote_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_slot(dir, dir->ops.unlink_file, name, error);
}

int remote_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t flags, kiv_stat* status,
                    ar_error* error) {
  return call_slot(dir, dir->ops.stat, name, flags, status, error);
}

int remote_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_slot(dir, dir->ops.mkdir, name, error);
}

int remote_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive, ar_error* error) {
  return call_slot(dir, dir->ops.rmdir, name, recursive, error);
}

int remote_file_get_file_size(ar_io_file* file, uint64_t* size, ar_error* error) {
  return call_slot(file, file->ops.get_file_size, size, error);
}

int remote_file_pread(ar_io_file* file, void* buffer, uint32_t length, uint64_t offset,
                      ar_error* error) {
  return call_slot(file, file->ops.pread, buffer, length, offset, error);
}

int remote_file_pwrite(ar_io_file* file, uint8_t write_class, const void* buffer, uint32_t length,
                       uint64_t offset, ar_error* error) {
  return call_slot(file, file->ops.pwrite, write_class, buffer, length, offset, error);
}

int remote_file_sync(ar_io_file* file, uint32_t flags, ar_error* error) {
  return call_slot(file, file->ops.sync, flags, error);
}

int remote_file_trunc(ar_io_file* file, uint64_t size, ar_error* error) {
  return call_slot(file, file->ops.trunc, size, error);
}

int remote_file_punch_holes(ar_io_file* file, std::span<const ar_io_range> ranges,
                            ar_error* error) {
  return call_slot(file, file->ops.punch_holes, ranges, error);
}

int remote_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error) {
  return call_slot(file, file->ops.stat, status, error);
}

int remote_file_close(ar_io_file* file, ar_error* error) {
  return call_slot(file, file->ops.close, error);
}

int remote_file_lock(ar_io_file* file, ar_lock_kind kind, ar_error* error) {
  return call_slot(file, file->ops.lock, kind, error);
}

void remote_file_set_log_tag(ar_io_file* file, const char* format, va_list arguments) {
  call_slot(file, file->ops.set_log_tag, format, arguments);
}

void remote_dir_put(ar_io_dir* dir) {
  if (dir == nullptr) return;
  if (kiv_in_evloop()) {
    ar_io_dir_put(dir);
  } else {
    run_in(*dir->process, [dir] { ar_io_dir_put(dir); });
  }
}

void remote_ar_io_orvel_set_ops_timeout(kiv_process* process,
                                        const ar_io_orvel_timeouts* timeouts) {
  run_in(*process, [timeouts] { ar_io_orvel_set_ops_timeout(timeouts); });
}

int remote_ar_io_open_orvel_dir(kiv_process* process, orvel_client* client, const std::string& path,
                                ar_io_dir** dir, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_orvel_dir_cl(client, path, dir, error); });
}
