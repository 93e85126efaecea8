#pragma once

#include <cstdint>
#include <optional>
#include <string>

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

// A number for the mount that holds an open file, or a path as far as its text tells. Neither asks
// the file system, so they do not wait for one that has stopped answering. 0 if it is not known. A
// path's may be that of a second ago.
uint64_t MountOf(int fd);
uint64_t MountOf(const std::string& path);

}  // namespace Platform
