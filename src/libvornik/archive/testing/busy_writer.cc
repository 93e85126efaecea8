#include "libvornik/archive/testing/busy_writer.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "libkiv_io/format.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/checkpoint.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/lsm.h"
#include "libvornik/upkeep.h"

namespace {

using Slice = BusyWriter::Slice;
using State = BusyWriter::State;

// Their ids are also their times. All other slices are later.
constexpr uint64_t kSourceSlices = 3;
constexpr size_t kMaxSlices = 4;
// Once freed, it leaves a run that is long enough to be used again.
constexpr size_t kWide = (ar_run_cache::kMinPages + 10) * AR_PAGE_SIZE;

size_t Sum(const std::string& bytes) { return std::hash<std::string>()(bytes); }

Slice ReadSlice(archive* ar, const ar_slice& record) {
  Slice slice{record.ctime, record.unfinished};
  // An export may have stopped anywhere.
  if (slice.open && slice.time <= kSourceSlices) return slice;
  for (const auto& [name, bytes] : Shown(ar, record.id)) slice.sums[name] = Sum(bytes);
  return slice;
}

int ListSlices(archive* ar, std::vector<ar_slice>* records) {
  ar_slice_list list;
  int found = ar_slice_list_start(ar, &list);
  for (; found > 0; found = ar_slice_list_next(&list)) records->push_back(list.slice);
  ar_slice_list_release(&list);
  return found;
}

State ReadState(archive* ar) {
  State state{archive_get_meta(ar, AR_META_DESCRIPTION)};
  std::vector<ar_slice> records;
  if (const int result = ListSlices(ar, &records)) state.description = ar_strerror(result);
  for (const ar_slice& record : records) state.slices.push_back(ReadSlice(ar, record));
  return state;
}

// The place of a slice among those that are not removed; nothing if it is.
std::optional<size_t> PlaceOf(archive* ar, uint32_t slice_id) {
  std::vector<ar_slice> records;
  ListSlices(ar, &records);
  for (size_t place = 0; place < records.size(); ++place) {
    if (records[place].id == slice_id) return place;
  }
  return std::nullopt;
}

std::string PictureOf(const State& state) {
  std::string picture = '"' + state.description + '"';
  for (const Slice& slice : state.slices) {
    picture += " | " + std::to_string(slice.time) + (slice.open ? " open:" : ":");
    for (const auto& [name, sum] : slice.sums) picture += kiv_format(" %s=%zx", name.c_str(), sum);
  }
  return picture;
}

// While it lives, commits fall into the midst of whatever is written.
class Autocommits {
 public:
  explicit Autocommits(archive* ar) : ar_(ar) { archive_set_autocommit_params(ar, 8 << 10, 0, 0); }
  Autocommits(const Autocommits&) = delete;
  Autocommits& operator=(const Autocommits&) = delete;
  ~Autocommits() {
    archive_set_autocommit_params(ar_, UINT64_MAX, 0, 0);
    // One may be about to begin.
    kiv_co_sleep(1);
    const ar_commit_locks wait(ar_);
  }

 private:
  archive* const ar_;
};

// As if much had been written since the last commit.
int WriteCheckpoint(archive* ar) {
  if ((archive_get_dir_features(ar) & AR_IO_OBJECT_STORAGE) != 0) return 0;
  ar_transaction transaction(ar);
  const std::lock_guard writing(ar->space->write_mutex);
  const int error = archive_get_write_error(ar);
  return transaction.finish(error != 0 ? error : ar_checkpoint_write(ar));
}

}  // namespace

std::string Picture(archive* ar) { return PictureOf(ReadState(ar)); }

void FillExportSource(archive* source) {
  for (uint64_t time = 1; time <= kSourceSlices; ++time) {
    const uint8_t type = time == 1 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL;
    const ar_uuid uuid = {static_cast<uint8_t>(time)};
    ASSERT_EQ(archive_slice_create_ex(source, type, 0, 0, &uuid, &time), 0);
    for (uint64_t i = time; i < time + 3; ++i) {
      ASSERT_EQ(Put(source, "x" + std::to_string(i), Noise(i % 2 ? 70'000 : 900, i * time)), 0);
    }
    ASSERT_EQ(archive_slice_finish(source), 0);
  }
  ASSERT_EQ(archive_commit(source), 0);
}

BusyWriter::BusyWriter(archive* ar, archive* export_source, Work work, uint64_t seed, Tell tell)
    : ar_(ar),
      source_(export_source),
      work_(work),
      random_(seed),
      tell_(std::move(tell)),
      state_(ReadState(ar)) {
  // The unused-space map must never make anybody wait for its merges.
  const uint32_t no_limit = ar->maps->unused->mem_limit;
  for (lsm* map : ar->maps->all()) lsm_set_merge_thresholds(*map, 200, 2);
  ar->maps->unused->mem_limit = no_limit;
  archive_set_autocommit_params(ar, UINT64_MAX, 0, 0);
}

int BusyWriter::Step() {
  if (ar_->position->first_ci_offs == AR_NO_OFFSET) return Commit();
  const uint64_t choice = Below(work_ == kUpkeep ? 10 : 7);
  const size_t slices = state_.slices.size();
  if (HasOpenSlice()) {
    if (state_.slices.back().time <= kSourceSlices || choice < 3) return Continue();
    if (choice < 4) return WriteBesideAutocommits();
    if (choice < 8) return Finish();
    return choice < 9 ? CleanUp() : Remove(slices - 1);
  }
  if (work_ == kUpkeep) {
    if (slices >= kMaxSlices || (slices != 0 && choice < 2)) return Remove(Below(slices));
    if (choice < 4) return Confirm([&] { return archive_punch_holes(ar_); });
    if (choice < 7) return Export(1 + Below(kSourceSlices));
  }
  return Continue();
}

int BusyWriter::Continue() {
  if (ar_->position->first_ci_offs == AR_NO_OFFSET) return Commit();
  if (!HasOpenSlice()) {
    if (const int result = CreateSlice()) return result;
  }
  const uint64_t time = state_.slices.back().time;
  return time <= kSourceSlices ? Export(time) : WriteItems();
}

int BusyWriter::Confirm(const std::function<int()>& make_it_last) {
  const std::string picture = PictureOf(state_);
  tell_(picture, false);
  const int result = make_it_last();
  if (result == 0) tell_(picture, true);
  return result;
}

int BusyWriter::Commit() {
  return Confirm([&] { return archive_commit(ar_); });
}

int BusyWriter::CreateSlice() {
  const bool full = state_.slices.empty() || Below(3) == 0;
  if (full && Below(2) == 0) {
    if (const int result = archive_slice_start_chain(ar_, AR_SLICE_FULL)) return result;
  }
  Slice slice{1000 + Below(1'000'000'000), true};
  uint8_t type = AR_SLICE_FULL;
  if (!full) {
    const auto base =
        slice.time % 2 == 0 ? PlaceOf(ar_, ar_->slices->last().base_id) : std::nullopt;
    type = base ? AR_SLICE_DIFFERENTIAL : AR_SLICE_INCREMENTAL;
    slice.sums = state_.slices.at(base.value_or(state_.slices.size() - 1)).sums;
  }
  state_.slices.push_back(slice);
  return archive_slice_create_ex(ar_, type, 0, 0, nullptr, &slice.time);
}

int BusyWriter::PutItem(const std::string& name, const std::string& bytes) {
  state_.slices.back().sums[name] = Sum(bytes);
  return Put(ar_, name, bytes);
}

int BusyWriter::WriteItems() {
  archive_set_dedup(ar_, Below(2) == 0);
  state_.description = std::to_string(Below(1'000'000));
  int result = archive_set_meta(ar_, AR_META_DESCRIPTION, state_.description.c_str());
  auto& sums = state_.slices.back().sums;
  for (uint64_t count = Below(7); count != 0 && result == 0; --count) {
    if (Below(8) == 0) {
      result = WriteCheckpoint(ar_);
    } else if (work_ == kUpkeep && Below(12) == 0) {
      result = PutItem("wide", Noise(kWide, random_()));
    } else if (Below(10) < sums.size() / 2) {
      const auto doomed = std::next(sums.begin(), static_cast<int>(Below(sums.size())));
      result = archive_item_del(ar_, doomed->first, false);
      sums.erase(doomed);
    } else {
      // The large ones get segments of their own, and some of those have twins.
      const bool large = Below(3) == 0;
      const std::string bytes = large ? Noise(66'000, Below(20)) : Noise(Below(9000), random_());
      result = PutItem("i" + std::to_string(Below(8)), bytes);
    }
  }
  return result != 0 ? result : Commit();
}

// The names are new, so one that is not complete yet hides nothing.
int BusyWriter::WriteBesideAutocommits() {
  const Autocommits autocommits(ar_);
  for (int count = 0; count < 3; ++count) {
    const std::string name = "n" + std::to_string(random_() >> 16);
    const std::string bytes = Noise(66'000, random_());
    state_.slices.back().sums[name] = Sum(bytes);
    tell_(PictureOf(state_), false);
    if (const int result = Put(ar_, name, bytes)) return result;
    kiv_co_sleep(Below(2));
  }
  return Commit();
}

int BusyWriter::Finish() {
  state_.slices.back().open = false;
  const int result = archive_slice_finish(ar_);
  return result != 0 ? result : Commit();
}

int BusyWriter::Remove(size_t index) {
  std::vector<ar_slice> records;
  if (const int result = ListSlices(ar_, &records)) return result;
  state_.slices.erase(state_.slices.begin() + static_cast<int>(index));
  return Confirm([&] { return archive_slice_rm(ar_, records.at(index).id, nullptr); });
}

int BusyWriter::CleanUp() {
  ar_slice record;
  if (const int result = ar_slice_last(ar_, &record, true, false)) return result;
  auto& sums = state_.slices.back().sums;
  sums.clear();
  if (record.type == AR_SLICE_INCREMENTAL) sums = state_.slices.rbegin()[1].sums;
  if (record.type == AR_SLICE_DIFFERENTIAL) {
    const auto base = PlaceOf(ar_, record.base_id);
    if (!base) return AR_ERR_NOT_FOUND;
    sums = state_.slices.at(*base).sums;
  }
  return Confirm([&] { return archive_slice_cleanup(ar_); });
}

int BusyWriter::Export(uint64_t time) {
  if (HasOpenSlice()) state_.slices.pop_back();
  const auto copy = std::find_if(state_.slices.begin(), state_.slices.end(),
                                 [&](const Slice& slice) { return slice.time == time; });
  if (copy != state_.slices.end()) return Remove(copy - state_.slices.begin());
  tell_(PictureOf(state_), false);
  state_.slices.push_back({time, true});
  tell_(PictureOf(state_), false);

  // Gives an autocommit the time to store a part of the copy.
  const Autocommits autocommits(ar_);
  const ar_export_request request{static_cast<uint32_t>(time)};
  ar_slice original;
  EXPECT_EQ(archive_slice_query(source_, request.slice_id, &original), 0);
  state_.slices.back() = ReadSlice(source_, original);
  return Confirm([&] { return archive_slice_export(ar_, source_, &request); });
}
