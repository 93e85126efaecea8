#include "libvornik/archive/inspect/printers.h"

#include <cinttypes>
#include <cstdio>

#include "libkiv_io/format.h"
#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/archive/format/segment_header.h"
#include "libvornik/base/hex.h"
#include "libvornik/base/utf8.h"

namespace {

// The bytes of the character at the start of `text`; 0 if JSON could not hold them as they are.
std::size_t character_length(std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  if (bytes[0] < 0x80) return bytes[0] >= ' ' ? 1 : 0;
  uint32_t code_point = 0;
  const uint8_t* end = ar_utf8_tounicode_slow(bytes, text.size(), &code_point);
  const bool surrogate = code_point >= 0xD800 && code_point <= 0xDFFF;
  return end == nullptr || surrogate ? 0 : end - bytes;
}

}  // namespace

std::string archive_json_escape_string(std::string_view text) {
  std::string escaped;
  while (!text.empty()) {
    const std::size_t length = character_length(text);
    if (text[0] == '"' || text[0] == '\\') escaped += '\\';
    if (length != 0) {
      escaped += text.substr(0, length);
    } else {
      escaped += kiv_format("\\u%04x", static_cast<uint8_t>(text[0]));
    }
    text.remove_prefix(std::max<std::size_t>(length, 1));
  }
  return escaped;
}

void archive_hdr_slice_print(const char* member, uint32_t slice_id,
                             std::span<const uint8_t, AR_SLICE_DISK_SIZE> record) {
  ar_slice slice;
  ar_slice_from_disk(record, &slice);
  std::printf(
      "\"%s\": {\"last_sid\": %u, \"last_full_sid\": %u, \"base_full_sid\": %u, \"type\": %u, "
      "\"features\": %u, \"deleted\": %u, ",
      member, slice_id, slice.base_id, slice.base_id, slice.type, slice.features,
      slice.deleted ? 1U : 0U);
  std::printf("\"user_size\": %" PRIu64 ", \"compr_size\": %" PRIu64 ", \"data_size\": %" PRIu64
              ", \"ctime\": %" PRIu64 ", \"ftime\": %" PRIu64
              ", \"uuid\": \"%s\", \"last_segment_id\": %" PRIu64,
              slice.user_size, slice.compr_size, slice.data_size, slice.ctime, slice.ftime,
              hex_encode(slice.uuid).c_str(), slice.last_segment_id);
  std::printf(", \"items\": {\"added\": %u, \"changed\": %u, \"removed\": %u}}", slice.items_added,
              slice.items_changed, slice.items_removed);
}

int ar_ci_dump(const char* separator, uint64_t offset, std::span<const uint8_t> payload) {
  const std::optional<ar_ci> ci = ar_ci_from_disk(payload);
  if (!ci) return AR_ERR_CORRUPTED;
  std::printf("%s\"ci\": {\"offset\": %" PRIu64
              ", \"ver\": %u, \"mode\": \"%s\", \"uuid\": \"%s\", \"session\": \"%s\"",
              separator, offset, ci->version,
              ar_mode_to_string(static_cast<ar_mode>(ar_flags_get_write_mode(ci->flags))),
              hex_encode(ci->uuid).c_str(), hex_encode(ci->session).c_str());
  ar_print_numbers({{"commit_seq", ci->commit_seq},
                    {"reuse_seq", ci->reuse_seq},
                    {"ci_seq", ci->ci_seq},
                    {"ci_offs", ci->offs},
                    {"commit_offs", ci->commit_offs},
                    {"prev_ci_offs", ci->prev_offs},
                    {"first_ci_offs", ci->first_offs},
                    {"hdr_offs", ci->hdr_offs},
                    {"hdr_size", ci->hdr_length}});
  std::printf(", ");
  ar_print_volumes(ci->volumes);
  std::printf("}");
  return 0;
}

int ar_segment_print(const char* separator, uint64_t offset, std::span<const uint8_t> payload) {
  static constexpr std::array kCompressions = {"none", "lz4", "zstd", "zlib"};
  ar_segment_header header;
  if (!ar_segment_read_hdr(payload.first<AR_SEGMENT_HEADER_SIZE>(), &header)) {
    return AR_ERR_CORRUPTED;
  }
  std::printf("%s\"segment\": {\"magic\": \"%s\", \"compression\": \"%s\", \"crc\": \"%08x\"",
              separator, header.encrypted ? "SE" : "SG",
              kCompressions[static_cast<uint8_t>(header.compression)], header.body_crc);
  ar_print_numbers({{"offset", offset},
                    {"id", header.segment_id},
                    {"cache_level", header.cache_level},
                    {"size", header.body_size},
                    {"plain_size", header.plain_size},
                    {"key_id", header.key_id}});
  std::printf("}");
  return 0;
}

void ar_print_numbers(std::initializer_list<std::pair<const char*, uint64_t>> members) {
  for (const auto& [name, value] : members) std::printf(", \"%s\": %" PRIu64, name, value);
}

void ar_print_volumes(std::span<const ar_ci_volume> volumes) {
  std::printf("\"volumes\": [");
  const char* separator = "";
  for (const ar_ci_volume& volume : volumes) {
    std::printf("%s{\"index\": %u, \"start_offs\": %" PRIu64 "}", std::exchange(separator, ","),
                volume.index, volume.start);
  }
  std::printf("]");
}

int ar_dump_finish(int result) {
  const bool printed = std::fflush(stdout) == 0 && std::ferror(stdout) == 0;
  return result == 0 && !printed ? AR_ERR_IO : result;
}
