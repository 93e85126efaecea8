// The data map's view against an array of bytes, each of which knows who wrote it last.

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/dice.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/temp_dir.h"

namespace {

constexpr uint32_t kLongest = 40;
constexpr uint64_t kBytes = 400;  // No extent ends beyond.
constexpr uint32_t kSlices = 6;

// The extents of one data id by their sequence, which is never 0 and is their segment as well.
using Extents = std::map<uint64_t, dmap_ext>;

// One view, which is positioned again and again, and what the array says of it.
class Viewer {
 public:
  Viewer(lsm* map, uint64_t data_id, Dice& dice)
      : dice_(dice),
        lower_(dice.OneIn(2) ? 0 : dice.Below(kSlices)),
        upper_(lower_ + dice.Below(kSlices + 2)),
        view_(map, data_id, lower_, upper_) {
    view_.on_hidden = [this](const dmap_ext& ext, const dmap_ext_info& info) {
      EXPECT_EQ(info.segment_id, ext.seq);
      reported_.insert(ext.seq);
      return 0;
    };
  }

  // To its end, or not. `meanwhile` leaves the extents as they are.
  void Walk(const Extents& extents, const std::function<void()>& meanwhile) {
    from_ = position_ = dice_.OneIn(3) ? 0 : dice_.Below(kBytes);
    const auto any_end = [&] { return from_ + 1 + dice_.Below(kBytes - from_); };
    view_.emulate_holes = dice_.OneIn(2);
    view_.range_end = view_.emulate_holes || dice_.OneIn(3) ? any_end() : DMAP_NO_END;
    view_.end_limit = dice_.OneIn(3) ? any_end() : DMAP_NO_END;
    Paint(extents);

    uint64_t pieces_left = dice_.OneIn(2) ? dice_.Below(6) : UINT64_MAX;
    int found = lsm_dmap_lookup(&view_, from_);
    for (; found > 0; found = lsm_dmap_lookup_next(&view_)) {
      ASSERT_NO_FATAL_FAILURE(CheckPiece());
      if (pieces_left-- == 0) return NotePassed();
      if (position_ >= view_.range_end && dice_.OneIn(2)) {
        view_.range_end = position_ + 1 + dice_.Below(60);
      }
      meanwhile();
    }
    ASSERT_EQ(found, 0);
    CheckEnd();
  }

  size_t hidden_count = 0;

 private:
  uint64_t Writer(uint64_t byte) const { return byte < kBytes ? bytes_[byte] : 0; }

  // The oldest first, as a restore would write them.
  void Paint(const Extents& extents) {
    std::map<std::pair<uint32_t, uint64_t>, dmap_ext> by_age;
    existing_.clear();
    for (const auto& [seq, ext] : extents) {
      if (ext.slice_id < lower_ || ext.slice_id > upper_) continue;
      existing_[seq] = ext;
      if (ext.offset < view_.end_limit) by_age[{ext.slice_id, seq}] = ext;
    }
    bytes_.fill(0);
    for (const auto& [age, ext] : by_age) std::fill_n(&bytes_[ext.offset], ext.length, ext.seq);
    shown_.clear();
  }

  void CheckPiece() {
    if (!view_.emulate_holes) {
      while (position_ < kBytes && Writer(position_) == 0) ++position_;
    }
    ASSERT_EQ(view_.offset, position_);
    const uint64_t writer = Writer(position_);
    ASSERT_EQ(view_.info.segment_id, writer) << "at " << position_;
    ASSERT_GT(view_.length, 0u);
    ASSERT_LE(view_.length, kLongest);
    for (; position_ < view_.offset + view_.length; ++position_) {
      ASSERT_EQ(Writer(position_), writer) << "at " << position_;
    }
    if (writer == 0) {
      ASSERT_TRUE(view_.emulate_holes);
      ASSERT_EQ(view_.ext.slice_id, 0u);
      ASSERT_LE(position_, view_.range_end);
      return;
    }
    ASSERT_EQ(view_.ext, existing_.at(writer));
    ASSERT_NE(Writer(position_), writer) << "the piece stops short at " << position_;
    if (view_.offset < view_.end_limit) shown_.insert(writer);
  }

  bool Unshown(const dmap_ext& ext) const { return ext.end() > from_ && !shown_.contains(ext.seq); }

  // What a walk has left behind unseen may still be reported after the next positioning.
  void NotePassed() {
    for (const auto& [seq, ext] : existing_) {
      if (Unshown(ext) && ext.end() <= position_) reportable_.insert(seq);
    }
  }

  void CheckEnd() {
    for (uint64_t byte = position_; byte < std::min(view_.range_end, kBytes); ++byte) {
      ASSERT_EQ(Writer(byte), 0u) << "the view has ended before " << byte;
    }
    ASSERT_TRUE(!view_.emulate_holes || position_ >= view_.range_end);
    for (const auto& [seq, ext] : existing_) {
      const bool cut_off = ext.offset >= view_.end_limit;
      if (!Unshown(ext) || !(cut_off || ext.end() <= position_)) continue;
      reportable_.insert(seq);
      ASSERT_TRUE(reported_.contains(seq)) << "extent " << seq << " is hidden";
    }
    for (const uint64_t seq : reported_) {
      ASSERT_LE(reported_.count(seq), reportable_.count(seq)) << "extent " << seq;
    }
    hidden_count += reported_.size();
    reported_.clear();
    reportable_.clear();
  }

  Dice& dice_;
  const uint32_t lower_;
  const uint32_t upper_;
  lsm_dmap_iter view_;
  Extents existing_;
  std::array<uint64_t, kBytes> bytes_{};
  uint64_t from_ = 0;
  uint64_t position_ = 0;
  std::set<uint64_t> shown_;
  std::multiset<uint64_t> reportable_;
  std::multiset<uint64_t> reported_;
};

// Streams from nearly empty to many times overwritten.
class Streams {
 public:
  static constexpr uint64_t kCount = 24;

  explicit Streams(Dice& dice) : dice_(dice) {}

  const Extents& of(uint64_t data_id) { return extents_[data_id]; }

  void Change(lsm* map, uint64_t data_id) {
    Extents& extents = extents_[data_id];
    if (extents.size() > data_id * data_id / 4) {
      const auto victim = dice_.AnyOf(extents);
      ASSERT_EQ(lsm_dmap_del(map, victim->second), 0);
      extents.erase(victim);
      return;
    }
    // On a coarse grid, so that starts and ends often meet.
    const uint32_t grid = dice_.OneIn(2) ? 10 : 1;
    dmap_ext ext{.data_id = data_id, .seq = ++seq_};
    ext.length = grid * (1 + dice_.Below(kLongest / grid));
    ext.offset = grid * dice_.Below((kBytes - ext.length) / grid + 1);
    ext.slice_id = 1 + dice_.Below(kSlices);
    ASSERT_EQ(lsm_dmap_add(map, ext, {ext.seq, DMAP_WHOLE}), 0);
    extents[ext.seq] = ext;
  }

 private:
  Dice& dice_;
  std::array<Extents, kCount> extents_;
  uint64_t seq_ = 0;
};

CO_TEST(DataView, AgreesWithAnArrayOfBytes) {
  const TestSupport::TempDir folder;
  TreeOwner owner(folder.Path(), [](ar_io* io, lsm_params params) {
    params.max_ext_len = kLongest;
    std::unique_ptr<lsm> map = lsm_dmap_create(io, params);
    lsm_set_merge_thresholds(*map, 5000, 2);
    return map;
  });
  Dice dice;
  Streams streams(dice);
  size_t hidden_count = 0;
  for (int round = 1; round <= 1500; ++round) {
    SCOPED_TRACE(round);
    if (round % 500 == 0) {
      ASSERT_EQ(owner.Save(), 0);
      owner.Reload();
    }
    const uint64_t data_id = dice.Below(Streams::kCount);
    const auto change_another = [&] {
      const uint64_t other = dice.Below(Streams::kCount * 8);
      if (other < Streams::kCount && other != data_id) streams.Change(owner.get(), other);
      if (dice.OneIn(4)) kiv_co_schedule();  // The merges get on.
    };
    Viewer viewer(owner.get(), data_id, dice);
    for (int walk = 0; walk < 4; ++walk) {
      streams.Change(owner.get(), data_id);
      ASSERT_NO_FATAL_FAILURE(viewer.Walk(streams.of(data_id), change_another));
    }
    hidden_count += viewer.hidden_count;
  }
  EXPECT_GT(hidden_count, 1000u);
  EXPECT_GT(owner.tree().nr_ctree, 4);
}

}  // namespace
