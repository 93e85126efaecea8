#pragma once

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/dir.h"

// Restores the entry `name` of `dir`, whose FullPath is `dir_path`: the common chunks and, for a
// regular file, the extended attributes. Every failure is a restore error with the reason as its
// cause, and leaves no entry behind but a folder.
Common::Error PosixRestoreFile(ro_dir& dir, Common::StringView dir_path, Common::StringView name,
                               const restore_file_params& params);
