#include "libvornik/archive/slices/slice_map.h"

#include <array>

#include "libvornik/archive/format/slice_record.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/trees/iterator.h"

namespace {

class Key {
 public:
  explicit Key(uint32_t slice_id) { store_be32(bytes_.data(), slice_id); }
  lsm_kv kv() const { return {bytes_.data(), bytes_.size()}; }

 private:
  std::array<uint8_t, 4> bytes_;
};

// Passes the result of a look-up on, and decodes what it has found.
int decode(const lsm_iter& iter, int found, ar_slice* slice) {
  if (found <= 0) return found;
  ar_slice record{.id = load_be32(iter.key.data)};
  ar_slice_from_disk(iter.value.bytes().first<AR_SLICE_DISK_SIZE>(), &record);
  if (!ar_slice_is_sane(record)) {
    lsm_log(*iter.tree, KIV_LOG_ERROR, "invalid record of slice %u: type %u, base %u", record.id,
            record.type, record.base_id);
    return AR_ERR_CORRUPTED;
  }
  *slice = record;
  return 1;
}

int find_nearest(lsm* map, lsm_lookup_mode side, uint32_t slice_id, ar_slice* slice) {
  lsm_iter iter(*map);
  return decode(iter, lsm_lookup_selective(iter, side, Key(slice_id).kv(), nullptr), slice);
}

}  // namespace

bool ar_slice_is_sane(const ar_slice& slice) {
  return slice.type >= AR_SLICE_FULL && slice.type <= AR_SLICE_DIFFERENTIAL && slice.base_id != 0 &&
         slice.base_id <= slice.id;
}

int ar_slice_map_add(lsm* map, const ar_slice& slice) {
  std::array<uint8_t, AR_SLICE_DISK_SIZE> record;
  ar_slice_to_disk(slice, record);
  return lsm_add(*map, Key(slice.id).kv(), {record.data(), record.size()});
}

int ar_slice_map_del(lsm* map, uint32_t slice_id) { return lsm_del(*map, Key(slice_id).kv()); }

int ar_slice_map_at_or_above(lsm* map, uint32_t slice_id, ar_slice* slice) {
  return find_nearest(map, LSM_LOOKUP_GE, slice_id, slice);
}

int ar_slice_map_at_or_below(lsm* map, uint32_t slice_id, ar_slice* slice) {
  return find_nearest(map, LSM_LOOKUP_LE, slice_id, slice);
}

int ar_slice_map_walk(lsm* map, const std::function<void(const ar_slice&)>& visit) {
  lsm_iter iter(*map);
  ar_slice slice;
  int found = decode(iter, lsm_lookup_ge(iter, {}), &slice);
  for (; found > 0; found = decode(iter, lsm_lookup_next(iter), &slice)) visit(slice);
  return found;
}
