// Copies of a file on other gateways: replicas that follow a master, and files that are pulled.
//
// What admin.h says of versions, texts, retries and results holds here too. Paths are sent as they
// are, and so begin with the account's name unless the client has a token.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "liborvel_client/file_info.h"
#include "platform/export.h"

struct orvel_client;
struct orvel_file;

// Enabling and joining also wait while the file is locked.
TRELVIK_EXPORT int orvel_file_enable_replication(orvel_client* client, const std::string& path,
                                                 const std::string& slave_addr,
                                                 const std::string& slave_id);
TRELVIK_EXPORT int orvel_file_join_to_slave_replica(orvel_client* client, const std::string& path,
                                                    const std::string& slave_addr,
                                                    const std::string& slave_id);

// `flags` may be 0 or 1.
TRELVIK_EXPORT int orvel_file_disable_replication(orvel_client* client, const std::string& path,
                                                  uint16_t flags);
// `flags` must be 0.
TRELVIK_EXPORT int orvel_file_detach_replica_from_master(orvel_client* client,
                                                         const std::string& path, uint16_t flags);
TRELVIK_EXPORT int orvel_file_switch_to_slave_replica(orvel_client* client, const std::string& path,
                                                      const std::string& master_id);

// Opens a replica as a write handle (file.h), in one attempt. For a client with a token; `flags`
// may be 0 to 3.
TRELVIK_EXPORT int orvel_file_open_replica(orvel_client* client, orvel_file** file,
                                           const std::string& path, const std::string& master_id,
                                           const std::string& file_uid, uint64_t master_size,
                                           uint16_t flags);
TRELVIK_EXPORT int orvel_file_replica_advance_offset(orvel_file* file, uint64_t offset,
                                                     uint16_t flags);

// The gateway's hash of a range of an open file.
using orvel_hash = std::array<unsigned char, 32>;
TRELVIK_EXPORT int orvel_file_pread_hash(orvel_file* file, uint64_t offset, uint32_t size,
                                         orvel_hash* hash, uint16_t flags);

TRELVIK_EXPORT int orvel_file_pull_start(orvel_client* client, const std::string& path,
                                         uint16_t flags, std::string* file_state);

// Unlike the rest, takes a path of paths.h. Another gateway makes one attempt.
TRELVIK_EXPORT int orvel_v2_get_file_stat(orvel_client* client, const std::string& path,
                                          orvel_file_stat* stat);
