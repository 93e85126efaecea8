// Proxy handles: write handles for a program that passes on what another client does.
//
// Their owner drives the lock: it is neither renewed nor given back by the library. They keep no
// copy of what they sent, so a broken connection fails them. The functions of file.h apply, but for
// orvel_file_change_lock_level. Only protocol version 1 has them: under version 2 the opens are
// -KIV_ERR_NOT_SUPPORTED.
#pragma once

#include <cstdint>
#include <string>

#include "platform/export.h"

struct orvel_client;
struct orvel_file;

// `flags` are the kOrvelOpen bits above the low byte. A locked file is -KIV_ERR_LOCKED at once.
TRELVIK_EXPORT int orvel_proxy_open(orvel_client* client, orvel_file** file,
                                    const std::string& path, int flags, int lock_level);

// Makes a handle over an exclusive lock that the caller already holds, without a request.
TRELVIK_EXPORT int orvel_proxy_open_lock(orvel_client* client, orvel_file** file,
                                         const std::string& path, uint64_t lock_id);

TRELVIK_EXPORT uint64_t orvel_proxy_get_lock_id(const orvel_file* file);

// Renews the lock at `level`.
TRELVIK_EXPORT int orvel_proxy_change_lock_level(orvel_file* file, int level);

TRELVIK_EXPORT int orvel_proxy_lock_release(orvel_file* file);

// Tells the gateway that this peer no longer owns the file.
TRELVIK_EXPORT int orvel_file_renounce_ownership(orvel_file* file);
