#include "libvornik/archive/format/header.h"

#include <algorithm>
#include <cinttypes>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/format/fields.h"

namespace {

constexpr std::size_t kSizeOffset = 4;
constexpr std::size_t kVersionOffset = 8;
// Versions 0 and 1 have left the rest of the fixed part undefined.
constexpr std::size_t kEndOfVersion1 = 464;

void fixed_layout(auto& fixed, auto field) {
  field(kSizeOffset, fixed.size);
  field(kVersionOffset, fixed.version);
  field(10, fixed.settings.compr_lvl);
  field(11, fixed.keys.alg);
  field(12, fixed.settings.dedup);
  field(13, fixed.settings.hash_alg);
  field(16, fixed.position.ctime);
  field(24, fixed.position.mtime);
  field(32, fixed.position.uuid);
  field(48, fixed.space.fsize);
  field(56, fixed.position.last_item_id);
  field(64, fixed.slices.last_segment_id);
  field(72, fixed.slices.next_sid);
  field(76, fixed.slices.count);
  field(80, fixed.slices.deleted_count);
  field(84, fixed.slices.reserved);
  field(88, fixed.slices.current);
  field(220, fixed.slices.cur_sid);
  field(224, fixed.slices.extent_seq);
  field(232, fixed.slices.last);
  field(364, fixed.slices.last_sid);
  field(368, fixed.keys.key_id);
  field(372, fixed.position.flags);
  field(376, fixed.position.commit_seq);
  field(384, fixed.position.reuse_seq);
  field(392, fixed.position.ci_seq);
  field(400, fixed.position.first_ci_offs);
  field(408, fixed.position.first_hdr_offs);
  field(416, fixed.position.prev_hdr_offs);
  field(424, fixed.position.ci_offs);
  field(432, fixed.sizes.data);
  field(440, fixed.space.unused);
  field(448, fixed.space.deallocated);
  field(456, fixed.space.split_size);
  field(464, fixed.sizes.compr);
  field(472, fixed.sizes.user);
  field(480, fixed.settings.features);
  field(488, fixed.settings.features_ro);
  field(496, fixed.settings.features_rw);
  field(504, fixed.slices.full_begin_seg_id);
  field(512, fixed.slices.full_end_seg_id);
  field(520, fixed.slices.diff_begin_seg_id);
  field(528, fixed.space.chain_start_pg);
  field(536, fixed.notary.degree);
  field(537, fixed.notary.hash_alg);
  field(538, fixed.notary.completed);
  field(539, fixed.notary.item_id);
  field(547, fixed.space.meta_area_end);
  field(555, fixed.space.data_area_start);
  field(563, fixed.settings.reuse_delay);
  field(567, fixed.position.next_reuse_seq);
  field(575, fixed.position.next_reuse_time);
}

constexpr std::size_t kHashWindowSize = 12;

void hash_window_layout(auto& window, auto field) {
  field(0, window.width);
  field(4, window.step);
  field(8, window.bits);
}

void history_layout(auto& history, auto field) {
  field(0, history.day);
  for (std::size_t k = 0; k < history.sizes.size(); ++k) field(8 + 8 * k, history.sizes[k]);
}

bool version_has(uint16_t version, uint32_t item) {
  if (item == AR_HDR_NOTARY_MAP) return version >= 7;
  return item < AR_HDR_GOLOMB || item >= AR_HDR_UNUSED || version >= 8;
}

}  // namespace

void hdr_fixed_to_disk(const ar_hdr_fixed& fixed, std::span<uint8_t> stream) {
  KIV_ASSERT(stream.size() >= AR_HDR_FIXED_SIZE);
  std::fill_n(stream.begin(), AR_HDR_FIXED_SIZE, 0);
  std::copy(AR_HDR_MAGIC.begin(), AR_HDR_MAGIC.end(), stream.begin());
  fixed_layout(fixed, ar_field_writer{stream.data()});
}

ar_hdr_fixed hdr_fixed_from_disk(std::span<const uint8_t> stream) {
  KIV_ASSERT(stream.size() >= AR_HDR_FIXED_SIZE);
  std::array<uint8_t, AR_HDR_FIXED_SIZE> bytes{};
  const bool old = load_be16(&stream[kVersionOffset]) < 2;
  std::copy_n(stream.begin(), old ? kEndOfVersion1 : bytes.size(), bytes.begin());
  ar_hdr_fixed fixed;
  fixed_layout(fixed, ar_field_reader{bytes.data()});
  return fixed;
}

ar_mode ar_flags_get_write_mode(uint32_t flags) {
  return (flags & 1) != 0 ? AR_MODE_REWRITE : AR_MODE_APPEND;
}

void ar_flags_set_write_mode(uint32_t& flags, ar_mode mode) {
  KIV_ASSERT(mode == AR_MODE_APPEND || mode == AR_MODE_REWRITE);
  flags = (flags & ~1u) | (mode == AR_MODE_REWRITE ? 1 : 0);
}

int hdr_verify(uint32_t id, std::span<const uint8_t> stream, uint64_t offset) {
  if (stream.size() < AR_HDR_FIXED_SIZE) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: invalid hdr size %zu: must be at least %u", id, stream.size(),
            AR_HDR_FIXED_SIZE);
    return AR_ERR_CORRUPTED;
  }
  if (!std::equal(AR_HDR_MAGIC.begin(), AR_HDR_MAGIC.end(), stream.begin())) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: header magic '%02X%02X%02X%02X' at %" PRIu64 " is incorrect", id,
            stream[0], stream[1], stream[2], stream[3], offset);
    return AR_ERR_CORRUPTED;
  }
  if (const auto size = load_be32(&stream[kSizeOffset]); size > stream.size()) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: stored header (offs=%" PRIu64
            ") size (%u) is greater than read header buffer (%zu)",
            id, offset, size, stream.size());
    return AR_ERR_CORRUPTED;
  }
  return hdr_check_version(id, load_be16(&stream[kVersionOffset]));
}

int hdr_check_version(uint32_t id, uint16_t version) {
  if (version <= AR_HDR_VERSION) return 0;
  kiv_log(KIV_LOG_ERROR,
          "ar#%u: version (%d) is newer than supported (%d). Try to update your software", id,
          version, AR_HDR_VERSION);
  return AR_ERR_VERSION;
}

int hdr_split_var_part(uint32_t id, ar_hdr_items& items, std::span<const uint8_t> stream) {
  KIV_ASSERT(stream.size() >= AR_HDR_FIXED_SIZE);
  items = {};
  const auto size = load_be32(&stream[kSizeOffset]);
  if (size < AR_HDR_FIXED_SIZE) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: invalid hdr size %u: must be at least %u", id, size,
            AR_HDR_FIXED_SIZE);
    return AR_ERR_CORRUPTED;
  }
  const auto version = load_be16(&stream[kVersionOffset]);
  kiv_log(9, "ar#%u: hdr version: %u", id, version);

  auto rest = stream.first(std::min<std::size_t>(size, stream.size())).subspan(AR_HDR_FIXED_SIZE);
  for (uint32_t item = 0; item < AR_HDR_ITEM_COUNT; ++item) {
    if (!version_has(version, item)) continue;
    if (rest.size() < 4) {
      kiv_log(KIV_LOG_ERROR, "ar#%u: invalid hdr item %u: 4 bytes expected but %zu is left", id,
              item, rest.size());
      return AR_ERR_CORRUPTED;
    }
    const auto length = load_be32(rest.data());
    if (rest.size() < hdr_item_size(length)) {
      kiv_log(KIV_LOG_ERROR,
              "ar#%u: hdr item %u truncated: %" PRIu64 " bytes expected but %zu is left", id, item,
              hdr_item_size(length), rest.size());
      return AR_ERR_CORRUPTED;
    }
    items[item] = rest.subspan(4, length);
    rest = rest.subspan(hdr_item_size(length));
  }
  return 0;
}

uint64_t hdr_size(uint16_t version, const ar_hdr_items& items) {
  uint64_t size = AR_HDR_FIXED_SIZE;
  for (uint32_t item = 0; item < AR_HDR_ITEM_COUNT; ++item) {
    if (version_has(version, item)) size += hdr_item_size(items[item].size());
  }
  return size;
}

std::vector<uint8_t> hdr_join(ar_hdr_fixed fixed, const ar_hdr_items& items) {
  std::vector<uint8_t> stream(hdr_size(fixed.version, items));
  fixed.size = stream.size();
  hdr_fixed_to_disk(fixed, stream);
  uint8_t* next = stream.data() + AR_HDR_FIXED_SIZE;
  for (uint32_t item = 0; item < AR_HDR_ITEM_COUNT; ++item) {
    if (!version_has(fixed.version, item)) continue;
    store_be32(next, items[item].size());
    std::copy(items[item].begin(), items[item].end(), next + 4);
    next += hdr_item_size(items[item].size());
  }
  return stream;
}

const char* ar_meta_key_name(uint32_t key) {
  static constexpr std::array<const char*, AR_META_COUNT> kNames = {"type",
                                                                    "display_name",
                                                                    "description",
                                                                    "agent_machine_id",
                                                                    "agent_machine_name",
                                                                    "agent_version",
                                                                    "cluster_id",
                                                                    "cluster_name",
                                                                    "owner_id",
                                                                    "owner_name",
                                                                    "resource_id",
                                                                    "resource_type",
                                                                    "archiver_version",
                                                                    "resource_name",
                                                                    "tenant_id",
                                                                    "tenant_name",
                                                                    "backup_plan",
                                                                    "backup_plan_id",
                                                                    "centralized_plan_id"};
  KIV_ASSERT(key < AR_META_COUNT);
  return kNames[key];
}

std::vector<uint8_t> meta2bq(const ar_meta& meta) {
  std::vector<uint8_t> item;
  for (const std::string& value : meta) {
    item.insert(item.end(), value.begin(), value.end());
    item.push_back(0);
  }
  return item;
}

std::vector<std::string> meta_decode(std::span<const uint8_t> item) {
  std::vector<std::string> values;
  for (auto start = item.begin(); values.size() < AR_META_COUNT;) {
    const auto end = std::find(start, item.end(), 0);
    if (end == item.end()) break;
    values.emplace_back(start, end);
    start = end + 1;
  }
  return values;
}

std::vector<uint8_t> dedup2bq(const ar_hash_window& window) {
  std::vector<uint8_t> item(kHashWindowSize);
  hash_window_layout(window, ar_field_writer{item.data()});
  return item;
}

int dedup_decode(uint32_t id, std::span<const uint8_t> item, ar_hash_window& window) {
  ar_hash_window stored;
  if (item.size() == kHashWindowSize) hash_window_layout(stored, ar_field_reader{item.data()});
  if ((!item.empty() && item.size() != kHashWindowSize) || !stored.valid()) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: invalid dedup parameters: %zu bytes, window %u/%u, %u bits", id,
            item.size(), stored.width, stored.step, stored.bits);
    return AR_ERR_CORRUPTED;
  }
  window = stored;
  return 0;
}

murel_history murel_history_create(uint64_t now_ms, uint64_t size) {
  murel_history history{.day = day_from_ms(now_ms)};
  history.sizes.fill(size);
  return history;
}

std::vector<uint8_t> murel2bq(murel_history& history, uint64_t now_ms, uint64_t size) {
  auto& sizes = history.sizes;
  if (const uint64_t today = day_from_ms(now_ms); today > history.day) {
    const std::size_t shift = std::min<uint64_t>(today - history.day, sizes.size());
    std::copy_backward(sizes.begin(), sizes.end() - shift, sizes.end());
    std::fill_n(sizes.begin(), shift, size);
    history.day = today;
  }
  sizes[0] = size;

  std::vector<uint8_t> item(AR_HDR_HISTORY_SIZE);
  history_layout(history, ar_field_writer{item.data()});
  return item;
}

int murel_history_parse(uint32_t id, std::span<const uint8_t> item, murel_history& history) {
  if (item.empty()) return 0;
  if (item.size() != AR_HDR_HISTORY_SIZE) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: invalid object history size %zu, must be %u", id, item.size(),
            AR_HDR_HISTORY_SIZE);
    return AR_ERR_CORRUPTED;
  }
  history_layout(history, ar_field_reader{item.data()});
  return 0;
}
