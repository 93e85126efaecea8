// Many coroutines on the same few names. No model can tell who wins, but whatever they leave must
// be valid, must never change once its slice is finished, and must go with the slices.
#include <array>
#include <map>
#include <string>
#include <vector>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/notary.h"
#include "libvornik/testing/content.h"

namespace {

class Rival {
 public:
  Rival(archive* ar, uint64_t seed) : ar_(ar), generator_{seed} {}

  void Step() {
    const std::string name = Name();
    const std::string other = Name();
    const uint64_t draw = Below(8);
    if (draw == 0) Went(archive_item_link(ar_, name, other));
    if (draw == 1) Went(archive_item_rename(ar_, name, other));
    if (draw == 2) Went(archive_item_del(ar_, name, false));
    if (std::string bytes; draw == 3) Went(Get(ar_, name, AR_LATEST_SLICE, &bytes));
    if (draw > 3) Edit(name);
  }

 private:
  uint64_t Below(uint64_t count) { return kiv_rand_range(generator_, 0, count - 1); }
  std::string Name() { return {static_cast<char>('a' + Below(5))}; }

  // A rival may have been faster, and nothing else may go wrong.
  bool Went(int result) {
    EXPECT_THAT(result, testing::AnyOf(testing::Ge(0), AR_ERR_NOT_FOUND, AR_ERR_INVALID_PARAMS,
                                       AR_ERR_NOT_CURRENT_SLICE));
    if (Below(3) == 0) kiv_co_schedule();
    // Refusals never wait, so between two slices the rivals would only spin.
    if (result == AR_ERR_NOT_CURRENT_SLICE) kiv_co_sleep(1);
    return result >= 0;
  }

  void Edit(const std::string& name) {
    ar_item* item = nullptr;
    const uint32_t mode = KIV_O_RDWR | KIV_O_CREAT | (Below(4) == 0 ? KIV_O_TRUNC : 0);
    if (!Went(archive_item_open(ar_, name, 0, mode, &item))) return;
    if (ar_stream* stream = nullptr; Went(archive_item_get_write_stream(item, Below(2), &stream))) {
      for (uint64_t left = Below(4); left > 0; --left) Went(Change(stream));
      Went(archive_stream_close(stream));
    }
    if (Below(9) == 0) Went(archive_item_del_stream(item, 1));
    Went(archive_item_complete(item));
    if (Below(4) == 0) Went(archive_notary_item_add(item, std::array<uint8_t, 32>{}));
    Went(Below(4) == 0 ? archive_item_undo(item) : archive_item_close(item));
  }

  int Change(ar_stream* stream) {
    const uint64_t offset = Below(2) * Below(200'000);
    const uint32_t length = Below(2) == 0 ? Below(5000) : 100'000 * (1 + Below(3));
    const uint64_t draw = Below(5);
    if (draw == 0) return archive_stream_truncate(stream, offset);
    if (draw == 1) return archive_stream_punch_hole(stream, offset, length);
    return archive_stream_write(stream, offset, noise_.data(), length, 0);
  }

  archive* const ar_;
  kiv_rng generator_;
  const std::string noise_ = Noise(300'000);
};

CO_TEST(Contention, RivalsForTheSameNamesLeaveASoundArchive) {
  constexpr int kRivals = 8;
  const TestStorage storage;
  const TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  archive_set_dedup(ar, true);
  BackUp(ar, {{"a", Noise(100'000)}, {"b", "small"}});
  std::map<uint32_t, Contents> finished{{1, Shown(ar)}};
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);

  uint64_t steps = 0;
  bool enough = false;
  std::vector<kiv_co_ref> rivals;
  for (int seed = 0; seed < kRivals; ++seed) {
    rivals.push_back(spawn([&, seed] {
      for (Rival rival(ar, seed); !enough; ++steps) rival.Step();
    }));
  }
  for (uint32_t id = 2; id < 30; ++id) {
    for (const uint64_t until = steps + 100; steps < until;) {
      kiv_co_sleep(1);
      EXPECT_EQ(archive_commit(ar), 0);
    }
    EXPECT_EQ(archive_slice_finish(ar), 0);
    finished[id] = Shown(ar, id);
    EXPECT_EQ(archive_slice_create(ar, id % 2 == 0 ? AR_SLICE_DIFFERENTIAL : AR_SLICE_INCREMENTAL),
              0);
  }
  enough = true;
  for (const kiv_co_ref& rival : rivals) kiv_co_join(rival);

  ASSERT_EQ(Validate(ar), 0);
  ASSERT_EQ(archive_slice_rm(ar, 30, nullptr), 0);
  for (const auto& [id, contents] : finished) {
    EXPECT_TRUE(Shown(ar, id) == contents) << "slice " << id;
    ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
  }
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  EXPECT_EQ(usage.data + usage.user + usage.compressed, 0);
}

}  // namespace
