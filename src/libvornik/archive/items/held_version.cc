#include "libvornik/archive/items/held_version.h"

#include <algorithm>

#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/position.h"

namespace {

bool have_same_shape(const ar_item_info& a, const ar_item_info& b) {
  const auto same = [](const auto& x, const auto& y) {
    return x.first == y.first && x.second.data_id == y.second.data_id &&
           x.second.size == y.second.size;
  };
  return a.user_value == b.user_value &&
         std::equal(a.streams.begin(), a.streams.end(), b.streams.begin(), b.streams.end(), same);
}

void take_value(ar_item_info& info, const ar_item_info& value) {
  std::string name = std::move(info.name);
  info = value;
  info.name = std::move(name);
}

}  // namespace

int ar_held_version::look_up(ar_name name, uint32_t slice_id) {
  const uint32_t open_slice = ar_current_slice_id(ar_);
  // An entry of the open slice can change through another name, or by the close of its record,
  // until its lock is held. So it is read once more then.
  for (uint64_t locked = 0;; locked = info.data_id) {
    const int found = ar_item_query(ar_, name, slice_id, &info);
    if (found <= 0) return found;
    if (info.name != name) return AR_ERR_EXISTS;
    if (link_ && info.data_id == locked) break;
    lock();
    if (info.slice_id < open_slice || open_slice == 0) break;
  }
  if (const ar_item* open = record()) take_value(info, open->info);
  return 1;
}

void ar_held_version::create(ar_name name) {
  info = {.name = std::string(name), .data_id = ar_->position->next_item_id()};
  info.streams[0].data_id = info.data_id;
  lock();
}

bool ar_held_version::is_current() const { return info.slice_id == ar_current_slice_id(ar_); }

ar_item* ar_held_version::record() const { return ar_->items->find(info.data_id, info.slice_id); }

ar_item_info& ar_held_version::value() {
  ar_item* open = record();
  return open != nullptr ? open->info : info;
}

int ar_held_version::compare_with_current_slice() {
  // Extents come only with a name, so without a later name there is nothing to look for.
  uint32_t newest = 0;
  int result = ar_item_lookup_slice_id(ar_, info.data_id, AR_LATEST_SLICE, &newest);
  if (result < 0) return result;
  if (newest <= info.slice_id) return ALONE;

  ar_item_info present;
  const int is_present = ar_item_current_value(ar_, info.data_id, &present);
  if (is_present < 0) return is_present;
  if (is_present > 0 && !have_same_shape(info, present)) return DIVERGED;
  if (result = has_later_data(); result != 0) return result < 0 ? result : DIVERGED;
  if (is_present == 0) return ALONE;
  take_value(info, present);
  return JOINS;
}

int ar_held_version::duplicate() {
  const int result = ar_duplicate_item(ar_, &info);
  if (result == 0) lock();
  return result;
}

void ar_held_version::lock() { link_.emplace(ar_->locks->links, info.data_id); }

int ar_held_version::has_later_data() const {
  for (const auto& [id, stream] : info.streams) {
    const ar_item* open = ar_->items->find(stream.data_id, ar_current_slice_id(ar_));
    if (open != nullptr && !bufqueue_empty(open->queue)) return 1;
    const int found = ar_has_extents_after(ar_, stream.data_id, info.slice_id);
    if (found != 0) return found;
  }
  return 0;
}
