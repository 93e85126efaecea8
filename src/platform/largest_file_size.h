#pragma once

#include <cstdint>

namespace Platform {

// What the file system and the process's limit allow the file at most.
uint64_t LargestFileSize(int fd);

}  // namespace Platform
