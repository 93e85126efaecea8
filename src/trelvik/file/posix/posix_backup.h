#pragma once

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/posix/posix_dir.h"

// Backs up one entry of `dir` or, without an identifier, `dir` itself: the common chunks, then the
// extended attributes, then the inode flags and BSD flags where the entry has any.
Common::Error PosixBackupFile(posix_dir& dir, const file_identifier* identifier,
                              const backup_file_params& params);
