#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace Network {

// Two upper-case hexadecimal digits for each byte: how digests are written.
std::string ByteToStr(std::span<const uint8_t> bytes);

}  // namespace Network
