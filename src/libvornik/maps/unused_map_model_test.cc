// The unused-space map against an array of pages. One coroutine changes it while others read, and
// the storage lets them wait.

#include <gtest/gtest.h>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/maps/unused_iterator.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/dice.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/temp_dir.h"

namespace {

constexpr uint32_t kLongest = 16;
constexpr uint64_t kPages = 12'000;

// Each page with its past. Whoever asks while changes are made may be told any state that a page
// has had since the question.
class Pages {
 public:
  struct State {
    bool free = false;
    bool deallocated = false;
    uint64_t seq = 0;
    uint64_t change = 0;
  };

  void Begin(uint64_t start, uint64_t end, State state) {
    state.change = ++changes_begun_;
    for (uint64_t page = start; page < end; ++page) states_[page].push_back(state);
  }

  // `piece` is null for a page that the map has passed over.
  bool Allow(uint64_t page, const umap_ext* piece, uint64_t since) const {
    if (page >= kPages) return piece == nullptr;
    for (auto state = states_[page].rbegin();; ++state) {
      // A later sequence only delays the reuse; merges give it to neighbours.
      if (piece == nullptr ? !state->free
                           : state->free && state->deallocated == piece->deallocated &&
                                 state->seq <= piece->commit_seq) {
        return true;
      }
      if (state->change <= since) return false;
    }
  }

  bool changing() const { return changes_done != changes_begun_; }

  uint64_t changes_done = 0;

 private:
  uint64_t changes_begun_ = 0;
  std::vector<std::vector<State>> states_{kPages, std::vector<State>(1)};
};

class UnusedModel {
 public:
  UnusedModel() {
    owner_.storage.judge = [this](const FaultyDir::Call& call) {
      if (call.op != "read") return FaultyDir::Fate();
      for (uint64_t turns = dice_.Below(12); turns > 0; --turns) kiv_co_schedule();
      reads_held_across_a_change += pages_.changing();
      return FaultyDir::Fate();
    };
  }

  void Round() {
    lsm_umap_set_commit_seq(map(), commit_seq_, reuse_seq_);
    bool changing = true;
    std::vector<kiv_co_ref> readers;
    for (uint64_t& position : positions_) {
      readers.push_back(spawn([this, &changing, at = &position] {
        lsm_umap_iter iter(map());
        while (changing && !testing::Test::HasFailure()) ReadAnywhere(iter, *at);
      }));
    }
    for (int step = 0; step < 2500 && !testing::Test::HasFailure(); ++step) {
      Change();
      if (dice_.OneIn(40)) Commit();
      if (dice_.OneIn(2)) kiv_co_schedule();
    }
    changing = false;
    for (const kiv_co_ref& reader : readers) kiv_co_join(reader);

    ReadAll();
    ASSERT_EQ(owner_.Save(), 0);
    owner_.CheckPages();
    owner_.Reload();
    ReadAll();
  }

  lsm_umap* map() { return lsm2umap(owner_.get()); }

  int reads_held_across_a_change = 0;

 private:
  // Often just where a reader stands.
  void Change() {
    const uint64_t near = *dice_.AnyOf(positions_) + dice_.Below(12);
    const uint64_t start = (dice_.OneIn(2) ? near + kPages - 4 : dice_.Below(kPages)) % kPages;
    const uint64_t end = std::min(kPages, start + 1 + dice_.Below(dice_.OneIn(20) ? 60 : 5));
    const bool free = !dice_.OneIn(3);
    const bool deallocated = free && dice_.OneIn(4);
    pages_.Begin(start, end, {free, deallocated, commit_seq_});
    ASSERT_EQ(free ? lsm_umap_add(map(), start, end, deallocated)
                   : lsm_umap_del(map(), {start, static_cast<uint32_t>(end - start)}),
              0);
    ++pages_.changes_done;
  }

  void Commit() {
    ++commit_seq_;
    if (dice_.OneIn(3)) reuse_seq_ += dice_.Below(commit_seq_ - reuse_seq_ + 1);
    lsm_umap_set_commit_seq(map(), commit_seq_, reuse_seq_);
    ar_io_write_kick(map()->io);  // Pages leave the cache only once they are written.
  }

  void ReadAnywhere(lsm_umap_iter& iter, uint64_t& position) {
    // Often a little before the end of the last walk, inside the records that it stood on.
    position =
        dice_.OneIn(2) ? position - std::min(position, dice_.Below(20)) : dice_.Below(kPages);
    const uint64_t start = position - std::min(position, dice_.Below(3));
    Read(iter, position, start, position + 1 + dice_.Below(300), dice_.Below(30), true);
  }

  void ReadAll() {
    lsm_umap_iter iter(map());
    uint64_t position = 0;
    Read(iter, position, 0, kPages + 100, UINT64_MAX, false);
  }

  void Read(lsm_umap_iter& iter, uint64_t& position, uint64_t start, uint64_t end, uint64_t steps,
            bool pauses) {
    for (uint64_t step = 0; step <= steps; ++step) {
      if (pauses && (step == 0 || dice_.OneIn(3))) kiv_co_schedule();
      const uint64_t since = pages_.changes_done;
      const int found = step == 0 ? lsm_umap_lookup_ge_in_range(&iter, position, start, end)
                                  : lsm_umap_lookup_next_in_range(&iter, start, end);
      ASSERT_GE(found, 0);
      const umap_ext& piece = iter.piece;
      for (; position < (found != 0 ? piece.offset : end); ++position) {
        ASSERT_TRUE(pages_.Allow(position, nullptr, since)) << "page " << position << " is lost";
      }
      if (found == 0) return;
      ASSERT_EQ(piece.offset, position);
      ASSERT_TRUE(piece.length > 0 && piece.end() <= end && !piece.deleted);
      ASSERT_LE(piece.commit_seq, commit_seq_);
      for (; position < piece.end(); ++position) {
        ASSERT_TRUE(pages_.Allow(position, &piece, since))
            << "page " << position << " is not free since " << piece.commit_seq;
      }
    }
  }

  static std::unique_ptr<lsm> NewMap(ar_io* io, lsm_params params) {
    params.max_ext_len = kLongest;
    std::unique_ptr<lsm> map = lsm_umap_create(io, params);
    lsm_set_merge_thresholds(*map, 3000, 2);
    return map;
  }

  Dice dice_;
  Pages pages_;
  uint64_t commit_seq_ = 1;
  uint64_t reuse_seq_ = 0;
  std::array<uint64_t, 2> positions_{};  // Of the readers.
  TestSupport::TempDir folder_;
  TreeOwner owner_{folder_.Path(), NewMap, 0};  // No page stays in the cache.
};

CO_TEST(UnusedMap, NoPageIsReusableEarlierThanAnArrayOfPagesSays) {
  UnusedModel model;
  for (int round = 0; round < 4 && !testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    model.Round();
  }
  EXPECT_GT(model.reads_held_across_a_change, 500);
  EXPECT_GT(model.map()->nr_ctree, 4);
}

}  // namespace
