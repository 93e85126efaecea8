#include "libvornik/archive/state/settings.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/io.h"

namespace {

constexpr struct {
  const char* name;
  uint64_t feature_mask;
} kCompatibilityModes[] = {{"current", AR_FEATURES_KNOWN}, {"stable-1.7", 15}, {"mode 2", 31}};

constexpr std::array<const char*, 4> kCompressionNames = {"none", "low", "normal", "high"};
constexpr uint8_t kHighestComprLvl = kCompressionNames.size() - 1;

int check_algorithms(uint32_t id, const ar_hdr_settings& stored) {
  if (stored.hash_alg > 1) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: unknown hash alg %u", id, stored.hash_alg);
  } else if (stored.dedup > 1) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: unknown dedup alg %u", id, stored.dedup);
  } else if (stored.compr_lvl > kHighestComprLvl) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: unknown compression level %u", id, stored.compr_lvl);
  } else {
    return 0;
  }
  return AR_ERR_CORRUPTED;
}

int check_features(uint32_t id, uint64_t demanded, uint32_t compatibility, bool for_writing) {
  const auto& [name, mask] = kCompatibilityModes[compatibility];
  if ((demanded & ~AR_FEATURES_KNOWN) != 0) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: features (%" PRIu64 ") are newer than supported (%" PRIu64 ") %s", id, demanded,
            AR_FEATURES_KNOWN,
            for_writing ? "for RW mode. Try to open for read-only or update your software"
                        : "even for read-only mode. Try to update your software");
  } else if ((demanded & ~mask) != 0) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: features (%" PRIu64 ") are newer than supported (%" PRIu64
            ") in compatibility mode (%s) %s",
            id, demanded, mask, name, for_writing ? "for RW access" : "even for read-only access");
  } else {
    return 0;
  }
  return AR_ERR_VERSION;
}

ar_settings& before_open(archive* ar) {
  KIV_ASSERT(!ar->opened);
  return *ar->settings;
}

// Sets a value of an archive that is open for writing.
template <class Value>
void change(archive* ar, Value& setting, Value value) {
  if (setting == value) return;
  KIV_ASSERT(!ar_is_readonly(ar));
  setting = value;
  ar->transactions->mark_dirty();
}

void change_hash_window(archive* ar, uint32_t ar_hash_window::*field, uint32_t value) {
  KIV_ASSERT(!ar_is_readonly(ar));
  change(ar, ar->settings->hash_window.*field, value);
  KIV_ASSERT(ar->settings->hash_window.valid());
}

}  // namespace

ar_hdr_settings ar_settings::save() const {
  return {.compr_lvl = compr_lvl,
          .dedup = dedup,
          .hash_alg = hash_alg,
          .features = features,
          .features_ro = features_ro | (features & AR_FEATURES_FOR_READING),
          .features_rw = features_rw | (features & AR_FEATURES_FOR_WRITING),
          .reuse_delay = reuse_delay};
}

int ar_settings::load(uint32_t id, const ar_hdr_settings& stored, bool writable) {
  if (const int result = check_algorithms(id, stored)) return result;
  if (const int result = check_features(id, stored.features_ro, compatibility, false))
    return result;
  if (writable) {
    if (const int result = check_features(id, stored.features_rw, compatibility, true))
      return result;
  }
  compr_lvl = stored.compr_lvl;
  dedup = stored.dedup != 0;
  hash_alg = stored.hash_alg;
  features = stored.features;
  features_ro = stored.features_ro;
  features_rw = stored.features_rw;
  reuse_delay = stored.reuse_delay;
  return 0;
}

uint16_t archive_hdr_version(const archive* ar) {
  const bool newest = ar->settings->version == AR_HDR_VERSION || ar->settings->allow_upgrade;
  return newest ? AR_HDR_VERSION : 7;
}

uint64_t ar_get_real_time_ms(const archive* ar) {
  return get_real_time_ms() + ar->settings->time_shift_ms;
}

bool ar_is_readonly(const archive* ar) { return ar->io->mode == AR_MODE_READONLY; }

void ar_stored_setting_changed(archive* ar) {
  if (!ar_is_readonly(ar)) ar->transactions->mark_dirty();
}

int archive_set_compatibility(archive* ar, uint32_t mode) {
  ar_settings& settings = before_open(ar);
  if (mode >= std::size(kCompatibilityModes)) {
    kiv_log(KIV_LOG_ERROR, "Unknown compatibility mode %d", static_cast<int>(mode));
    return AR_ERR_INVALID_PARAMS;
  }
  settings.compatibility = mode;
  settings.feature_mask = kCompatibilityModes[mode].feature_mask;
  settings.features &= settings.feature_mask;
  if (mode != AR_COMPAT_CURRENT) settings.allow_upgrade = false;
  return 0;
}

void archive_set_allow_upgrade(archive* ar, bool allow) { before_open(ar).allow_upgrade = allow; }

void archive_set_allow_write_mode_change(archive* ar, bool allow) {
  before_open(ar).allow_write_mode_change = allow;
}

void archive_set_autocommit(archive* ar, bool enabled) {
  before_open(ar).autocommit.enabled = enabled;
}

void archive_set_punch_hole_thresholds(archive* ar, uint32_t percent, uint64_t size,
                                       uint64_t min_hole_size) {
  before_open(ar).punch = {percent, size, min_hole_size};
}

int archive_set_compr_lvl(archive* ar, uint8_t level) {
  if (level > kHighestComprLvl) return AR_ERR_INVALID_PARAMS;
  if (ar_is_readonly(ar)) return AR_ERR_READ_ONLY;
  ar->settings->compr_lvl = level;
  ar->transactions->mark_dirty();
  return 0;
}

int archive_set_meta(archive* ar, uint32_t key, const char* value) {
  const char* name = ar_meta_key_name(key);
  if (ar_is_readonly(ar)) return AR_ERR_READ_ONLY;
  if (value == nullptr) value = "";
  std::string cut(value, strnlen(value, AR_MAX_META_LENGTH));
  if (cut == ar->settings->meta[key]) return 0;
  kiv_log(KIV_LOG_INFO, "ar#%u: set meta %s='%s'", ar->io->id, name, cut.c_str());
  ar->settings->meta[key] = std::move(cut);
  ar->transactions->mark_dirty();
  return 0;
}

void archive_set_dedup(archive* ar, bool enabled) {
  kiv_log(KIV_LOG_INFO, "ar#%u: set dedup %s", ar->io->id, enabled ? "on" : "off");
  if (ar->settings->dedup == enabled) return;
  change(ar, ar->settings->dedup, enabled);
  ar->settings->hash_alg = enabled ? 1 : 0;
}

void archive_set_chunking_alg(archive* ar, uint8_t algorithm) {
  KIV_ASSERT(algorithm <= 1);
  change(ar, ar->settings->chunking_alg, algorithm);
}

void archive_set_hash_window_width(archive* ar, uint32_t bytes) {
  change_hash_window(ar, &ar_hash_window::width, bytes);
}

void archive_set_hash_window_step(archive* ar, uint32_t bytes) {
  change_hash_window(ar, &ar_hash_window::step, bytes);
}

void archive_set_hash_bits(archive* ar, uint32_t bits) {
  change_hash_window(ar, &ar_hash_window::bits, bits);
}

void archive_set_reuse_delay(archive* ar, uint32_t seconds) {
  if (std::exchange(ar->settings->reuse_delay, seconds) != seconds) ar_stored_setting_changed(ar);
}

void archive_set_autocommit_params(archive* ar, uint64_t threshold, uint32_t delay_ms,
                                   uint32_t fail_countdown) {
  auto& autocommit = ar->settings->autocommit;
  autocommit = {autocommit.enabled, threshold, delay_ms, fail_countdown};
}

void archive_set_flush_on_commit(archive* ar, bool flush) { ar->settings->flush_on_commit = flush; }
void archive_set_time_shift(archive* ar, int64_t ms) { ar->settings->time_shift_ms = ms; }

void archive_set_cold_storage(archive* ar, uint32_t lower_days, uint32_t upper_days) {
  ar->settings->cold_storage_lower_days = lower_days;
  ar->settings->cold_storage_upper_days = upper_days;
}

bool archive_get_plain_sort(const archive* ar) {
  return (ar->settings->features & AR_FEATURE_PLAIN_SORT) != 0;
}

bool archive_get_dedup(const archive* ar) { return ar->settings->dedup; }
uint8_t archive_get_chunking_alg(const archive* ar) { return ar->settings->chunking_alg; }
uint8_t archive_get_hash_alg(const archive* ar) { return ar->settings->hash_alg; }
uint8_t archive_get_compr_lvl(const archive* ar) { return ar->settings->compr_lvl; }

const char* archive_get_meta(const archive* ar, uint32_t key) {
  KIV_ASSERT(key < AR_META_COUNT);
  return ar->settings->meta[key].c_str();
}

const char* archive_get_compr_str(uint32_t level) {
  return level < kCompressionNames.size() ? kCompressionNames[level] : nullptr;
}

uint8_t archive_get_compr_from_str(std::string_view text) {
  const auto found = std::find(kCompressionNames.begin(), kCompressionNames.end(), text);
  if (found == kCompressionNames.end()) return AR_COMPR_UNKNOWN;
  return found - kCompressionNames.begin();
}
