// For the engine's own units: small things around the calls of a back end.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/engine/io.h"

// The level of the lines that single pages and requests cause.
inline constexpr int AR_LOG_REQUESTS = 9;

// The archive code for what a slot gave; 0 for a count.
inline int ar_slot_error(int result) { return result < 0 ? ar_kiv_error(-result) : 0; }

// The path of a name in the engine's directory.
inline std::string ar_io_path_of(const ar_io* io, const std::string& name) {
  return io->dir->path + ar_io_path_sep(io) + name;
}

// Calls the file's `lock`; a failure is logged at `level`.
int ar_io_lock_file(const ar_io* io, ar_io_file* file, ar_lock_kind kind, int level,
                    ar_error* error);

// Closes the lock file, if it is open.
void ar_io_close_lock_file(ar_io* io);

// Takes over a directory's feature bits, and fits the sizes of volumes and requests to them.
void ar_io_set_features(ar_io* io, uint32_t features);
