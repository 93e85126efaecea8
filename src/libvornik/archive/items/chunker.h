// Where a stream's queued bytes are cut. Each gives the length of the next chunk, or 0 to wait for
// more bytes; with `final` none will come. The queue is not empty.
#pragma once

#include <cstdint>

#include "libkiv_io/bufqueue.h"
#include "libvornik/archive/format/header.h"

inline constexpr uint32_t AR_MIN_CHUNK_SIZE = 64 << 10;  // But for a stream's last.
inline constexpr uint32_t AR_MAX_CHUNK_SIZE = 512 << 10;

// By content: at the first multiple of the window's step, counted in the stream, before which the
// window's checksum has its low bits clear. `offset` is that of the queue in its stream.
uint32_t ar_hb_chunk_size(const bufqueue& queue, uint64_t offset, const ar_hash_window& window,
                          bool final);

// At a fixed length, which with a segment's header fills 64 pages.
uint32_t ar_default_chunk_size(uint32_t queued, uint32_t segment_header_size, bool final);
