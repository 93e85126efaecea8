// The library for plain threads.
//
// Each function runs one operation as a coroutine of the process that its object lives in, blocks
// the calling thread meanwhile, and returns the result unchanged.
#pragma once

#include "libvornik/handles.h"
#include "libvornik/orvel.h"
#include "platform/export.h"

// The slots of handles.h. An empty one is KIV_ERR_NOT_SUPPORTED at once, without an error
// record; where there is no result, nothing happens.
TRELVIK_EXPORT int remote_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry,
                                         ar_error* error);
TRELVIK_EXPORT int remote_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error);
TRELVIK_EXPORT void remote_dir_find_close(ar_io_dir* dir, kiv_dirent* entry);
TRELVIK_EXPORT int remote_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                                       ar_error* error);
TRELVIK_EXPORT int remote_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags,
                                        ar_io_file** file, ar_error* error);
TRELVIK_EXPORT int remote_dir_rename_file(ar_io_dir* dir, const std::string& old_name,
                                          const std::string& new_name, ar_error* error);
TRELVIK_EXPORT int remote_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error);
TRELVIK_EXPORT int remote_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t flags,
                                   kiv_stat* status, ar_error* error);
TRELVIK_EXPORT int remote_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error);
TRELVIK_EXPORT int remote_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive,
                                    ar_error* error);

TRELVIK_EXPORT int remote_file_get_file_size(ar_io_file* file, uint64_t* size, ar_error* error);
TRELVIK_EXPORT int remote_file_pread(ar_io_file* file, void* buffer, uint32_t length,
                                     uint64_t offset, ar_error* error);
TRELVIK_EXPORT int remote_file_pwrite(ar_io_file* file, uint8_t write_class, const void* buffer,
                                      uint32_t length, uint64_t offset, ar_error* error);
TRELVIK_EXPORT int remote_file_sync(ar_io_file* file, uint32_t flags, ar_error* error);
TRELVIK_EXPORT int remote_file_trunc(ar_io_file* file, uint64_t size, ar_error* error);
TRELVIK_EXPORT int remote_file_punch_holes(ar_io_file* file, std::span<const ar_io_range> ranges,
                                           ar_error* error);
TRELVIK_EXPORT int remote_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error);
TRELVIK_EXPORT int remote_file_close(ar_io_file* file, ar_error* error);
TRELVIK_EXPORT int remote_file_lock(ar_io_file* file, ar_lock_kind kind, ar_error* error);
TRELVIK_EXPORT void remote_file_set_log_tag(ar_io_file* file, const char* format,
                                            va_list arguments);

// `ar_io_dir_put`; this one may be called from a coroutine as well.
TRELVIK_EXPORT void remote_dir_put(ar_io_dir* dir);

TRELVIK_EXPORT void remote_ar_io_orvel_set_ops_timeout(kiv_process* process,
                                                       const ar_io_orvel_timeouts* timeouts);
// `ar_io_open_orvel_dir_cl`.
TRELVIK_EXPORT int remote_ar_io_open_orvel_dir(kiv_process* process, orvel_client* client,
                                               const std::string& path, ar_io_dir** dir,
                                               ar_error* error);
