// Stored records as JSON on standard output. They take any bytes, and what they print is whole.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <utility>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/format/slice_record.h"
#include "libvornik/inspect.h"

// Further members of an object, each behind a comma.
void ar_print_numbers(std::initializer_list<std::pair<const char*, uint64_t>> members);

// One member each.
void ar_print_volumes(std::span<const ar_ci_volume> volumes);
void archive_hdr_slice_print(const char* member, uint32_t slice_id,
                             std::span<const uint8_t, AR_SLICE_DISK_SIZE> record);

// `separator` and one member for the payload of the page at `offset`; AR_ERR_CORRUPTED and no
// output unless it is a CI page, or the first page of a segment.
int ar_ci_dump(const char* separator, uint64_t offset, std::span<const uint8_t> payload);
int ar_segment_print(const char* separator, uint64_t offset, std::span<const uint8_t> payload);

// Gives `result`, or AR_ERR_IO if that is 0 and standard output has not taken all that was printed.
int ar_dump_finish(int result);
