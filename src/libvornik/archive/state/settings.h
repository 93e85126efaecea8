// The settings of an archive: plain values that every room reads. Whoever changes a stored one
// marks the header dirty.
#pragma once

#include <cstdint>

#include "libvornik/archive/format/header.h"
#include "libvornik/archive/record.h"

struct ar_settings {
  // Stored in the header.
  uint16_t version = AR_HDR_VERSION;
  uint64_t features = AR_FEATURE_SLICE_DATA_SIZE;
  uint64_t features_ro = 0;  // As read: what other writers have demanded.
  uint64_t features_rw = 0;
  uint8_t compr_lvl = AR_COMPR_NORMAL;
  bool dedup = false;
  uint8_t hash_alg = 0;
  ar_hash_window hash_window;
  uint32_t reuse_delay = 0;  // Seconds.
  ar_meta meta;

  // For this session only.
  uint32_t compatibility = AR_COMPAT_CURRENT;
  uint64_t feature_mask = AR_FEATURES_KNOWN;
  bool allow_upgrade = true;
  bool allow_write_mode_change = true;
  bool flush_on_commit = false;
  uint8_t chunking_alg = 0;
  int64_t time_shift_ms = 0;
  uint32_t cold_storage_lower_days = 0;
  uint32_t cold_storage_upper_days = 0;

  struct {
    bool enabled = true;
    uint64_t threshold = 16 << 20;
    uint32_t delay_ms = 300'000;
    uint32_t fail_countdown = 0;
  } autocommit;

  struct {
    uint32_t percent = 50;
    uint64_t size = 1 << 30;
    uint64_t min_hole_size = 4096;
  } punch;

  ar_hdr_settings save() const;
  // Checks the values, and that the features allow this access: AR_ERR_CORRUPTED, AR_ERR_VERSION.
  int load(uint32_t id, const ar_hdr_settings& stored, bool writable);
};

// The version that the next header gets.
uint16_t archive_hdr_version(const archive* ar);

// The wall clock with the archive's time shift.
uint64_t ar_get_real_time_ms(const archive* ar);

// True also before the open.
bool ar_is_readonly(const archive* ar);

// For the stored settings that may be set at any time: a writer's next commit stores them.
void ar_stored_setting_changed(archive* ar);
