#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace Platform {

// Feeds bytes into the register of a CRC-32C, which the caller inverts before and after. Uses the
// processor's instruction where there is one, and otherwise the function below.
uint32_t UpdateCrc32c(uint32_t crc, std::span<const std::byte> bytes);
uint32_t UpdateCrc32cByTable(uint32_t crc, std::span<const std::byte> bytes);

}  // namespace Platform
