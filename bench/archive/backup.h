#pragma once

#include <cstdint>

#include "host.h"
#include "libvornik/archive.h"

struct BackupResult {
  uint32_t SliceId;
  bool IsWhole;  // Otherwise the user was told of each file that was left out.
};

// Stores the tree as a new slice, and commits. A file that another process does not let us open
// keeps the content that the last slice has of it, if any.
BackupResult BackUp(archive* ar, const Tree& tree);
