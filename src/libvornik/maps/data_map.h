// The data map says where the bytes of every stream are: one entry for each extent that a slice
// wrote. Extents may overlap; a view tells which of them a range of slices sees.
// Calls and results are as for any tree (trees/lsm.h).
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <vector>

#include "libvornik/trees/iterator.h"

// Ordered by data id and offset, then the newest first. The length takes no part.
struct dmap_ext {
  uint64_t data_id = 0;
  uint64_t offset = 0;
  uint32_t length = 0;  // From 1 to the map's `format.max_ext_len`.
  uint32_t slice_id = 0;
  uint64_t seq = 0;  // Orders the extents of one slice.

  uint64_t end() const { return offset + length; }
  bool operator==(const dmap_ext&) const = default;
};

// The position of an extent that has its segment to itself.
inline constexpr uint16_t DMAP_WHOLE = 0xFFFF;

struct dmap_ext_info {
  uint64_t segment_id = 0;  // 0 is a hole.
  uint16_t position = 0;    // Where the bytes start in a shared segment, in units of 16.

  bool operator==(const dmap_ext_info&) const = default;
};

inline bool extent_is_newer(const dmap_ext& a, const dmap_ext& b) {
  return a.slice_id != b.slice_id ? a.slice_id > b.slice_id : a.seq > b.seq;
}

using dmap_key = std::array<uint8_t, 31>;
using dmap_value = std::array<uint8_t, 10>;
dmap_key dmap_ext2ondisk(const dmap_ext& ext);
dmap_value dmap_ext_info2ondisk(const dmap_ext_info& info);
dmap_ext lsm_key2dmap_ext(lsm_kv key);
dmap_ext_info lsm_val2dmap_ext_info(lsm_kv value);
int lsm_dmap_key_cmp_fn(lsm_kv a, lsm_kv b);

// `params` brings name, id and hooks, and perhaps a longest extent below 16 MiB (0: 1 MiB).
void lsm_dmap_init(lsm* map, ar_io* io, lsm_params params);
std::unique_ptr<lsm> lsm_dmap_create(ar_io* io, const lsm_params& params);

int lsm_dmap_add(lsm* map, const dmap_ext& ext, const dmap_ext_info& info);
int lsm_dmap_del(lsm* map, const dmap_ext& ext);

// Put a plain iterator on the first extent of the data id that starts at or after `offset`, or,
// going backwards, on the last that starts at or before it. The walk ends with the data id.
int lsm_dmap_lookup_raw(lsm_iter* iter, uint64_t data_id, uint64_t offset);
int lsm_dmap_lookup_raw_backwards(lsm_iter* iter, uint64_t data_id, uint64_t offset);

// The end of the extent that starts last among those of `slice_id` and later slices; 0 without one.
int lsm_dmap_end_offs(lsm* map, uint64_t data_id, uint32_t slice_id, uint64_t* end);

inline constexpr uint64_t DMAP_NO_END = UINT64_MAX;

// A view: the pieces of one data id in order, each from the newest extent that covers it among
// those of a range of slices. It holds no lock between calls, and ends before its map.
struct lsm_dmap_iter {
  lsm_dmap_iter() = default;  // `lsm_dmap_iter_init` comes next.
  lsm_dmap_iter(lsm* map, uint64_t its_data_id, uint32_t lower, uint32_t upper);
  lsm_dmap_iter(const lsm_dmap_iter&) = delete;

  // The piece, and the extent that it is part of. An emulated hole has slice 0 and segment 0.
  // A piece of an extent may reach beyond `range_end`.
  uint64_t offset = 0;
  uint32_t length = 0;
  dmap_ext ext;
  dmap_ext_info info;

  // The caller may set these before it positions the view, and raise `range_end` between calls.
  uint64_t range_end = DMAP_NO_END;  // No hole and no new run of extents starts from here on.
  bool emulate_holes = false;        // Gaps are pieces too, each at most one longest extent.
  // Where the stream ends: what could be seen only from here on is hidden. Needs the next.
  uint64_t end_limit = DMAP_NO_END;
  // Told, in batches and at the latest when the view gives 0, of each extent that it has passed
  // without showing a byte of it, from where the walk began to the limit. It may change the map.
  // Its failure is that of the look-up.
  std::function<int(const dmap_ext&, const dmap_ext_info&)> on_hidden;

  // The rest is the view's own.
  struct record {
    dmap_ext ext;
    dmap_ext_info info;
  };
  struct state {
    dmap_ext_info info;
    bool shown = false;
  };
  struct newest_first {
    bool operator()(const dmap_ext& a, const dmap_ext& b) const {
      if (extent_is_newer(a, b) || extent_is_newer(b, a)) return extent_is_newer(a, b);
      return a.offset < b.offset;  // Only in a forged map.
    }
  };
  using extents = std::multimap<dmap_ext, state, newest_first>;
  uint64_t data_id = 0;
  uint32_t lower_slice_id = 0;
  uint32_t upper_slice_id = 0;
  uint64_t position = 0;  // The next byte.
  int error = 0;          // Stays until the next positioning.
  // Begun and not passed yet. A forged map may hold any number of them at one byte, so no piece may
  // cost a walk over all.
  extents open;
  std::vector<extents::iterator> open_by_end;  // A heap with the first end on top.
  std::list<record> hidden;                    // Not reported yet.
  lsm_iter iter;
};

// Both slices are part of the range. Whatever the view was before is forgotten.
void lsm_dmap_iter_init(lsm* map, lsm_dmap_iter* view, uint64_t data_id, uint32_t lower_slice_id,
                        uint32_t upper_slice_id);
// Lets go of the map and reports nothing more, as the destructor does.
void lsm_dmap_iter_release(lsm_dmap_iter* view);

// The first piece from `offset` on, and the next: 1, 0 without one, or an error.
int lsm_dmap_lookup(lsm_dmap_iter* view, uint64_t offset);
int lsm_dmap_lookup_next(lsm_dmap_iter* view);
