#pragma once

#include <cstdint>

#include "host.h"
#include "libvornik/archive.h"

// Stores the tree as a new slice, commits, and gives the slice's id.
uint32_t BackUp(archive* ar, const Tree& tree);
