// The operations of version 2 that name a path. Unless told otherwise they take the gateway's path,
// are retried until the caller's deadline, and leave their result untouched if they fail.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "liborvel_client/dirlist.h"
#include "liborvel_client/file_info.h"

struct orvel_client;

// The gateway's path for the caller's: that of an ordinary account begins with the account's name.
// -KIV_ERR_INVALID_PARAMS for a relative path, which would run on from that name.
int orvel_v2_gateway_path(const orvel_client& client, const std::string& path, std::string& result);

// Whether the path is absolute and its components are valid; the last may be empty.
bool is_valid_path(std::string_view path);

int orvel_v2_get_space_usage(orvel_client& client, const std::string& path, uint64_t& used);

// A file that is missing counts as deleted.
int orvel_v2_delete(orvel_client& client, const std::string& path);

// A file that is missing counts as renamed only if an earlier attempt may have done it.
int orvel_v2_rename(orvel_client& client, const std::string& old_path, const std::string& new_path);

// One attempt.
int orvel_v2_info_file(orvel_client& client, const std::string& path, std::string& state);

int __orvel_v2_get_file_stat(orvel_client& client, const std::string& path, bool retry,
                             orvel_file_stat& stat);
int orvel_file_v2_get_info_by_path(orvel_client& client, const std::string& path,
                                   orvel_file_info& info);

// Fetches the first page into an empty record, and leaves the way to the others there. Only a `raw`
// listing has the names that orvel_leave_out_unsafe_names leaves out.
int orvel_v2_dirlist(orvel_client& client, const std::string& path, uint32_t flags, bool raw,
                     orvel_dirlist& list);
