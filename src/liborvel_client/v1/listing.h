// Directories, built from the gateway's flat list of names (names.h). Each function fetches the
// whole listing with one request.
#pragma once

#include <deque>
#include <string>

#include "liborvel_client/dirlist.h"

using v1_entries = std::deque<orvel_dirlist_entry>;

// The names that begin with `prefix`, as the gateway gives them.
int orvel_v1_list_raw(orvel_client& client, const std::string& prefix, v1_entries& entries);

// The directories of an ordinary account, and the files in one of them.
int orvel_v1_list_directories(orvel_client& client, v1_entries& entries);
int orvel_v1_list_files(orvel_client& client, const std::string& directory, v1_entries& entries);

// "", "account" or "account/subaccount" of a web client; -KIV_ERR_INVALID for a deeper path.
int orvel_v1_list_web(orvel_client& client, const std::string& path, v1_entries& entries);
