// A slice's record as the slice map and the header store it. docs/slices-and-segments.md has the
// layout.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "libvornik/slice.h"

inline constexpr std::size_t AR_SLICE_DISK_SIZE = 132;

// The id is no part of the record: reading one leaves `slice->id` alone.
void ar_slice_to_disk(const ar_slice& slice, std::span<uint8_t, AR_SLICE_DISK_SIZE> bytes);
void ar_slice_from_disk(std::span<const uint8_t, AR_SLICE_DISK_SIZE> bytes, ar_slice* slice);
