#pragma once

#include <cstdint>
#include <optional>

namespace Platform {

// The mounted file system that holds a file.
struct Volume {
  uint64_t Id = 0;
  uint32_t Type = 0;  // the file system's magic number
  bool IsSmb = false;
  int64_t BlockSize = 0;
  int64_t Blocks = 0;
  int64_t FreeBlocks = 0;
  int64_t AvailableBlocks = 0;  // free for an ordinary user
};

// None, with errno set, when the host does not tell.
std::optional<Volume> VolumeOf(const char* path);
std::optional<Volume> VolumeOf(int fd);

}  // namespace Platform
