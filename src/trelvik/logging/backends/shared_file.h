#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/logging/backends/file_io.h"

namespace Logging {

// Appends to a file that other processes and channels write too. The file is open and locked for
// one text at a time. The writer whose text makes the file too large, or is the first of a new day,
// makes it the older generation.
//
// Whoever may read the file can also keep it locked. So once the timeout has passed in vain, text
// is appended without waiting, and only a writer that still gets the lock rotates.
class SharedFile {
 public:
  struct Limits {
    uint32_t MaxSize;
    bool OneDay;
    uint32_t Timeout;  // In milliseconds.
  };

  void Append(const std::string& path, std::string_view text, const Limits& limits);

 private:
  // Answers whether the lock could be had too.
  bool OpenAndLock(const std::string& path, uint32_t timeout);

  FileIo file_;
  bool waits_for_lock_ = true;
};

}  // namespace Logging
