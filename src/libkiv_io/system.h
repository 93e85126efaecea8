// What the machine has.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "platform/export.h"

// In bytes.
TRELVIK_EXPORT std::uint64_t kiv_phys_memory_size();
TRELVIK_EXPORT std::size_t kiv_page_size();

// $TMPDIR, or "/tmp".
TRELVIK_EXPORT std::string kiv_get_temp_dir();
