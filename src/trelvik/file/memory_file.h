#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/file/file.h"

namespace Common {

// A file whose content lives in memory. It grows as it is written; a gap before the position is
// filled with zeros. Seeks accept any position and ignore the last error.
class MemoryFile : public rio_file {
 public:
  // Writes stop here, as on a full disk.
  static constexpr int64_t kMaxSize = int64_t{1} << 30;

  // The first of Size() bytes, or null for an empty file. Valid until the next Write or Truncate.
  virtual const void* GetData() const = 0;
};

}  // namespace Common

std::unique_ptr<Common::MemoryFile> CreateMemoryFile();
