// For the local back end: what a name of a folder leads to, by the rule for other users
// (platform/other_users.h). Listing, reading and writing all ask here, so that none of them sees a
// file that the others are refused.
#pragma once

#include <string>

#include "libkiv_io/local_file.h"
#include "libvornik/error.h"
#include "libvornik/handles.h"

// As `kiv_sync_open` and `kiv_sync_stat`. What the rule refuses is EACCES, and `refusal` names the
// entry and says what to do. A file is made exclusively. An empty one that others may have laid in
// its place is removed first, unless a writer has locked it.
kiv_sys_result ar_io_open_by_rule(const std::string& path, uint32_t flags, uint32_t mode,
                                  int& descriptor, ar_error& refusal);
kiv_sys_result ar_io_stat_by_rule(const std::string& path, kiv_stat& status, ar_error& refusal);

// As `ar_io_open_local_file`, but by the rule.
int ar_io_open_local_name(const std::string& path, uint32_t flags, ar_io_file** file,
                          ar_error* error);
