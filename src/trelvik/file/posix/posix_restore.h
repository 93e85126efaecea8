#pragma once

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/posix/posix_dir.h"

// Restores the entry `name` of `dir`: the common chunks and, for a regular file, the extended
// attributes. Every failure is a restore error with the reason as its cause, and leaves nothing new
// behind but a folder.
Common::Error PosixRestoreFile(posix_dir& dir, Common::StringView name,
                               const restore_file_params& params);
