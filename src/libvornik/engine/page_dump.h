// Pages as text. `io` may be null where it is a pointer to const; it only names the volume.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/engine/io.h"

// A JSON object with the header's fields and status. Unless `close` is set it lacks its last
// brace, so that the caller can add members.
std::string ar_page_header_dump_ex(const ar_io* io, const uint8_t* bytes, uint64_t offset,
                                   bool close);
// Logs that object.
void ar_page_header_dump(int level, const ar_io* io, const uint8_t* bytes, uint64_t offset);

// Logs a page's record and checksums.
void ar_page_dump(int level, ar_io* io, const ar_page* page);
