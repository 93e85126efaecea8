// Telling volumes by their bytes: people keep copies of an archive beside it, and other files,
// under names that its volumes could have. Failures are negated runtime error numbers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "libvornik/handles.h"

using ar_vol_uuid = std::array<uint8_t, 16>;

// 1 if the file begins as volume `index` could, else 0.
int vol_begins_like_one(ar_io_file* file, uint32_t index, ar_error* error);

// 1 if a writer has closed the volume before it was full, to go on in the next one. `size` is the
// file's.
int vol_was_closed(ar_io_file* file, uint64_t size, ar_error* error);

// 1 if the file is empty, or was begun in the place of a volume that may be away: then its first
// page is a checkpoint or, until that is written, says so.
int vol_is_only_begun(ar_io_file* file, ar_error* error);

// That of the archive's first header, from the file of volume 0. None if it cannot be read.
std::optional<ar_vol_uuid> vol_read_uuid(ar_io_file* file);

// Who has written the last commit-information page of a file.
enum vol_writer {
  kNoWriter,       // There is no such page.
  kUnknownWriter,  // There is none near the end, where each volume of some size has one.
  kThisArchive,    // The archive of this uuid, if one is given, as a part of this volume.
  kAnother,        // So the file was copied, or is what is left of another archive.
};
int vol_find_writer(ar_io_file* file, uint32_t index, const std::optional<ar_vol_uuid>& uuid,
                    ar_error* error);
