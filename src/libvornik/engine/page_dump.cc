#include "libvornik/engine/page_dump.h"

#include <cinttypes>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/engine/volumes.h"

namespace {

std::string flags_text(uint8_t flags) {
  const auto letter = [flags](uint8_t flag, char set, char clear = '-') {
    return flags & flag ? set : clear;
  };
  return {letter(PG_INDEXED, 'i'), letter(PG_READING, 'r'), letter(PG_WRITING, 'w'),
          letter(PG_RA_HIT, 'A', letter(PG_READ_AHEAD, 'a')), '-'};
}

std::string data_text(const uint8_t* data) {
  if (data == nullptr) return " s";
  const ar_page_crc crc = get_page_crc(data);
  std::string text = kiv_format(" | %p %u(%s) %s crc=%08x", static_cast<const void*>(data), data[1],
                                pg_get_type_text(data[1]), crc.status, crc.stored);
  if (crc.computed != crc.stored) text += kiv_format(" calc=%08x", crc.computed);
  return text;
}

}  // namespace

std::string ar_page_header_dump_ex(const ar_io* io, const uint8_t* bytes, uint64_t offset,
                                   bool close) {
  std::string text = kiv_format("{\"offset\": %" PRIu64, offset);
  if (const ar_vol* vol = vol_to_name(io, offset)) {
    text += kiv_format(", \"vol\": %u, \"vol_offs\": %" PRIu64, vol->index, offset - vol->start);
  }
  const ar_page_crc crc = get_page_crc(bytes);
  return text + kiv_format(
                    ", \"type\": %u, \"type_text\": \"%s\", \"magic\": %u, \"crc\": \"%08x\", "
                    "\"calc_crc\": \"%08x\", \"status\": \"%s\"%s",
                    bytes[1], pg_get_type_text(bytes[1]), bytes[0], crc.stored, crc.computed,
                    crc.status, close ? "}" : "");
}

void ar_page_header_dump(int level, const ar_io* io, const uint8_t* bytes, uint64_t offset) {
  kiv_log(level, "%s", ar_page_header_dump_ex(io, bytes, offset, true).c_str());
}

void ar_page_dump(int level, ar_io* io, const ar_page* page) {
  kiv_log(level, "ar#%u: page %u(%s) %" PRIu64 "%s %c%c %s %s", io->id, page->type,
          pg_get_type_text(page->type), page->offset, vol2str(io, page->offset).c_str(),
          page->state, page->prev_state, flags_text(page->flags).c_str(),
          data_text(page->data).c_str());
}
