#include "libvornik/archive/format/slice_record.h"

#include <algorithm>

#include "libvornik/archive/format/fields.h"

namespace {

constexpr std::size_t kFlagsAt = 88;
constexpr uint8_t kUnfinished = 0x80;
constexpr uint8_t kDeleted = 0x40;

template <class Slice, class Field>
void slice_layout(Slice& slice, Field field) {
  field(0, slice.uuid);
  field(16, slice.user_size);
  field(24, slice.compr_size);
  field(32, slice.data_size);
  field(40, slice.ctime);
  field(48, slice.base_id);
  field(52, slice.features);
  field(56, slice.ftime);
  field(64, slice.last_segment_id);
  field(72, slice.items_added);
  field(76, slice.items_changed);
  field(80, slice.items_removed);
  field(84, slice.type);
  field(85, slice.user_type);
}

}  // namespace

void ar_slice_to_disk(const ar_slice& slice, std::span<uint8_t, AR_SLICE_DISK_SIZE> bytes) {
  std::fill(bytes.begin(), bytes.end(), 0);
  slice_layout(slice, ar_field_writer{bytes.data()});
  bytes[kFlagsAt] = (slice.unfinished ? kUnfinished : 0) | (slice.deleted ? kDeleted : 0);
}

void ar_slice_from_disk(std::span<const uint8_t, AR_SLICE_DISK_SIZE> bytes, ar_slice* slice) {
  slice_layout(*slice, ar_field_reader{bytes.data()});
  slice->unfinished = (bytes[kFlagsAt] & kUnfinished) != 0;
  slice->deleted = (bytes[kFlagsAt] & kDeleted) != 0;
}
