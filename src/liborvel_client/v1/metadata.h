// The short requests about a file or an account that change no data. Each is retried until the
// caller's deadline, and leaves its result untouched if it fails.
#pragma once

#include <cstdint>
#include <string>

#include "liborvel_client/account.h"
#include "liborvel_client/file_info.h"
#include "liborvel_client/v1/names.h"

struct v1_file;

// The gateway's types of files.
inline constexpr uint8_t kV1TypeRegular = 2;
inline constexpr uint8_t kV1TypeDeleted = 3;

orvel_file_info v1_file_info(uint8_t type, uint64_t mtime_us, uint64_t size, uint64_t ondisk_size);

// `tag` is the log tag of the file, if it is open.
int orvel_v1_stat(orvel_client& client, const v1_file_name& name, orvel_file_info& info,
                  const std::string& tag = {});

int orvel_v1_get_file_state(orvel_client& client, const v1_file_name& name, std::string& state);

int orvel_v1_get_space_usage(orvel_client& client, const std::string& prefix,
                             orvel_space_usage& usage);

// Of all that has been appended, which must be synced.
int orvel_v1_create_snapshot(v1_file& file);

int orvel_v1_get_snapshots(v1_file& file, orvel_snapshots& snapshots);

int orvel_v1_renounce_ownership(v1_file& file);
