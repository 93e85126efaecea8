#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "libvornik/archive.h"

// Writes what a finished slice shows, by default the last, into `folder`. That may exist if it is
// ours, but nothing in it is replaced.
void Restore(archive* ar, std::optional<uint32_t> slice_id, const std::string& folder);
