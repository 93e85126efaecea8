// What a crash in an archive's first commit leaves of its file. No item can be stored before that
// commit, so nothing is lost with it.
#pragma once

#include <cstdint>
#include <span>

#include "libvornik/archive/format/header.h"
#include "libvornik/pages/format.h"

inline constexpr uint64_t AR_FIRST_COMMIT_MAX_SIZE = AR_HDR_MAX_LENGTH + 2 * AR_PAGE_SIZE;

// Whether a file holds only the first header and its commit pages, whole or torn, and zeros, also
// in front. Any further page, a second header too, may belong to somebody's backup, and so may a
// header whose commit page is in another file.
bool ar_is_cut_short_first_commit(std::span<const uint8_t> file);
