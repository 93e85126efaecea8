// Bytes as lower-case hexadecimal text, for log lines and dumps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// Two digits for each byte; a uuid is printed this way too.
std::string hex_encode(std::span<const uint8_t> bytes);

// The same for a text that has to fit into `room` bytes with its terminating zero: if it does not,
// it is cut and ends with "...".
std::string hex_dump_str(std::span<const uint8_t> bytes, size_t room);
