// The steps of slice.h's changes, for operations that are made of several. The caller holds the
// slices' mutex and has passed the write admission.
#pragma once

#include <cstdint>

#include "libvornik/slice.h"

int ar_slice_create_locked(archive* ar, uint8_t type, uint8_t user_type, uint32_t features,
                           const ar_uuid* uuid, const uint64_t* time_ms);
int ar_slice_finish_locked(archive* ar, const uint64_t* time_ms);

// Makes the open slice, an empty differential, show what its base shows. Inside a transaction,
// while no item can be changed.
int ar_slice_start_differential(archive* ar);
