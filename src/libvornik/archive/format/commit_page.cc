#include "libvornik/archive/format/commit_page.h"

#include <algorithm>
#include <string_view>

#include "libkiv_io/bug.h"
#include "libvornik/archive/format/fields.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/pages/format.h"

namespace {

// The mark stands at both ends, so that a torn page padded with zeros stays invalid.
constexpr std::string_view kMark = "CINF";
constexpr std::size_t kEndMarkOffset = AR_PAGE_PAYLOAD_SIZE - kMark.size();
constexpr std::size_t kVolumeCountOffset = 6;
constexpr std::size_t kVolumesOffset = 112;
constexpr std::size_t kVolumeSize = 12;
static_assert(AR_CI_MAX_VOLUMES == (kEndMarkOffset - kVolumesOffset) / kVolumeSize);

void commit_layout(auto& ci, auto field) {
  field(4, ci.version);
  field(8, ci.flags);
  field(12, ci.hdr_length);
  field(16, ci.uuid);
  field(32, ci.session);
  field(48, ci.commit_seq);
  field(56, ci.reuse_seq);
  field(64, ci.ci_seq);
  field(72, ci.offs);
  field(80, ci.commit_offs);
  field(88, ci.prev_offs);
  field(96, ci.first_offs);
  field(104, ci.hdr_offs);
  std::size_t offset = kVolumesOffset;
  for (auto& volume : ci.volumes) {
    field(offset, volume.index);
    field(offset + 4, volume.start);
    offset += kVolumeSize;
  }
}

bool has_mark_at(std::span<const uint8_t> payload, std::size_t offset) {
  KIV_ASSERT(payload.size() >= AR_PAGE_PAYLOAD_SIZE);
  return std::equal(kMark.begin(), kMark.end(), payload.begin() + offset);
}

}  // namespace

bool ar_ci_is_marked(std::span<const uint8_t> payload) {
  return has_mark_at(payload, 0) || has_mark_at(payload, kEndMarkOffset);
}

std::vector<uint8_t> ar_ci_to_disk(const ar_ci& ci) {
  KIV_ASSERT(ci.volumes.size() <= AR_CI_MAX_VOLUMES);
  std::vector<uint8_t> payload(AR_PAGE_PAYLOAD_SIZE);
  std::copy(kMark.begin(), kMark.end(), payload.begin());
  std::copy(kMark.begin(), kMark.end(), payload.begin() + kEndMarkOffset);
  store_be16(&payload[kVolumeCountOffset], ci.volumes.size());
  commit_layout(ci, ar_field_writer{payload.data()});
  return payload;
}

std::optional<ar_ci> ar_ci_from_disk(std::span<const uint8_t> payload) {
  if (!has_mark_at(payload, 0) || !has_mark_at(payload, kEndMarkOffset)) return std::nullopt;
  const auto volume_count = load_be16(&payload[kVolumeCountOffset]);
  if (volume_count > AR_CI_MAX_VOLUMES) return std::nullopt;
  ar_ci ci;
  ci.volumes.resize(volume_count);
  commit_layout(ci, ar_field_reader{payload.data()});
  return ci;
}

bool ar_ci_lies_at(const ar_ci& ci, uint32_t volume, uint64_t file_offset) {
  if (volume == 0) return ci.offs == file_offset;
  return std::any_of(ci.volumes.begin(), ci.volumes.end(), [&](const ar_ci_volume& entry) {
    return entry.index == volume && entry.start <= ci.offs && ci.offs - entry.start == file_offset;
  });
}

bool ar_ci_is_sane(const ar_ci& ci) {
  for (const uint64_t offset : {ci.offs, ci.commit_offs, ci.first_offs, ci.hdr_offs}) {
    if (!ar_is_page_offset(offset)) return false;
  }
  if (ci.commit_seq >= AR_MAX_STORED_NUMBER || ci.ci_seq >= AR_MAX_STORED_NUMBER) return false;
  if (ci.hdr_length == 0 || ci.hdr_length > AR_HDR_MAX_LENGTH ||
      !ar_is_page_offset(ci.hdr_length)) {
    return false;
  }
  return ci.hdr_offs + ci.hdr_length <= ci.commit_offs && ci.first_offs <= ci.commit_offs &&
         ci.commit_offs <= ci.offs;
}
