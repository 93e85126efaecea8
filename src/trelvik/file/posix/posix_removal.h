#pragma once

#include "trelvik/file/posix/posix_dir.h"

// RemoveDirRecursive (utils.h) for a local folder. Nothing outside of the tree is touched, however
// others move and swap its entries meanwhile, and what has gone by itself is no failure.
[[nodiscard]] Common::Error PosixRemoveTree(posix_dir& dir, bool keep_top);
