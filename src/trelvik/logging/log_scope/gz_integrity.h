// Finds out where a chain of gzip members stops being sound (docs/log-files.md).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace Logging {

class LogScopeBackend;

// What is rescued from damaged members at most.
inline constexpr size_t kMaxRestoredText = 16 << 20;

struct ChainEnd {
  // The last sound member that holds text: where it begins and ends, and how long the text is. All
  // 0 when there is none. Whatever lies behind it is damaged or empty.
  int64_t Offset = 0;
  int64_t End = 0;
  uint64_t Length = 0;
  // What can still be inflated of that rest.
  std::string RestoredText;
};

// Whether a gzip member, sound or not, begins there. A read error is not taken for damage.
bool HasMemberAt(int fd, int64_t offset);

// Examines a file of `size` bytes from its end, as far back as need be, and changes nothing. The
// back end hears each step through DbgPrint. Throws std::system_error when the file cannot be read.
ChainEnd FindLastValidChunk(int fd, int64_t size, LogScopeBackend& backend);

}  // namespace Logging
