// Directory and file handles: how everything above reaches a storage without knowing its kind.
//
// A back end makes the handles and fills their operation tables; a null slot is an operation that
// it does not offer. Slots run in a coroutine of the handle's process (plain threads use
// remote_api.h) and return 0, a count or a negated runtime error number.
#pragma once

#include <sys/uio.h>

#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>

#include "libkiv_io/listing.h"
#include "libkiv_io/local_file.h"
#include "libvornik/error.h"
#include "platform/export.h"

struct ar_io_dir;
struct ar_io_file;
struct kiv_process;

enum ar_lock_kind : int32_t {
  AR_LOCK_NONE = -1,
  AR_LOCK_READ = 0,
  AR_LOCK_WRITE = 1,
  AR_LOCK_EXCLUSIVE = 2,
};

// For log lines. Any other value is a fatal report.
TRELVIK_EXPORT const char* ar_lock_to_string(ar_lock_kind kind);

// The bits of `ar_io_dir::features`.
enum ar_io_feature : uint32_t {
  AR_IO_MULTIVOLUME = 0x1,
  AR_IO_UNLINK_WHILE_OPEN = 0x2,
  AR_IO_LOCAL = 0x4,
  AR_IO_BACKSLASH_PATHS = 0x8,
  AR_IO_NO_READ_AHEAD = 0x10,
  AR_IO_SERIAL_READS = 0x20,
  AR_IO_SEPARATE_WRITE_CLASSES = 0x40,
  AR_IO_OBJECT_STORAGE = 0x80,
  AR_IO_GROW_IN_STEPS = 0x100,
  AR_IO_REOPEN_AFTER_ERROR = 0x200,
  AR_IO_NETWORK_SHARE = 0x400,
};

// Flag of `sync`: the storage service also takes a snapshot.
inline constexpr uint32_t AR_IO_SYNC_SNAPSHOT = 1;

struct ar_io_range {
  uint64_t offset;
  uint64_t length;
};

// A name is relative to the directory or, where the back end allows it, absolute.
struct ar_io_dir_ops {
  // Positive with an entry, 0 at the end. Unless `find_first` fails, it gives a record that needs
  // `find_close`, also for an empty directory. Its flag is KIV_DIRENT_STAT.
  int (*find_first)(ar_io_dir*, uint32_t flags, kiv_dirent** entry, ar_error*) = nullptr;
  int (*find_next)(ar_io_dir*, kiv_dirent* entry, ar_error*) = nullptr;
  void (*find_close)(ar_io_dir*, kiv_dirent* entry) = nullptr;

  int (*open_dir)(ar_io_dir*, const std::string& name, ar_io_dir** dir, ar_error*) = nullptr;
  // `flags` are KIV_O_ flags, not the host's.
  int (*open_file)(ar_io_dir*, const std::string& name, uint32_t flags, ar_io_file** file,
                   ar_error*) = nullptr;
  int (*rename_file)(ar_io_dir*, const std::string& old_name, const std::string& new_name,
                     ar_error*) = nullptr;
  int (*unlink_file)(ar_io_dir*, const std::string& name, ar_error*) = nullptr;
  // Completes the deletions that `unlink_file` has queued; null where they are immediate.
  int (*unlink_commit)(ar_io_dir*, ar_error*) = nullptr;
  int (*stat)(ar_io_dir*, const std::string& name, uint32_t flags, kiv_stat*, ar_error*) = nullptr;
  int (*mkdir)(ar_io_dir*, const std::string& name, ar_error*) = nullptr;
  int (*rmdir)(ar_io_dir*, const std::string& name, uint32_t recursive, ar_error*) = nullptr;
  // Makes the directory's names durable: which files were made, renamed and unlinked. Null where
  // each such change is durable by itself.
  int (*sync)(ar_io_dir*, ar_error*) = nullptr;
  // For `ar_io_dir_put` alone: frees the private data and calls `ar_io_dir_destroy`.
  int (*close)(ar_io_dir*) = nullptr;
};

struct ar_io_file_ops {
  int (*get_file_size)(ar_io_file*, uint64_t* size, ar_error*) = nullptr;
  // The largest size that the file may have. Does not wait.
  uint64_t (*get_max_size)(ar_io_file*) = nullptr;
  // Transfers give the number of bytes; a read gives fewer than asked at the end of the file.
  int (*pread)(ar_io_file*, void* buffer, uint32_t length, uint64_t offset, ar_error*) = nullptr;
  int (*pwrite)(ar_io_file*, uint8_t write_class, const void* buffer, uint32_t length,
                uint64_t offset, ar_error*) = nullptr;
  int (*preadv)(ar_io_file*, std::span<const iovec> pieces, uint64_t offset, ar_error*) = nullptr;
  int (*pwritev)(ar_io_file*, uint8_t write_class, std::span<const iovec> pieces, uint64_t offset,
                 ar_error*) = nullptr;
  int (*sync)(ar_io_file*, uint32_t flags, ar_error*) = nullptr;
  int (*trunc)(ar_io_file*, uint64_t size, ar_error*) = nullptr;
  int (*punch_holes)(ar_io_file*, std::span<const ar_io_range> ranges, ar_error*) = nullptr;
  int (*stat)(ar_io_file*, kiv_stat*, ar_error*) = nullptr;
  // Leaves the file to its owner alone or, with a file of the same directory as a `model`, to
  // whoever may use that one. Null where files never have modes.
  int (*set_access)(ar_io_file*, ar_io_file* model, ar_error*) = nullptr;
  // Frees the handle, whatever it returns: a last flush may fail.
  int (*close)(ar_io_file*, ar_error*) = nullptr;
  int (*lock)(ar_io_file*, ar_lock_kind kind, ar_error*) = nullptr;
  // Names the file in the back end's log lines.
  void (*set_log_tag)(ar_io_file*, const char* format, va_list arguments) = nullptr;
};

// Counted, on the event loop only.
struct ar_io_dir {
  kiv_process* process = nullptr;
  std::string path;
  void* private_data = nullptr;
  uint32_t refcount = 1;
  uint32_t features = 0;
  ar_io_dir_ops ops;
  // Tells the storage, and the account on it, from all others: under two handles with the same text
  // a path leads to the same file. Empty if that is not known.
  std::string storage;
};

// Has one owner, who calls its `close`.
struct ar_io_file {
  kiv_process* process = nullptr;
  std::string path;
  ar_io_file_ops ops;
  void* private_data = nullptr;
  // Moves on when a read has found the file changed, by whomever, since the read before. It may do
  // so without need, and stays 0 where nobody else can write to an open file.
  uint64_t version = 0;
};

// For back ends: a handle of the current process with one reference, and its end at none.
TRELVIK_EXPORT ar_io_dir* ar_io_dir_create(const std::string& path);
TRELVIK_EXPORT void ar_io_dir_destroy(ar_io_dir* dir);

TRELVIK_EXPORT ar_io_dir* ar_io_dir_get(ar_io_dir* dir);
// Accepts null. The last reference runs `close` and gives its result; the others give 0.
TRELVIK_EXPORT int ar_io_dir_put(ar_io_dir* dir);

[[gnu::format(printf, 2, 3)]] TRELVIK_EXPORT void ar_io_file_set_log_tag(ar_io_file* file,
                                                                         const char* format, ...);
