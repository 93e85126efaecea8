// The archive header as JSON on standard output, and what can be learnt of it without an open.
// A `stream` holds at least the fixed part.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "libvornik/archive/session/search.h"
#include "libvornik/engine/io.h"

// `prefix`, one object and a line feed. It goes on after a damaged part, and gives the last such
// part's error. Without the magic it prints nothing.
int archive_hdr_print(uint32_t ar_id, const char* prefix, uint64_t offset,
                      std::span<const uint8_t> stream);
int archive_hdr_dump(const archive* ar, const ar_found_header& header);

// `prefix` and the members of the fixed part, in an object that is left open. AR_ERR_CORRUPTED and
// no output without the magic.
int archive_hdr_print_fixed(const char* prefix, uint64_t offset, uint32_t aligned_size,
                            std::span<const uint8_t> stream);

// The stream of the header that begins with the first of these whole pages. Empty if none begins
// there, or if it is too short to be one or longer than they are.
std::vector<uint8_t> archive_hdr_from_buf(std::span<const uint8_t> pages);

struct ar_hdr_summary {
  uint32_t size;
  uint64_t reuse_seq;
  uint64_t commit_seq;
  uint64_t chain_start_pg;
  uint64_t ci_offs;
  int32_t mode;
  uint32_t encr_alg;
};
ar_hdr_summary archive_hdr_parse_fixed(std::span<const uint8_t> stream);

// Gives the engine the header's volumes. 0 or AR_ERR_CORRUPTED.
int archive_hdr_parse_volumes(ar_io* io, std::span<const uint8_t> stream);
