#pragma once

#include "libvornik/archive/record.h"

// `archive_punch_holes` for a caller that holds the slices' mutex and has passed the write
// admission.
int ar_punch_holes_locked(archive* ar);
