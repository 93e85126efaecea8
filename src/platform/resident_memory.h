#pragma once

#include <cstddef>

namespace Platform {

inline constexpr size_t kHugePageSize = 2 << 20;

// Maps zeroed memory that is about to be used, so that touching it costs no fault for each page.
// A multiple of kHugePageSize gets huge pages if the host has them: in a virtual machine only that
// also spares the faults of the host underneath. Null without memory. `munmap` gives it back.
void* MapResidentMemory(size_t size);

}  // namespace Platform
