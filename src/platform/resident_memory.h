#pragma once

#include <cstddef>

namespace Platform {

// Maps zeroed memory that is about to be used, so that touching it costs no fault for each page.
// Null if the host has none. `munmap` gives it back.
void* MapResidentMemory(size_t size);

}  // namespace Platform
