#pragma once

#include <string>

#include "trelvik/file/file_error.h"

// RemoveDirRecursive (utils.h) for a local folder. Nothing outside of the tree is touched, however
// others move and swap its entries meanwhile, and what has gone by itself is no failure.
[[nodiscard]] Common::Error PosixRemoveTree(const std::string& path, bool keep_top);
