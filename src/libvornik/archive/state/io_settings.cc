// The settings and questions of archive.h that the I/O engine answers.

#include <cinttypes>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/reads.h"
#include "libvornik/engine/writes.h"

void archive_io_set_direct(archive* ar, bool direct) {
  KIV_ASSERT(!ar->opened);
  ar->io->direct = direct;
}

void archive_io_enable_support_for_ro_volumes(archive* ar, bool enable) {
  KIV_ASSERT(!ar->opened);
  ar->io->check_write_protection = enable;
}

void archive_set_file_id(archive* ar, uint32_t id) {
  KIV_ASSERT(!ar->maps.at_any_time()->exist());
  ar->io->id = id;
}

void archive_set_split_size(archive* ar, uint64_t bytes) {
  KIV_ASSERT(!ar_io_is_object_storage(ar->io.get()));
  kiv_log(KIV_LOG_INFO, "ar#%u: set split size %" PRIu64, ar->io->id, bytes);
  const uint64_t before = ar->io->split_size;
  ar_io_set_split_size(ar->io.get(), bytes);
  if (ar->io->split_size != before) ar_stored_setting_changed(ar);
}

void archive_io_set_ignore_crc_errors(archive* ar, bool ignore) {
  ar->io->ignore_crc_errors = ignore;
}

void archive_io_set_reopen_timeout(archive* ar, uint32_t ms) { ar->io->retry.timeout_ms = ms; }

void archive_set_read_rate_limit(archive* ar, uint32_t rate) {
  ar_io_set_read_rate_limit(ar->io.get(), rate);
}

void archive_set_write_rate_limit(archive* ar, uint32_t rate) {
  ar_io_set_write_rate_limit(ar->io.get(), rate);
}

void archive_set_write_rate_percent(archive* ar, uint32_t percent) {
  ar_io_set_write_rate_percent(ar->io.get(), percent);
}

uint64_t archive_get_split_size(const archive* ar) {
  // The engine rounds "none" down to pages like any other size.
  return ar->io->split_size > UINT64_MAX - AR_PAGE_SIZE ? UINT64_MAX : ar->io->split_size;
}

bool archive_is_opened(const archive* ar) { return ar->opened; }
kiv_process* archive_get_proc(const archive* ar) { return ar->process; }
uint32_t archive_get_mode(const archive* ar) { return ar->io->mode; }
uint32_t archive_get_file_id(const archive* ar) { return ar->io->id; }
uint32_t archive_get_dir_features(const archive* ar) { return ar->io->features; }
ar_io_dir* archive_get_dir(const archive* ar) { return ar->io->dir; }
const char* archive_get_name(const archive* ar) { return ar->io->name.c_str(); }
const char* archive_get_path(const archive* ar) { return ar->io->path.c_str(); }

uint64_t archive_get_bytes_written(const archive* ar) {
  return ar_io_get_bytes_written(ar->io.get());
}

uint64_t archive_get_bytes_read(const archive* ar) { return ar_io_get_bytes_read(ar->io.get()); }
const ar_io_stats* archive_get_io_stats(const archive* ar) { return ar_io_get_stats(ar->io.get()); }
ar_error* archive_get_io_error(archive* ar) { return &ar->io->error; }
ar_io_read_queue* archive_io_read_queue(archive* ar) { return &ar->io->read; }
