// The entry points of remote_api.h that concern upkeep.
#include "libvornik/remote_api.h"

#include "libkiv_io/process.h"
#include "libvornik/archive/record.h"

int remote_archive_validate_trees(int level, archive* ar, const ar_validate_options* options) {
  return run_in(*ar->process, [&] { return archive_validate_trees(level, ar, options); });
}

int remote_archive_validate_segments(int level, archive* ar, uint32_t slice_id,
                                     const ar_validate_options* options) {
  return run_in(*ar->process,
                [&] { return archive_validate_segments(level, ar, slice_id, options); });
}

int remote_archive_slice_rm(archive* ar, uint32_t slice_id, ar_progress* progress) {
  return run_in(*ar->process, [&] { return archive_slice_rm(ar, slice_id, progress); });
}

int remote_archive_slice_cleanup(archive* ar) {
  return run_in(*ar->process, [&] { return archive_slice_cleanup(ar); });
}

int remote_archive_punch_holes(archive* ar) {
  return run_in(*ar->process, [&] { return archive_punch_holes(ar); });
}

int remote_archive_slice_export(archive* target, archive* source,
                                const ar_export_request* request) {
  return run_in(*source->process, [&] { return archive_slice_export(target, source, request); });
}
