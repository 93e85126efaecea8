// Giving unused space back to the storage. Only pages that neither the last commit nor a reader
// needs are touched, so a crash at any point is harmless: they just count as unused still.
#pragma once

#include "libvornik/archive/record.h"

// Whether the unused space has reached both thresholds. The share is of what takes storage.
bool ar_holes_are_due(archive* ar);

// `archive_punch_holes` for a caller that holds the slices' mutex and has passed the write
// admission.
int ar_punch_holes_locked(archive* ar);
