// The records and the table. The files are in volume_files.cc and volume_listing.cc.

#include "libvornik/engine/volumes.h"

#include <algorithm>
#include <cinttypes>
#include <iterator>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/base/big_endian.h"

namespace {

// Leaves room to count on: an index that wrapped round would name the file of volume 0.
constexpr uint32_t kHighestStoredIndex = INT32_MAX;

void ensure_first(ar_io* io) {
  if (io->volumes.empty()) vol_alloc(io, 0, 0);
}

template <class Volumes>
auto* holder_of(Volumes& volumes, uint64_t offset) {
  const auto next = volumes.upper_bound(offset);
  KIV_ASSERT(next != volumes.begin());
  return &std::prev(next)->second;
}

// Logs why a volume cannot stand in the table, if it cannot.
bool fits(ar_io* io, const ar_vol* before, uint32_t index, uint64_t start) {
  if (before->index >= index || before->start == start || index > kHighestStoredIndex) {
    kiv_log(KIV_LOG_ERROR,
            "io#%u: vol index mismath: expected %u at %" PRIu64 ", got %u at %" PRIu64, io->id,
            index, start, before->index, before->start);
    return false;
  }
  if (const ar_vol* next = vol_next(io, before); next != nullptr && next->index <= index) {
    kiv_log(KIV_LOG_ERROR, "io#%u: next vol index %u is less or equal to current %u", io->id,
            next->index, index);
    return false;
  }
  if (!ar_io_is_multivolume(io)) {
    kiv_log(KIV_LOG_ERROR, "io#%u: vol index %u present but multivolume is disabled", io->id,
            index);
    return false;
  }
  return true;
}

int enter_volume(ar_io* io, uint32_t index, uint64_t start) {
  if (start % AR_PAGE_SIZE != 0) {
    kiv_log(KIV_LOG_ERROR, "io#%u: vol index %u at %" PRIu64 " is not aligned to page size", io->id,
            index, start);
    return AR_ERR_CORRUPTED;
  }
  const ar_vol* holder = vol_find(io, start);
  if (holder->start == start && holder->index == index) return 0;
  if (!fits(io, holder, index, start)) return AR_ERR_CORRUPTED;
  vol_alloc(io, index, start);
  return 0;
}

}  // namespace

ar_vol* vol_alloc(ar_io* io, uint32_t index, uint64_t start) {
  if (start != 0) ensure_first(io);
  const auto [entry, is_new] = io->volumes.try_emplace(start, index, start);
  KIV_ASSERT(is_new);
  return &entry->second;
}

ar_vol* vol_create(ar_io* io, uint32_t index, uint64_t start) {
  kiv_log(KIV_LOG_INFO, "io#%u: start new vol %u at %" PRIu64, io->id, index, start);
  ar_vol* vol = vol_alloc(io, index, start);
  vol->is_new = true;
  return vol;
}

std::unique_ptr<ar_vol> vol_alloc_objstor(const ar_io* io, uint64_t offset) {
  return std::make_unique<ar_vol>(ar_vol::kObject, offset - offset % io->split_size);
}

ar_vol* vol_by_index(ar_io* io, uint32_t index) {
  ensure_first(io);
  for (auto& [start, vol] : io->volumes) {
    if (vol.index == index) return &vol;
  }
  return nullptr;
}

ar_vol* vol_next(ar_io* io, const ar_vol* vol) {
  const auto next = io->volumes.upper_bound(vol->start);
  return next == io->volumes.end() ? nullptr : &next->second;
}

ar_vol* vol_prev(ar_io* io, const ar_vol* vol) {
  return vol->start == 0 ? nullptr : vol_find(io, vol->start - 1);
}

ar_vol* vol_find(ar_io* io, uint64_t offset) {
  ensure_first(io);
  return holder_of(io->volumes, offset);
}

uint64_t vol_max_size(const ar_io* io) {
  // An archive's first commit has to fit into one file, and no file system has so small ones.
  constexpr uint64_t kLeast = 64 << 10;
  if (!ar_io_is_multivolume(io) || io->max_file_size < kLeast) return io->split_size;
  const uint64_t largest = io->max_file_size / AR_PAGE_SIZE * AR_PAGE_SIZE;
  return std::min(io->split_size, largest - AR_PAGE_SIZE);  // Behind its end comes the mark.
}

uint64_t vol_io_bytes(const ar_io* io, uint64_t length, uint64_t offset) {
  if (ar_io_is_object_storage(io)) {
    return std::min(length, io->split_size - offset % io->split_size);
  }
  const auto next = io->volumes.upper_bound(offset);
  return next == io->volumes.end() ? length : std::min(length, next->first - offset);
}

void vol_preallocate(ar_io* io, uint64_t end) {
  if (!ar_io_is_multivolume(io) || end <= io->file_size) return;
  const ar_vol* last = vol_last(io);
  if (end <= last->start) return;
  const uint64_t max_size = vol_max_size(io);
  // A volume that was written with a larger split size ends where it is.
  if (io->file_size > last->start && io->file_size - last->start > max_size) {
    last = vol_create(io, last->index + 1, io->file_size);
  }
  while (end - last->start > max_size) {
    last = vol_create(io, last->index + 1, last->start + max_size);
  }
}

const ar_vol* vol_to_name(const ar_io* io, uint64_t offset) {
  if (io == nullptr || ar_io_is_object_storage(io) || io->volumes.empty()) return nullptr;
  const ar_vol* vol = holder_of(io->volumes, offset);
  return vol->index == 0 ? nullptr : vol;
}

std::string vol2str(const ar_io* io, uint64_t offset) {
  const ar_vol* vol = vol_to_name(io, offset);
  return vol ? kiv_format(" in vol:%u:%" PRIu64, vol->index, offset - vol->start) : std::string();
}

void vol_to_disk(const ar_vol* vol, uint8_t* entry) {
  store_be32(entry, vol->index);
  store_be64(entry + 4, vol->start);
}

int vol_parse_info(ar_io* io, std::span<const uint8_t> table) {
  if (table.size() % AR_VOL_ENTRY_SIZE != 0) {
    kiv_log(KIV_LOG_ERROR, "io#%u: invalid vol buf size %zu: must be multiple of %u", io->id,
            table.size(), AR_VOL_ENTRY_SIZE);
    return AR_ERR_CORRUPTED;
  }
  ensure_first(io);
  for (size_t at = 0; at < table.size(); at += AR_VOL_ENTRY_SIZE) {
    if (int rc = enter_volume(io, load_be32(&table[at]), load_be64(&table[at + 4]))) return rc;
  }
  return 0;
}
