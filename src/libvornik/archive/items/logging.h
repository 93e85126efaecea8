// The log lines of this folder.
#pragma once

#include <cinttypes>

#include "libkiv_io/log.h"
#include "libvornik/archive.h"

// A line that begins with the archive's number.
#define ar_item_log(level, ar, format, ...) \
  kiv_log(level, "ar#%u: " format, archive_get_file_id(ar) __VA_OPT__(, ) __VA_ARGS__)

// The arguments of "%.*s".
#define AR_NAME(name) static_cast<int>((name).size()), (name).data()
