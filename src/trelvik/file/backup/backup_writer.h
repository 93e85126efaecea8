#pragma once

// Writes the chunks that every system has: DOS attributes, data, times and identity. Each function
// returns the error of the object that failed, taken out of it.

#include <memory>
#include <string_view>

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/dir.h"

namespace BackupHelpers {

// Backs up the entry that `entry` stands on. Its data comes from `file`, if that is given.
Common::Error CommonBackupFile(i_file* file, i_dir::iterator* entry,
                               const backup_file_params& params);

// The same for an entry of `dir` or, without an identifier, for `dir` itself; it works on any back
// end. A failure to write is the cause of a backup error with the fields "path" and "name".
Common::Error CommonBackupFile(i_dir& dir, const file_identifier* identifier,
                               const backup_file_params& params);

// The same for an entry whose file is open already.
Common::Error CommonBackupFile(i_dir& dir, i_file* file, i_dir::iterator& entry,
                               const backup_file_params& params);

// Copies all of `source` into the chunk.
Common::Error BackupPlainStream(i_file& source, file_backup_stream& chunk,
                                const backup_file_params& params);

// The steps of which all writers are made.
Common::Error OpenChunk(file_backup_sink& sink, chunk_type type,
                        std::unique_ptr<file_backup_stream>& chunk);
Common::Error AppendToChunk(file_backup_stream& chunk, std::string_view bytes);
Common::Error WriteChunk(file_backup_sink& sink, chunk_type type, std::string_view payload);

}  // namespace BackupHelpers
