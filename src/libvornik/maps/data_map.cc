#include "libvornik/maps/data_map.h"

#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/maps/key_order.h"

namespace {

constexpr int OFFSET_AT = 8;
constexpr int LENGTH_AT = 16;
constexpr int SLICE_AT = 19;
constexpr int SEQ_AT = 23;
constexpr int POSITION_AT = 8;

constexpr uint32_t DEFAULT_MAX_DATA_LEN = 1 << 20;
constexpr uint32_t MAX_EXT_LEN_LIMIT = 0xFFFFFF;
constexpr size_t HIDDEN_BATCH = 10000;

bool check_data_entry(lsm_kv key, lsm_kv /*value*/, uint32_t max_ext_len) {
  if (key.deleted) return true;  // Only compared, and there the length does not count.
  const dmap_ext ext = lsm_key2dmap_ext(key);
  return ext.length <= max_ext_len && ext.end() > ext.offset;
}

// The least and the greatest key of the extents that start at one offset.
dmap_key first_key_at(uint64_t data_id, uint64_t offset) {
  return dmap_ext2ondisk(
      {.data_id = data_id, .offset = offset, .slice_id = UINT32_MAX, .seq = UINT64_MAX});
}
dmap_key last_key_at(uint64_t data_id, uint64_t offset) {
  return dmap_ext2ondisk({.data_id = data_id, .offset = offset});
}

int lookup(lsm_iter* iter, lsm_lookup_mode mode, const dmap_key& key, const dmap_key& last) {
  const lsm_kv limit(last);
  return lsm_lookup_selective(*iter, mode, lsm_kv(key), &limit);
}

bool in_slices(const lsm_dmap_iter& view, const dmap_ext& ext) {
  return ext.slice_id >= view.lower_slice_id && ext.slice_id <= view.upper_slice_id;
}

int report_hidden(lsm_dmap_iter& view) {
  while (!view.hidden.empty()) {
    const lsm_dmap_iter::record record = view.hidden.front();
    view.hidden.pop_front();
    if (const int result = view.on_hidden(record.ext, record.info); result < 0) return result;
  }
  return 0;
}

int queue_hidden(lsm_dmap_iter& view, const lsm_dmap_iter::record& record) {
  view.hidden.push_back(record);
  return view.hidden.size() >= HIDDEN_BATCH ? report_hidden(view) : 0;
}

bool ends_later(lsm_dmap_iter::extents::iterator a, lsm_dmap_iter::extents::iterator b) {
  return a->first.end() > b->first.end();
}

// Takes in the extent that the map's iterator is on, and moves that on.
int open_extent(lsm_dmap_iter& view) {
  const dmap_ext ext = lsm_key2dmap_ext(view.iter.key);
  const lsm_dmap_iter::state state{.info = lsm_val2dmap_ext_info(view.iter.value)};
  view.open_by_end.push_back(view.open.emplace(ext, state));
  std::push_heap(view.open_by_end.begin(), view.open_by_end.end(), ends_later);
  return std::min(0, lsm_lookup_next(view.iter));
}

// Drops the open extents that end at or before the position.
int release_passed(lsm_dmap_iter& view) {
  auto& by_end = view.open_by_end;
  while (!by_end.empty() && by_end.front()->first.end() <= view.position) {
    std::pop_heap(by_end.begin(), by_end.end(), ends_later);
    const auto [ext, state] = *by_end.back();
    view.open.erase(by_end.back());
    by_end.pop_back();
    if (state.shown || !view.on_hidden) continue;
    if (const int result = queue_hidden(view, {ext, state.info})) return result;
  }
  return 0;
}

void forget_extents(lsm_dmap_iter& view) {
  view.open.clear();
  view.open_by_end.clear();
}

// Moves the map's iterator to the next extent that counts: 1 if it starts before `end`.
int find_start(lsm_dmap_iter& view, uint64_t end) {
  int found = !lsm_iter_empty(view.iter);
  for (; found > 0; found = lsm_lookup_next(view.iter)) {
    const dmap_ext ext = lsm_key2dmap_ext(view.iter.key);
    if (ext.offset >= std::min(view.end_limit, end)) return 0;
    if (ext.end() > view.position && in_slices(view, ext)) return 1;
  }
  return found;
}

int yield_piece(lsm_dmap_iter& view, uint64_t end, const dmap_ext& ext, const dmap_ext_info& info) {
  KIV_ASSERT(end > view.position);
  view.offset = std::exchange(view.position, end);
  view.length = end - view.offset;
  view.ext = ext;
  view.info = info;
  return 1;
}

int lsm_dmap_emulate_hole(lsm_dmap_iter& view, uint64_t end) {
  const uint32_t length =
      std::min<uint64_t>(end - view.position, view.iter.tree->format.max_ext_len);
  const dmap_ext hole{.data_id = view.data_id, .offset = view.position, .length = length};
  return yield_piece(view, hole.end(), hole, {});
}

// An open extent covers the position. The piece ends with its extent, or where a newer one starts.
int show_newest(lsm_dmap_iter& view) {
  auto newest = view.open.begin();
  uint64_t end = newest->first.end();
  int found = find_start(view, end);
  for (; found > 0; found = find_start(view, end)) {
    const dmap_ext next = lsm_key2dmap_ext(view.iter.key);
    if (next.offset > view.position && extent_is_newer(next, newest->first)) {
      end = next.offset;
      break;
    }
    if (const int result = open_extent(view)) return result;
    newest = view.open.begin();
    end = newest->first.end();
  }
  if (found < 0) return found;
  // Beyond the limit nobody looks.
  newest->second.shown |= view.position < view.end_limit;
  return yield_piece(view, end, newest->first, newest->second.info);
}

int lsm_dmap_view_finish(lsm_dmap_iter& view) {
  view.offset = view.length = 0;
  int found = view.end_limit != DMAP_NO_END && !lsm_iter_empty(view.iter);
  for (; found > 0; found = lsm_lookup_next(view.iter)) {
    KIV_ASSERT(view.on_hidden != nullptr);
    const dmap_ext ext = lsm_key2dmap_ext(view.iter.key);
    // An extent between the range's end and the limit was not looked at, and may well be visible.
    if (ext.offset < view.end_limit || !in_slices(view, ext)) continue;
    if (const int result = queue_hidden(view, {ext, lsm_val2dmap_ext_info(view.iter.value)})) {
      return result;
    }
  }
  return found < 0 ? found : report_hidden(view);
}

int next_piece(lsm_dmap_iter& view) {
  if (const int result = release_passed(view)) return result;
  if (!view.open.empty()) return show_newest(view);

  const int found = find_start(view, view.range_end);
  if (found < 0) return found;
  if (found == 0) {
    const bool hole = view.emulate_holes && view.position < view.range_end;
    return hole ? lsm_dmap_emulate_hole(view, view.range_end) : lsm_dmap_view_finish(view);
  }
  if (const uint64_t start = lsm_key2dmap_ext(view.iter.key).offset; start > view.position) {
    if (view.emulate_holes) return lsm_dmap_emulate_hole(view, start);
    view.position = start;
  }
  if (const int result = open_extent(view)) return result;
  return show_newest(view);
}

}  // namespace

dmap_key dmap_ext2ondisk(const dmap_ext& ext) {
  KIV_ASSERT(ext.length <= MAX_EXT_LEN_LIMIT);
  dmap_key key;
  store_be64(&key[0], ext.data_id);
  store_be64(&key[OFFSET_AT], ext.offset);
  store_be(&key[LENGTH_AT], 3, ext.length);
  store_be32(&key[SLICE_AT], ext.slice_id);
  store_be64(&key[SEQ_AT], ext.seq);
  return key;
}

dmap_value dmap_ext_info2ondisk(const dmap_ext_info& info) {
  dmap_value value;
  store_be64(&value[0], info.segment_id);
  store_be16(&value[POSITION_AT], info.position);
  return value;
}

dmap_ext lsm_key2dmap_ext(lsm_kv key) {
  KIV_ASSERT(key.len == sizeof(dmap_key));
  return {.data_id = load_be64(key.data),
          .offset = load_be64(key.data + OFFSET_AT),
          .length = load_be32(key.data + LENGTH_AT) >> 8,
          .slice_id = load_be32(key.data + SLICE_AT),
          .seq = load_be64(key.data + SEQ_AT)};
}

dmap_ext_info lsm_val2dmap_ext_info(lsm_kv value) {
  KIV_ASSERT(value.len == sizeof(dmap_value));
  return {.segment_id = load_be64(value.data), .position = load_be16(value.data + POSITION_AT)};
}

int lsm_dmap_key_cmp_fn(lsm_kv a, lsm_kv b) {
  if (a.len == 0) return -1;
  if (b.len == 0) return 1;
  for (const int at : {0, OFFSET_AT}) {
    if (const int order = compare_numbers(load_be64(a.data + at), load_be64(b.data + at))) {
      return order;
    }
  }
  const int order = compare_numbers(load_be32(b.data + SLICE_AT), load_be32(a.data + SLICE_AT));
  return order != 0 ? order
                    : compare_numbers(load_be64(b.data + SEQ_AT), load_be64(a.data + SEQ_AT));
}

void lsm_dmap_init(lsm* map, ar_io* io, lsm_params params) {
  KIV_ASSERT(params.max_ext_len <= MAX_EXT_LEN_LIMIT);
  if (params.max_ext_len == 0) params.max_ext_len = DEFAULT_MAX_DATA_LEN;
  params.max_ext_len_limit = MAX_EXT_LEN_LIMIT;
  params.key_len = sizeof(dmap_key);
  params.val_len = sizeof(dmap_value);
  params.cmp = lsm_dmap_key_cmp_fn;
  params.head_decides = true;
  params.check = check_data_entry;
  lsm_init(*map, io, params);
}

std::unique_ptr<lsm> lsm_dmap_create(ar_io* io, const lsm_params& params) {
  auto map = std::make_unique<lsm>();
  lsm_dmap_init(map.get(), io, params);
  return map;
}

int lsm_dmap_add(lsm* map, const dmap_ext& ext, const dmap_ext_info& info) {
  return lsm_add(*map, lsm_kv(dmap_ext2ondisk(ext)), lsm_kv(dmap_ext_info2ondisk(info)));
}

int lsm_dmap_del(lsm* map, const dmap_ext& ext) {
  return lsm_del(*map, lsm_kv(dmap_ext2ondisk(ext)));
}

int lsm_dmap_lookup_raw(lsm_iter* iter, uint64_t data_id, uint64_t offset) {
  return lookup(iter, LSM_LOOKUP_GE, first_key_at(data_id, offset),
                last_key_at(data_id, UINT64_MAX));
}

int lsm_dmap_lookup_raw_backwards(lsm_iter* iter, uint64_t data_id, uint64_t offset) {
  return lookup(iter, LSM_LOOKUP_LE, last_key_at(data_id, offset), first_key_at(data_id, 0));
}

int lsm_dmap_end_offs(lsm* map, uint64_t data_id, uint32_t slice_id, uint64_t* end) {
  *end = 0;
  lsm_iter iter(*map);
  int found = lsm_dmap_lookup_raw_backwards(&iter, data_id, UINT64_MAX);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    if (const dmap_ext ext = lsm_key2dmap_ext(iter.key); ext.slice_id >= slice_id) {
      *end = ext.end();
      return 0;
    }
  }
  return found;
}

lsm_dmap_iter::lsm_dmap_iter(lsm* map, uint64_t its_data_id, uint32_t lower, uint32_t upper) {
  lsm_dmap_iter_init(map, this, its_data_id, lower, upper);
}

void lsm_dmap_iter_init(lsm* map, lsm_dmap_iter* view, uint64_t data_id, uint32_t lower_slice_id,
                        uint32_t upper_slice_id) {
  KIV_ASSERT(lower_slice_id <= upper_slice_id);
  lsm_dmap_iter_release(view);
  lsm_iter_init(*map, view->iter);
  view->data_id = data_id;
  view->lower_slice_id = lower_slice_id;
  view->upper_slice_id = upper_slice_id;
}

void lsm_dmap_iter_release(lsm_dmap_iter* view) {
  lsm_iter_release(view->iter);
  forget_extents(*view);
  view->hidden.clear();
  view->offset = view->length = view->position = view->error = 0;
  view->range_end = view->end_limit = DMAP_NO_END;
  view->emulate_holes = false;
  view->on_hidden = nullptr;
}

int lsm_dmap_lookup(lsm_dmap_iter* view, uint64_t offset) {
  const uint64_t longest = view->iter.tree->format.max_ext_len;
  KIV_ASSERT(longest != 0);
  forget_extents(*view);
  view->position = offset;
  // No extent that starts earlier still reaches the offset.
  const uint64_t earliest = offset - std::min(offset, longest);
  view->error = std::min(0, lsm_dmap_lookup_raw(&view->iter, view->data_id, earliest));
  return lsm_dmap_lookup_next(view);
}

int lsm_dmap_lookup_next(lsm_dmap_iter* view) {
  // An iterator that has failed looks like one at its end, and the data would look like holes.
  if (view->error != 0) return view->error;
  const int result = next_piece(*view);
  view->error = std::min(0, result);
  return result;
}
