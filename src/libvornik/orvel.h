// The storage service as a back end: each slot is one call of the protocol client, under a
// deadline from the handle's time-outs.
//
// Its files are append-only. A write anywhere but at the end, and exclusive creation, are
// KIV_ERR_INVALID_PARAMS; a truncation to any size but 0, `mkdir` and `rmdir` are
// KIV_ERR_NOT_SUPPORTED. Everything here runs in a coroutine of the client's process, and giving
// it a handle of another back end is a fatal report.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "liborvel_client/client.h"
#include "libvornik/handles.h"
#include "platform/export.h"

struct orvel_file;

// A PEM file with certificate and key, or else a token; and the gateway's digest, to pin it.
struct ar_io_orvel_auth {
  std::optional<std::string> pem_file;
  std::optional<std::string> jwt;
  std::optional<std::string> server_digest_hex;
};

// Makes a client with one reference. `proxy` and `proxy_auth` may be null; `path` only goes into
// the error record.
TRELVIK_EXPORT int ar_io_orvel_create_cl(const std::string& host, const ar_io_orvel_auth& auth,
                                         const char* proxy, const orvel_proxy_auth* proxy_auth,
                                         const std::string& path, orvel_client** client,
                                         ar_error* error);

// Open a handle over a client of its own. `auth` must not name both a file and a token.
TRELVIK_EXPORT int ar_io_open_orvel_dir(const std::string& host, const ar_io_orvel_auth& auth,
                                        const char* proxy, const orvel_proxy_auth* proxy_auth,
                                        const std::string& path, ar_io_dir** dir, ar_error* error);
TRELVIK_EXPORT int ar_io_open_orvel_file(const std::string& host, const ar_io_orvel_auth& auth,
                                         const char* proxy, const orvel_proxy_auth* proxy_auth,
                                         const std::string& path, uint32_t flags, ar_io_file** file,
                                         ar_error* error);

// Open a handle that holds a reference to `client`, for which all of client.h and auth.h is open,
// such as a file of authorities. A directory is not looked for on the service; only its path is
// checked.
TRELVIK_EXPORT int ar_io_open_orvel_dir_cl(orvel_client* client, const std::string& path,
                                           ar_io_dir** dir, ar_error* error);
TRELVIK_EXPORT int ar_io_open_orvel_file_cl(orvel_client* client, const std::string& path,
                                            uint32_t flags, ar_io_file** file, ar_error* error);

// How long one call may take, in milliseconds, by kind of operation. Until then the client connects
// and tries again by itself, so these tell how long an outage an archive survives: raise reading
// and writing for a backup that nobody watches. Lower the opening where somebody waits for the
// answer; but a writer that was killed keeps its lock for up to a minute, which the next one then
// does not wait out. 0, and 2^31 or more, set no deadline.
enum ar_io_orvel_operation {
  AR_ORVEL_OPEN,      // Two minutes by default. Also `lock`.
  AR_ORVEL_READ,      // Two minutes. `pread`.
  AR_ORVEL_WRITE,     // Ten minutes. Also `sync`, `trunc` and `punch_holes`.
  AR_ORVEL_METADATA,  // One minute. `stat`, and what a directory does.
  AR_ORVEL_CLOSE,     // A minute and a half.
};
// By kind; the last one is not used.
using ar_io_orvel_timeouts = std::array<uint32_t, 6>;

// A handle that takes an open file over. Null `timeouts` are the defaults.
TRELVIK_EXPORT void ar_io_wrap_orvel_file(orvel_file* open_file,
                                          const ar_io_orvel_timeouts* timeouts, ar_io_file** file);

TRELVIK_EXPORT bool ar_io_is_orvel_dir(const ar_io_dir* dir);
TRELVIK_EXPORT orvel_file* ar_io_file_orvel_get_file(ar_io_file* file);
TRELVIK_EXPORT orvel_client* ar_io_orvel_get_file_client(ar_io_file* file);
TRELVIK_EXPORT orvel_client* ar_io_orvel_get_dir_client(ar_io_dir* dir);

// 1 if the service keeps the file as deleted, 0 if not, or a failure.
TRELVIK_EXPORT int ar_orvel_is_deleted(ar_io_dir* dir, const std::string& name, ar_error* error);

// A new handle copies the time-outs of the directory it was opened from, or else the defaults of
// the process. A change applies from the next call on.
TRELVIK_EXPORT ar_io_orvel_timeouts& ar_io_orvel_get_dir_timeout(ar_io_dir* dir);
TRELVIK_EXPORT ar_io_orvel_timeouts& ar_io_orvel_get_file_timeout(ar_io_file* file);

// Set all the defaults, or all time-outs of a handle; null takes every deadline away.
TRELVIK_EXPORT void ar_io_orvel_set_ops_timeout(const ar_io_orvel_timeouts* timeouts);
TRELVIK_EXPORT void ar_io_orvel_set_dir_ops_timeout(ar_io_dir* dir,
                                                    const ar_io_orvel_timeouts* timeouts);
TRELVIK_EXPORT void ar_io_orvel_set_file_ops_timeout(ar_io_file* file,
                                                     const ar_io_orvel_timeouts* timeouts);

// Set one, counted from 1, or all with `which` 0. Any other `which` does nothing.
TRELVIK_EXPORT void ar_io_orvel_set_timeout(uint32_t which, uint32_t ms);
TRELVIK_EXPORT void ar_io_orvel_set_dir_timeout(ar_io_dir* dir, uint32_t which, uint32_t ms);
TRELVIK_EXPORT void ar_io_orvel_set_file_timeout(ar_io_file* file, uint32_t which, uint32_t ms);
