#pragma once

// Helpers that work on any back end. Each returns success or the error of the object that failed,
// taken out of that object so that it stays usable.

#include <cstddef>
#include <cstdint>

#include "trelvik/core/text/string.h"
#include "trelvik/file/dir.h"

// Makes `dir` exist, with its missing ancestors. A folder, or a link to one, that is there already
// is a success; anything else in the way is a create error.
[[nodiscard]] Common::Error CreateDirRecursive(rio_dir& dir);

// Removes all that `dir` holds and, without `keep_top`, `dir` itself. Links are removed, not
// followed, but for a link at the top whose folder is to be kept, and mount points are left alone.
// Goes on after a failure and returns the first one.
[[nodiscard]] Common::Error RemoveDirRecursive(rio_dir& dir, bool keep_top);

inline constexpr size_t kCopyBufferSize = 65536;

// Copies until `source` gives nothing more, so that a source that checks itself at its end, as a
// zip entry does, gets to do so. `copied` counts the buffers that were written whole. A missing
// source is a read error, a missing target a write error.
[[nodiscard]] Common::Error SimpleCopyFile(i_file* source, o_file* target, int64_t& copied,
                                           size_t buffer_size = kCopyBufferSize);
[[nodiscard]] Common::Error SimpleCopyFile(i_file* source, o_file* target,
                                           size_t buffer_size = kCopyBufferSize);

// The inode flags and the BSD file flags of an entry; "unsupported" where the back end has none.
[[nodiscard]] Common::Error GetExt2Flags(rio_dir& dir, Common::StringView name, uint32_t& flags);
[[nodiscard]] Common::Error GetMacFlags(o_dir& dir, Common::StringView name, uint32_t& flags);
[[nodiscard]] Common::Error SetMacFlags(o_dir& dir, Common::StringView name, uint32_t flags);
[[nodiscard]] Common::Error SetMacFlags(file_object& file, uint32_t flags);
