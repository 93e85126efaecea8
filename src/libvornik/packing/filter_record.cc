#include "libvornik/packing/filter_record.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"
#include "libvornik/pages/format.h"

namespace {

constexpr size_t kRecordSize = 30;
constexpr size_t kExtentSize = 12;
// Below it, a filter value of 40 bits can be multiplied with the limit.
constexpr uint64_t kLimitEnd = 1 << 24;

// A record as the item holds it.
struct stored_record {
  int index = 0;  // Its level, less 2.
  uint32_t nr_exts = 0;
  lsm_filter_record record;
};

stored_record read_record_front(const uint8_t* bytes) {
  return {.index = bytes[0],
          .nr_exts = load_be32(bytes + 26),
          .record = {.size = load_be64(bytes + 2),
                     .nr_items = load_be64(bytes + 18),
                     .limit = load_be64(bytes + 10),
                     .hash_shift = bytes[1]}};
}

std::string too_short(size_t has, size_t needed) {
  return kiv_format("invalid golomb sb size: has %zu, but %zu needed", has, needed);
}

// Takes the next record off `bytes`, unless its level is none. Gives what is missing, or nothing.
std::string take_record(std::span<const uint8_t>& bytes, stored_record& stored) {
  if (bytes.size() < kRecordSize) return too_short(bytes.size(), kRecordSize);
  stored = read_record_front(bytes.data());
  if (stored.index >= LSM_DISK_LEVELS) return {};
  bytes = bytes.subspan(kRecordSize);
  const size_t needed = kExtentSize * stored.nr_exts;
  if (bytes.size() < needed) return too_short(bytes.size(), needed);
  for (uint32_t i = 0; i < stored.nr_exts; ++i, bytes = bytes.subspan(kExtentSize)) {
    lsm_nodes_add(stored.record.extents, load_be64(&bytes[0]), load_be32(&bytes[8]));
  }
  return {};
}

// Otherwise a few bytes could make a filter of any size out of one page.
bool has_page_twice(lsm_nodes runs) {
  std::ranges::sort(runs, {}, &lsm_page_run::page);
  return std::ranges::adjacent_find(runs, [](const lsm_page_run& run, const lsm_page_run& next) {
           return next.page - run.page < run.count;
         }) != runs.end();
}

bool is_sound(const lsm_filter_record& record) {
  if (has_page_twice(record.extents)) return false;
  uint64_t pages = 0;
  for (const lsm_page_run& extent : record.extents) {
    if (extent.count == 0 || extent.page > LSM_PAGE_END - extent.count) return false;
    pages += extent.count;
  }
  // A value takes more than a byte.
  return record.hash_shift < 64 && record.limit < kLimitEnd && record.size % 8 == 0 &&
         record.nr_items != 0 && record.nr_items < record.size &&
         (record.size - 1) / AR_PAGE_PAYLOAD_SIZE + 1 == pages;
}

void print_record(const stored_record& stored) {
  const lsm_filter_record& record = stored.record;
  const double bytes_each = record.nr_items == 0 ? 0 : 1.0 * record.size / record.nr_items;
  std::printf("{\"lvl\": %d, \"limit\": \"0x%" PRIx64 "\", \"shift\": %u, \"nr\": %" PRIu64
              ", \"size\": %" PRIu64 ", \"bytes\": %.2f, \"nr_exts\": %u, \"exts\": [",
              stored.index + LSM_FIRST_DISK_LEVEL, record.limit, record.hash_shift, record.nr_items,
              record.size, bytes_each, stored.nr_exts);
  const char* separator = "";
  for (const lsm_page_run& extent : record.extents) {
    std::printf("%s[%" PRIu64 ", %u]", separator, extent.page, extent.count);
    separator = ", ";
  }
  std::printf("]}");
}

}  // namespace

void lsm_nodes_join(lsm_nodes& nodes, uint64_t page, uint32_t count) {
  if (nodes.empty() || nodes.back().page + nodes.back().count != page ||
      count > UINT32_MAX - nodes.back().count) {
    return lsm_nodes_add(nodes, page, count);
  }
  nodes.back().count += count;
}

lsm_filter_record lsm_filter_record_for(uint64_t keys) {
  // More than 2^32 keys get a place for each of the 2^40 filter values.
  lsm_filter_record record{.limit = std::clamp<uint64_t>(keys, 1 << 16, uint64_t{1} << 32) * 256,
                           .hash_shift = 40};
  for (; record.limit >= kLimitEnd; record.limit /= 2) --record.hash_shift;
  return record;
}

std::vector<uint8_t> lsm_filter_records_to_bytes(const lsm_filter_records& records) {
  std::vector<uint8_t> bytes;
  const auto append = [&](size_t width, uint64_t value) {
    bytes.resize(bytes.size() + width);
    store_be(&bytes[bytes.size() - width], width, value);
  };
  for (size_t index = 0; index < records.size(); ++index) {
    const lsm_filter_record& record = records[index];
    if (record.extents.empty()) continue;
    append(1, index);
    append(1, record.hash_shift);
    append(8, record.size);
    append(8, record.limit);
    append(8, record.nr_items);
    append(4, record.extents.size());
    for (const lsm_page_run& extent : record.extents) {
      append(8, extent.page);
      append(4, extent.count);
    }
  }
  return bytes;
}

std::string lsm_filter_records_from_bytes(std::span<const uint8_t> bytes,
                                          lsm_filter_records& records) {
  records = {};
  while (!bytes.empty()) {
    stored_record stored;
    if (std::string fault = take_record(bytes, stored); !fault.empty()) return fault;
    if (stored.index >= LSM_DISK_LEVELS) {
      return kiv_format("invalid golomb ctree level %d (must be 0-%d)", stored.index,
                        LSM_DISK_LEVELS);
    }
    if (records[stored.index].size != 0 || !is_sound(stored.record)) {
      return kiv_format("invalid golomb filter of ctree level %d", stored.index);
    }
    records[stored.index] = std::move(stored.record);
  }
  return {};
}

int lsm_golomb_sb_print(std::span<const uint8_t> bytes) {
  if (bytes.empty()) {
    std::printf("\"golomb\": null,");
    return 0;
  }
  std::printf("\"golomb\": [");
  std::string fault;
  for (const char* separator = ""; !bytes.empty() && fault.empty(); separator = ", ") {
    std::printf("%s", separator);
    stored_record stored;
    fault = take_record(bytes, stored);
    if (stored.index >= LSM_DISK_LEVELS) {
      fault = kiv_format("invalid level %d, must be 0-%d", stored.index, LSM_DISK_LEVELS);
    }
    if (fault.empty()) print_record(stored);
  }
  if (!fault.empty()) std::printf("{\"error\": \"%s\"}", fault.c_str());
  std::printf("],");
  return fault.empty() ? 0 : AR_ERR_CORRUPTED;
}

int lsm_golomb_print(const char* prefix, uint64_t offset, const uint8_t* bytes) {
  const auto [index, nr_exts, record] = read_record_front(bytes);
  if (index >= LSM_DISK_LEVELS) return AR_ERR_CORRUPTED;
  std::printf("%s\"golomb\": {\"offset\": %" PRIu64
              ", \"lvl\": %d, \"hash_shift\": %u, "
              "\"size\": %" PRIu64 ", \"golomb_limit\": %" PRIu64 ", \"nr_items\": %" PRIu64
              ", \"nr_exts\": %u}",
              prefix, offset, index, record.hash_shift, record.size, record.limit, record.nr_items,
              nr_exts);
  return 0;
}
