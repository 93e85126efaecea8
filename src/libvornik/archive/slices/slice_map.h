// The slice map: records by id, as they are stored. A record that makes no sense is
// AR_ERR_CORRUPTED.
#pragma once

#include <cstdint>
#include <functional>

#include "libvornik/slice.h"

struct lsm;

// Whether its type is one, and its base is neither 0 nor above it.
bool ar_slice_is_sane(const ar_slice& slice);

int ar_slice_map_add(lsm* map, const ar_slice& slice);
int ar_slice_map_del(lsm* map, uint32_t slice_id);

// 1 and the nearest record on that side of `slice_id`, or at it; 0 if there is none.
int ar_slice_map_at_or_above(lsm* map, uint32_t slice_id, ar_slice* slice);
int ar_slice_map_at_or_below(lsm* map, uint32_t slice_id, ar_slice* slice);

// Visits all records, oldest first.
int ar_slice_map_walk(lsm* map, const std::function<void(const ar_slice&)>& visit);
