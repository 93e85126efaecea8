#pragma once

// The two ways in which a file's bytes come back. Errors are taken out of the object that failed.

#include <cstdint>
#include <functional>

#include "trelvik/file/backup/chunk_format.h"

namespace RestoreHelpers {

// Copies `size` bytes, or fewer when the source ends before.
Common::Error RestorePlainStream(i_file& source, o_file& destination, int64_t size,
                                 backup_callback* callback);

// The same, but a source that ends before is the error "end of file".
Common::Error RestoreExactly(i_file& source, o_file& destination, int64_t size,
                             backup_callback* callback);

// Gets each stream first, with the chunk standing behind its head. It consumes the stream and
// returns success, or leaves it alone and returns "unsupported".
using WindowsStreamHandler = std::function<Common::Error(const win32_stream_id&)>;

// Writes the data and the sparse blocks among a chunk's Windows streams to `target` and skips the
// other streams. Gaps become holes.
Common::Error RestoreWindowsStream(i_file& chunk, ro_file& target, backup_callback* callback,
                                   const WindowsStreamHandler& handler);

}  // namespace RestoreHelpers
