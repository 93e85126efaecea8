// Open files. A file grows only at its end, and has one writer at a time. Broken connections and
// lost sessions are replaced unnoticed, until the caller's deadline. That ends a call with
// -KIV_ERR_TIMEOUT, with the failure that it kept meeting, or under version 2 with
// -KIV_ERR_SESSION_LOST if a request was on its way.
//
// Under version 1 a file's lock lapses after a minute without a link. An upload then ends with
// -KIV_ERR_WRONG_LOCK_ID; how to go on stands at orvel_file_get_append_offset.
#pragma once

#include <sys/uio.h>

#include <cstdarg>
#include <cstdint>
#include <string>

#include "liborvel_client/file_info.h"
#include "platform/export.h"

struct bufqueue;
struct orvel_client;
struct orvel_file;

// The mode of orvel_file_open: kOrvelOpenRead or kOrvelOpenWrite, and any of the others. They are
// not those of libkiv_io/local_file.h: KIV_O_CREAT would empty the file.
inline constexpr int kOrvelOpenRead = 0;
inline constexpr int kOrvelOpenWrite = 1;
// Under version 2 -KIV_ERR_NOT_SUPPORTED for a writer.
inline constexpr int kOrvelOpenReplaceLocks = 0x100;
inline constexpr int kOrvelOpenTruncate = 0x200;
inline constexpr int kOrvelOpenCreate = 0x400;
inline constexpr int kOrvelOpenOptionalFeature = 0x1000;  // Dropped if the gateway refuses it.

// Lock levels. Readers go beside one writer; an exclusive lock stands alone.
inline constexpr int kOrvelLockRead = 0;
inline constexpr int kOrvelLockWrite = 1;
inline constexpr int kOrvelLockExclusive = 2;

// The flag of orvel_file_sync.
inline constexpr uint32_t kOrvelSyncSnapshot = 1;

struct orvel_punch_range {
  uint64_t offset;
  uint64_t length;
};

// Opens `path` (paths.h), waiting while another holds its lock. -KIV_ERR_READ_ONLY: writing to a
// read-only account; -KIV_ERR_INVALID_PARAMS: creating or truncating without writing, or a
// malformed path; -KIV_ERR_NOT_FOUND: no such file. The file takes no reference to the client,
// which must outlive it.
TRELVIK_EXPORT int orvel_file_open(orvel_client* client, orvel_file** file, const std::string& path,
                                   int mode);

// Opens a file of `account` for reading, to pull a copy of it. A client of one account can only
// name its own.
TRELVIK_EXPORT int orvel_pull_source_file_open(orvel_client* client, orvel_file** file,
                                               const std::string& account, const std::string& path);

// Syncs, gives the lock back and frees the file, whatever fails; returns the first failure. Null is
// accepted. No other call on the file may be running. While the gateway can be reached it goes
// on for up to 40 seconds behind the caller's deadline; a cancellation ends it at once.
TRELVIK_EXPORT int orvel_file_close(orvel_file* file);

// Copies the pieces, less than 2 GiB in all, to the end of the file and returns their size. They
// are not durable before orvel_file_sync has said so. Waits while memory is short (memory_limit.h).
//
// Appends, syncs and truncations of one file must not overlap. The first failure that puts data in
// doubt, the end of the caller's deadline included, stays: all later ones and the close return it.
TRELVIK_EXPORT int orvel_file_append(orvel_file* file, const iovec* pieces, int count);

// Returns 0 once everything appended is on the service's disk. With kOrvelSyncSnapshot a snapshot
// is taken then, unless the gateway keeps none; its failure stays only under version 2.
TRELVIK_EXPORT int orvel_file_sync(orvel_file* file, uint32_t flags);

// Cuts the file to length zero. Under version 2 only an open can do that: -KIV_ERR_NOT_SUPPORTED.
TRELVIK_EXPORT int orvel_file_trunc(orvel_file* file);

// Where the next append lands. An upload of `size` bytes that has failed goes on there:
//
//     orvel_file_close(file);
//     if (int error = orvel_file_open(client, &file, path, kOrvelOpenWrite)) return error;
//     const uint64_t stored = orvel_file_get_append_offset(file);
//     const iovec rest = {data + stored, size - stored};
TRELVIK_EXPORT uint64_t orvel_file_get_append_offset(const orvel_file* file);

// Returns the number of bytes read, fewer than `size` only at the end of the file. Sees all that
// was appended through this handle, synced or not. Any number of reads may run at once. Under
// version 1, -KIV_ERR_WRONG_LOCK_ID says that the file's lock has lapsed, so that a writer may have
// changed what is read, and under version 2, -KIV_ERR_LOCKED says to a read handle that one has.
TRELVIK_EXPORT int orvel_file_pread(orvel_file* file, uint64_t offset, int size, void* buffer);

// Frees the space of the ranges, which then read as zeros; the length stays. Syncs first if a range
// is not confirmed yet. Must not overlap another punch or a change of the lock level.
// -KIV_ERR_INVALID_PARAMS: a range wraps or, under version 1, ends beyond the file;
// -KIV_ERR_NOT_SUPPORTED: it lies in the last 320 MiB, and a gateway of version 1 cannot punch
// there.
TRELVIK_EXPORT int orvel_file_punch_holes(orvel_file* file, int count,
                                          const orvel_punch_range* ranges);

// A read handle has level kOrvelLockRead only, a write handle kOrvelLockWrite or
// kOrvelLockExclusive; all else is -KIV_ERR_INVALID_PARAMS. A raise that fails is dropped; a
// lowering that fails is made up for in the background.
//
// Version 2 has no levels: the exclusive one tells readers that the file changes (-KIV_ERR_LOCKED
// if it is not known whether they were told), and every other does nothing.
TRELVIK_EXPORT int orvel_file_change_lock_level(orvel_file* file, int level);

// What the gateway has confirmed: appended bytes count once they are on its disk. Only a proxy
// handle (proxy_file.h) asks the gateway and can fail.
TRELVIK_EXPORT int orvel_file_get_info(orvel_file* file, orvel_file_info* info);
TRELVIK_EXPORT int orvel_file_get_size(orvel_file* file, uint64_t* size);

// -KIV_ERR_NOT_SUPPORTED if the gateway keeps no snapshots.
TRELVIK_EXPORT int orvel_file_get_snapshots(orvel_file* file, orvel_snapshots* snapshots);

// Replaces the content of `journal` by the gateway's record of holes from `position` on. Version 1
// has none: -KIV_ERR_NOT_SUPPORTED.
TRELVIK_EXPORT int orvel_file_read_punch_holes_jrnl(orvel_file* file, uint64_t position,
                                                    bufqueue* journal);

TRELVIK_EXPORT orvel_client* orvel_file_get_client(const orvel_file* file);

// The file's URL.
TRELVIK_EXPORT const std::string& orvel_file_get_path(const orvel_file* file);

// What the file's log lines begin with; at most 26 characters are kept.
TRELVIK_EXPORT const char* orvel_file_get_log_tag(const orvel_file* file);
TRELVIK_EXPORT void orvel_file_set_log_tag(orvel_file* file, const char* format, va_list arguments)
    __attribute__((format(printf, 2, 0)));
