#pragma once

#include "libkiv_io/local_file.h"

namespace kiv {

// Describes `path`, which is relative to the descriptor `directory`; the flags are `fstatat`'s.
kiv_sys_result stat_at(int directory, const char* path, int flags, kiv_stat& status);
kiv_sys_result stat_open_file(int descriptor, kiv_stat& status);

}  // namespace kiv
