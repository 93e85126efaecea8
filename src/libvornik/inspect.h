// Looking at archives from outside: finding and deleting their files, and printing what is in them.
//
// Whatever takes a directory or an archive runs in a coroutine of its process and gives 0 or an
// archive code, unless it says otherwise. `error` may be null.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "libvornik/handles.h"
#include "libvornik/progress.h"
#include "platform/export.h"

struct archive;

// Whether a file's name ends like an archive's, in any case of letters.
TRELVIK_EXPORT bool archive_check_file_ext(std::string_view name);

// List the first file of each archive in a directory: 1 with an entry, 0 at the end. Unless
// `archive_find_first` fails, its entry needs the directory's `find_close`.
TRELVIK_EXPORT int archive_find_first(ar_io_dir* dir, kiv_dirent** entry, ar_error* error);
TRELVIK_EXPORT int archive_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error);

// Deletes all files of an archive; 0 also if it has none, AR_ERR_LOCKED while somebody has it open,
// and AR_ERR_CORRUPTED for a file that never was one.
TRELVIK_EXPORT int archive_delete(ar_io_dir* dir, const std::string& name, ar_error* error);

// Punches the holes of an opened archive again, such as after its files were copied.
TRELVIK_EXPORT int archive_resparse(archive* ar);

// One line on an opened archive, for logs.
TRELVIK_EXPORT std::string archive_describe(archive* ar);

// The dumps print JSON on standard output and change nothing.

// The newest header of an archive that need not be open, or that at or before `offset` in `volume`;
// all ones stands for any volume and for its end.
TRELVIK_EXPORT int archive_dump_headers(ar_io_dir* dir, const std::string& name, uint32_t volume,
                                        uint64_t offset, ar_error* error);

enum ar_dump_flag : uint32_t {
  AR_DUMP_PAGE_HEADERS = 1,  // Of every page.
  AR_DUMP_COMMIT_INFO = 2,
  AR_DUMP_FIXED_HEADERS = 4,
  AR_DUMP_WHOLE_HEADERS = 8,
  AR_DUMP_TREES = 16,
  AR_DUMP_SEGMENTS = 32,
  AR_DUMP_FILTERS = 64,
};

struct ar_dump_request {
  ar_progress* progress = nullptr;  // Starts again with each volume.
  uint32_t first_volume = 0;
  uint32_t last_volume = 0;
  uint64_t offset = 0;  // Only for a single volume.
  uint64_t length = 0;  // Only for a single volume; 0: to the end.
  uint32_t flags = 0;
};

// One object for each volume of an archive that need not be open, with the pages that the flags
// select.
TRELVIK_EXPORT int archive_dump_all_pages(ar_io_dir* dir, const std::string& name,
                                          const ar_dump_request* request, ar_error* error);

// The text for between the quotes of a JSON string.
TRELVIK_EXPORT std::string archive_json_escape_string(std::string_view text);
