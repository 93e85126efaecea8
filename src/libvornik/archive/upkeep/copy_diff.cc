#include "libvornik/archive/upkeep/copy_diff.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/upkeep/stream_copy.h"
#include "libvornik/item_list.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_proofs.h"

namespace {

// The close of an item that was only read gives the source's write error, which does not matter.
using source_item = std::unique_ptr<ar_item, decltype(&archive_item_close)>;

source_item open_version(archive* source, const ar_item_info* version) {
  return {version != nullptr ? archive_item_open_by_info(source, version) : nullptr,
          archive_item_close};
}

// An item's share of the progress.
uint64_t weight_of(const ar_item_info& item) {
  uint64_t weight = 4096;
  if (item.deleted) return weight;
  for (const auto& [id, stream] : item.streams) weight += stream.size;
  return weight;
}

bool has_same_sizes(const ar_item_info& a, const ar_item_info& b) {
  return std::ranges::equal(a.streams, b.streams, [](const auto& x, const auto& y) {
    return x.first == y.first && x.second.size == y.second.size;
  });
}

// 1 if the open slice cannot go on with the version's data ids, since they have gone on without it.
int has_moved_on(archive* ar, const ar_item_info& version) {
  uint32_t newest = 0;
  int result = ar_item_lookup_slice_id(ar, version.data_id, AR_LATEST_SLICE, &newest);
  if (result < 0) return result;
  if (newest == version.slice_id) return 0;
  if (newest == ar_current_slice_id(ar)) return 1;
  for (const auto& [id, stream] : version.streams) {
    if (result = ar_has_extents_after(ar, stream.data_id, version.slice_id); result != 0) break;
  }
  return result;
}

// Enters `start`, an older version or an item without a slice yet, as a new and incomplete item of
// the open slice.
int enter_item(archive* ar, ar_item_info start) {
  start.completed = start.linked = false;
  start.notary_id = 0;
  streams_reset_modified(&start.streams);
  if (start.slice_id == 0) {
    start.streams[0].data_id = start.data_id = ar->position->next_item_id();
  } else if (const int moved = has_moved_on(ar, start); moved != 0) {
    return moved < 0 ? moved : ar_duplicate_item(ar, &start);
  }
  start.slice_id = ar_current_slice_id(ar);
  return ar_item_add_first_name(ar, start, start.name);
}

class diff_copier {
 public:
  diff_copier(archive* target, archive* source, uint32_t previous_id, uint32_t slice_id,
              ar_progress* progress)
      : target_(target),
        source_(source),
        previous_id_(previous_id),
        slice_id_(slice_id),
        progress_(progress),
        streams_([this](uint64_t offset) { ar_progress_report(progress_, done_ + offset); }) {}

  int run();

 private:
  int for_each_change(const std::function<int(const ar_item_info&)>& visit) const;
  int apply(const ar_item_info& change);
  int delete_vanished(const ar_item_info& change);
  int copy_version(const ar_item_info& version);
  int find_old_version(const ar_item_info& version, std::optional<ar_item_info>* old) const;
  int enter(const ar_item_info& version, const ar_item_info* old);
  int fill(ar_item* item, const ar_item_info& version, const ar_item_info* old);
  int copy_notary_entry(ar_item* item, uint64_t notary_id);

  archive* const target_;
  archive* const source_;
  const uint32_t previous_id_;
  const uint32_t slice_id_;
  ar_progress* const progress_;

  uint64_t done_ = 0;
  ar_stream_copier streams_;
  lsm_notary_export notary_;
  // Of the linked versions that were copied, by data id and slice.
  std::map<std::pair<uint64_t, uint32_t>, std::string> first_names_;
};

int diff_copier::run() {
  int result = lsm_notary_export_start(target_->maps->notary, source_->maps->notary, &notary_);
  if (result == 0 && progress_ != nullptr) {
    uint64_t total = 1;
    result = for_each_change([&](const ar_item_info& change) {
      total += weight_of(change);
      return 0;
    });
    ar_progress_reset(progress_, total);
  }
  if (result < 0) return result;

  result = for_each_change([&](const ar_item_info& change) {
    const uint64_t done_after = done_ + weight_of(change);
    const uint64_t read_before = archive_get_bytes_read(source_);
    const int applied = apply(change);
    if (applied < 0) {
      ar_item_log(KIV_LOG_ERROR, target_, "can't export item \"%.*s\" of ar#%u: %d (%s)",
                  AR_NAME(change.name), archive_get_file_id(source_), applied,
                  ar_strerror(applied));
      return applied;
    }
    ar_progress_add_read(progress_, archive_get_bytes_read(source_) - read_before);
    ar_progress_report(progress_, done_ = done_after);
    return 0;
  });
  lsm_notary_export_finish(&notary_);
  return result;
}

int diff_copier::for_each_change(const std::function<int(const ar_item_info&)>& visit) const {
  ar_item_list list{.slice_id = slice_id_,
                    .start_slice_id = previous_id_ + 1,
                    .show_changes = previous_id_ != 0,
                    .show_incomplete = true};
  int result = ar_item_list_start(source_, &list);
  for (; result > 0; result = ar_item_list_next(&list)) {
    if (result = visit(list.item); result < 0) break;
  }
  ar_item_list_release(&list);
  return result;
}

int diff_copier::apply(const ar_item_info& change) {
  const int result = previous_id_ != 0 ? delete_vanished(change) : 0;
  if (result < 0 || change.deleted) return result;
  // The source's name order may allow more.
  if (!archive_item_name_is_valid(target_, change.name)) return AR_ERR_INVALID_PARAMS;
  if (!change.linked) return copy_version(change);
  const auto [first, is_new] =
      first_names_.try_emplace({change.data_id, change.slice_id}, change.name);
  return is_new ? copy_version(change) : archive_item_link(target_, change.name, first->second);
}

// A name also goes when another spelling of it takes its place.
int diff_copier::delete_vanished(const ar_item_info& change) {
  ar_item_info before;
  const int shown = ar_item_query(source_, change.name, previous_id_, &before);
  if (shown <= 0) return shown;
  if (!change.deleted && before.name == change.name) return 0;
  const int result = archive_item_del(target_, before.name, false);
  return result == AR_ERR_NOT_FOUND ? 0 : result;
}

int diff_copier::copy_version(const ar_item_info& version) {
  std::optional<ar_item_info> old;
  ar_item* item = nullptr;
  int result = previous_id_ != 0 ? find_old_version(version, &old) : 0;
  if (result == 0) result = enter(version, old ? &*old : nullptr);
  if (result == 0)
    result = archive_item_open(target_, version.name, version.type, KIV_O_RDWR, &item);
  if (result < 0) return result;
  result = fill(item, version, old ? &*old : nullptr);
  const int closed = archive_item_close(item);
  return result < 0 ? result : closed;
}

int diff_copier::find_old_version(const ar_item_info& version,
                                  std::optional<ar_item_info>* old) const {
  ar_item_link_list names;
  const int found = ar_item_link_list_start(source_, version.data_id, previous_id_, &names);
  if (found > 0) *old = std::move(names.item);
  ar_item_link_list_release(&names);
  return std::min(found, 0);
}

// The name starts out with the target's copy of the old version, whatever it has shown so far.
int diff_copier::enter(const ar_item_info& version, const ar_item_info* old) {
  ar_item_change change(
      target_, [&] { return kiv_format("ar_copy_diff(name=\"%.*s\")", AR_NAME(version.name)); });
  if (const int refusal = change.start(); refusal < 0) return refusal;
  ar_item_info start;
  const int replaces = ar_item_query(target_, version.name, AR_LATEST_SLICE, &start);
  if (replaces < 0) return replaces;
  if (replaces > 0 &&
      (start.name != version.name || start.slice_id == ar_current_slice_id(target_))) {
    return change.refuse(AR_ERR_EXISTS, ": the name is taken");
  }

  start = {};
  if (old != nullptr) {
    const int found = ar_item_query(target_, old->name, target_->slices->last().id, &start);
    if (found < 0) return found;
    if (found == 0 || !has_same_sizes(start, *old)) {
      return change.refuse(AR_ERR_CORRUPTED, ": the last slice is no copy of its namesake");
    }
    std::erase_if(start.streams,
                  [&](const auto& stream) { return !version.streams.contains(stream.first); });
  }
  start.name = version.name;
  start.type = version.type;
  ar_slice& slice = target_->slices->current();
  ++(replaces > 0 || old != nullptr ? slice.items_changed : slice.items_added);
  return change.finish(enter_item(target_, std::move(start)));
}

int diff_copier::fill(ar_item* item, const ar_item_info& version, const ar_item_info* old) {
  const source_item from = open_version(source_, &version);
  const source_item old_item = open_version(source_, old);
  if (!from || (old != nullptr && !old_item)) return AR_ERR_TOO_MANY_FILES;
  for (const auto& [id, stream] : version.streams) {
    if (const int result = streams_.copy(item, from.get(), old_item.get(), id); result < 0) {
      return result;
    }
    done_ += stream.size;
  }

  int result = 0;
  if (archive_item_get_info(item)->user_value != version.user_value) {
    result = archive_item_set_user_value(item, version.user_value);
  }
  if (result == 0 && version.notary_id != 0) result = copy_notary_entry(item, version.notary_id);
  return result == 0 && version.completed ? archive_item_complete(item) : result;
}

int diff_copier::copy_notary_entry(ar_item* item, uint64_t notary_id) {
  ar_item_change change(item, [&] {
    return kiv_format("lsm_notary_copy_item(name=\"%.*s\")", AR_NAME(item->info.name));
  });
  if (const int refusal = change.start(); refusal < 0) return refusal;
  uint64_t copy_id = 0;
  lsm_notary_side failed = lsm_notary_side::destination;
  const int result = lsm_notary_copy_item(&notary_, notary_id, &copy_id, &failed);
  if (result < 0) return failed == lsm_notary_side::source ? result : change.finish(result);
  item->info.notary_id = copy_id;
  return change.finish(ar_item_write_back(item));
}

}  // namespace

int ar_copy_diff(archive* target, archive* source, uint32_t previous_id, uint32_t slice_id,
                 ar_progress* progress) {
  return diff_copier(target, source, previous_id, slice_id, progress).run();
}
