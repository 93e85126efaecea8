// Telling volumes by their bytes: people keep copies of an archive beside it, and other files,
// under names that its volumes could have. Failures are negated runtime error numbers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "libvornik/handles.h"
#include "libvornik/pages/format.h"

using ar_vol_uuid = std::array<uint8_t, 16>;

// 1 if the file begins as volume `index` could, else 0.
int vol_begins_like_one(ar_io_file* file, uint32_t index, ar_error* error);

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

// The page behind the last one of a volume whose archive has gone on in a later one
// (engine/volume_mark.h). `vol_find_writer` takes it for a commit-information page, a search for
// commits does not.
std::array<uint8_t, AR_PAGE_SIZE> vol_make_mark(const ar_vol_uuid& uuid, uint32_t index,
                                                uint64_t start, uint64_t file_offset);
// 1 if the file ends with the mark of this volume, else 0.
int vol_has_mark(ar_io_file* file, uint32_t index, const ar_vol_uuid& uuid, ar_error* error);
