#pragma once

#include <cstdint>

namespace LinuxEx {

// The lower-case name of the file system with that `statfs` number; empty for an unknown one.
const char* MountedFSTypeToString(uint32_t magic);

}  // namespace LinuxEx
