// The machine's own file systems as a back end, network shares included.
//
// Files are made with mode 0600 and folders with 0700. An absolute name given to a directory must
// exist. The reads and writes of one file may overlap, and the disk starts on what was written
// after every few MiB, so that `sync` finds little left to do.
//
// Locks never wait: one that is held elsewhere is KIV_ERR_LOCKED, and leaves the file's own as it
// was. Readers go on beside one writer; the exclusive holder is alone. The way from read to write
// or exclusive, and back, leads through none: anything else is a fatal report. On a share `lock`
// does nothing, and the opening itself takes a lock: exclusive for writing, else shared.
//
// A failure of the host is logged, and recorded with AR_ERROR_KIND_ERRNO unless the record holds
// an earlier one. Whatever takes an `ar_error` runs in a coroutine.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "libkiv_io/file.h"
#include "libkiv_io/local_file.h"
#include "libvornik/handles.h"
#include "platform/export.h"

// In whose name a directory is used. With neither `identity` nor `release` it is no token.
struct ar_io_token {
  uint64_t identity = 0;
  void* context = nullptr;
  // Asked before the files of a share are opened again after a failure.
  int (*retry)(void* context, void* caller) = nullptr;
  void (*release)(void* context) = nullptr;
};

// `path` must exist. The token (or null) is released with the last handle opened from this one, or
// at once after a failure.
TRELVIK_EXPORT int ar_io_open_local_dir(const std::string& path, const ar_io_token* token,
                                        ar_io_dir** dir, ar_error* error);
// `flags` are KIV_O_ flags; the token is not used. A read-only file has no slots that write.
TRELVIK_EXPORT int ar_io_open_local_file(const std::string& path, uint32_t flags,
                                         const ar_io_token* token, ar_io_file** file,
                                         ar_error* error);

TRELVIK_EXPORT bool ar_io_dir_is_local(const ar_io_dir* dir);
// For both, a handle of another back end is a fatal report.
TRELVIK_EXPORT int ar_io_local_dir_open_file(ar_io_dir* dir, const std::string& name,
                                             uint32_t flags, ar_io_file** file, ar_error* error);
TRELVIK_EXPORT kiv_co_file& ar_io_file_local_get_file(ar_io_file* file);

// What the `retry` of the directory's token says; 0 without one, and for other back ends.
TRELVIK_EXPORT int ar_io_dir_local_retry(ar_io_dir* dir, void* caller);

// Paths.

// Whether `path`, or the folder that it would be made in, lies on a network share. It blocks.
TRELVIK_EXPORT bool ar_io_local_path_is_network(const std::string& path);
// The absolute path, without symbolic links, of something that exists.
TRELVIK_EXPORT int ar_io_make_local_abs_path(const std::string& path, std::string* resolved,
                                             ar_error* error);
// An absolute `name` is a fatal report.
TRELVIK_EXPORT std::string ar_io_append_local_path(std::string_view base, std::string_view name);
// Gives what stands before the last '/' ("." without one) and leaves what follows it in `path`.
TRELVIK_EXPORT std::string ar_io_get_dir_path(std::string_view* path);

// Logs and records a failure of the host, and gives its negated runtime error number. Success
// gives its count. `operation` is a literal.
TRELVIK_EXPORT int ar_io_convert_sys_err(kiv_sys_result result, const char* operation,
                                         const std::string& path, ar_error* error);

// Tokens.

// A counted copy, whose end releases the token; null for no token.
TRELVIK_EXPORT std::shared_ptr<const ar_io_token> ar_io_token_create(const ar_io_token* token);
// This host acts in nobody else's name: impersonating gives 0 and a null `undo`, undoing it does
// nothing.
TRELVIK_EXPORT int ar_io_impersonate_token(const ar_io_token* token, const std::string& path,
                                           void** undo, ar_error* error);
TRELVIK_EXPORT void ar_io_undo_impersonate_token(const ar_io_token* token, void* undo);

// How descriptors are opened, closed and locked, for a program that keeps track of its own. `open`
// is called on a worker, `close` and `lock` in a coroutine.
struct ar_safe_posix_calls {
  decltype(&kiv_sync_open) open = kiv_sync_open;
  decltype(&kiv_co_file_close_fd) close = kiv_co_file_close_fd;
  decltype(&kiv_co_file_lock) lock = kiv_co_file_lock;
};

// Replaces the calls for the whole program, while none of them is in use.
TRELVIK_EXPORT void ar_safe_posix_init(const ar_safe_posix_calls& calls);
TRELVIK_EXPORT kiv_sys_result ar_safe_posix_sync_open(const std::string& path, uint32_t flags,
                                                      uint32_t mode, int& descriptor);
TRELVIK_EXPORT kiv_sys_result ar_safe_posix_close(int descriptor);
