#include "libvornik/archive/format/slice_record.h"

#include <algorithm>

#include "libvornik/base/big_endian.h"

namespace {

constexpr std::size_t kFlagsAt = 88;
constexpr uint8_t kUnfinished = 0x80;
constexpr uint8_t kDeleted = 0x40;

// Calls `visit` with the offset and the member of each number in a record.
template <class Slice, class Visit>
void for_each_number(Slice& slice, Visit visit) {
  visit(16, slice.user_size);
  visit(24, slice.compr_size);
  visit(32, slice.data_size);
  visit(40, slice.ctime);
  visit(48, slice.base_id);
  visit(52, slice.features);
  visit(56, slice.ftime);
  visit(64, slice.last_segment_id);
  visit(72, slice.items_added);
  visit(76, slice.items_changed);
  visit(80, slice.items_removed);
  visit(84, slice.type);
  visit(85, slice.user_type);
}

}  // namespace

void ar_slice_to_disk(const ar_slice& slice, std::span<uint8_t, AR_SLICE_DISK_SIZE> bytes) {
  std::fill(bytes.begin(), bytes.end(), 0);
  std::copy(slice.uuid.begin(), slice.uuid.end(), bytes.begin());
  for_each_number(slice,
                  [&](std::size_t at, auto value) { store_be(&bytes[at], sizeof value, value); });
  bytes[kFlagsAt] = (slice.unfinished ? kUnfinished : 0) | (slice.deleted ? kDeleted : 0);
}

void ar_slice_from_disk(std::span<const uint8_t, AR_SLICE_DISK_SIZE> bytes, ar_slice* slice) {
  std::copy_n(bytes.begin(), slice->uuid.size(), slice->uuid.begin());
  for_each_number(*slice,
                  [&](std::size_t at, auto& value) { value = load_be(&bytes[at], sizeof value); });
  slice->unfinished = (bytes[kFlagsAt] & kUnfinished) != 0;
  slice->deleted = (bytes[kFlagsAt] & kDeleted) != 0;
}
