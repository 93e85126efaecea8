// What can be asked of an account, and done to its files, without opening one. A malformed path
// (paths.h) is -KIV_ERR_INVALID_PARAMS, a missing file -KIV_ERR_NOT_FOUND.
#pragma once

#include <cstdint>
#include <string>

#include "liborvel_client/file_info.h"
#include "platform/export.h"

struct orvel_client;

// In bytes.
struct orvel_space_usage {
  uint64_t data_hard_limit = 0;
  uint64_t data_soft_limit = 0;
  uint64_t data_current = 0;
};

// The file must not be open. Under version 2 one that is missing counts as deleted.
TRELVIK_EXPORT int orvel_file_delete(orvel_client* client, const std::string& path);

// Replaces a file at `new_path`; on a gateway that cannot do that in one step, by deleting it
// first. Equal paths are -KIV_ERR_INVALID_PARAMS.
TRELVIK_EXPORT int orvel_file_rename(orvel_client* client, const std::string& old_path,
                                     const std::string& new_path);

TRELVIK_EXPORT int orvel_file_get_info_path(orvel_client* client, const std::string& path,
                                            orvel_file_info* info);

// The gateway's own description of a file; -KIV_ERR_NOT_SUPPORTED if it gives none. Under version 2
// this and orvel_get_space_usage_in_dir take the gateway's own path, which begins with the
// account's name.
TRELVIK_EXPORT int orvel_file_get_state(orvel_client* client, const std::string& path,
                                        std::string* state);

// For a client with a certificate; -KIV_ERR_INVALID_PARAMS for any other.
TRELVIK_EXPORT int orvel_get_space_usage(orvel_client* client, orvel_space_usage* usage);

// The bytes used below `dir`; for a client with a certificate, those of the whole account.
TRELVIK_EXPORT int orvel_get_space_usage_in_dir(orvel_client* client, const std::string& dir,
                                                uint64_t* used);
