#pragma once

#include <cstdint>

#include "libvornik/upkeep.h"

// `archive_slice_rm` for a caller that holds the slices' mutex and has passed the write admission.
int ar_slice_rm_locked(archive* ar, uint32_t slice_id, ar_progress* progress);
