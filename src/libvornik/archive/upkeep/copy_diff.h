#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"
#include "libvornik/progress.h"

// Makes the target's open slice show what the source's slice `slice_id` shows. So far it shows what
// `previous_id`, an earlier slice of that chain, does; for 0 it is empty. The caller holds both
// slice mutexes. The progress stops short of its end.
int ar_copy_diff(archive* target, archive* source, uint32_t previous_id, uint32_t slice_id,
                 ar_progress* progress);
