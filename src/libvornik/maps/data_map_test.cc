#include "libvornik/maps/data_map.h"

#include <gmock/gmock.h>

#include <ctime>

#include "libkiv_io/format.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"

namespace {

constexpr uint64_t kId = 5;

struct Extent {
  uint64_t start;
  uint64_t end;
  uint32_t slice;
};

// Each extent has its number, from 1 on, as its sequence and segment.
struct DataMap {
  explicit DataMap(const std::vector<Extent>& extents, uint32_t longest = 100)
      : map(lsm_dmap_create(&engine, {.max_ext_len = longest})) {
    for (const uint64_t neighbour : {kId - 1, kId + 1}) {
      EXPECT_EQ(lsm_dmap_add(map.get(), {neighbour, 0, 100, 9, 99}, {99}), 0);
    }
    uint64_t number = 0;
    for (const auto& [start, end, slice] : extents) {
      const dmap_ext ext{kId, start, static_cast<uint32_t>(end - start), slice, ++number};
      EXPECT_EQ(lsm_dmap_add(map.get(), ext, {number, DMAP_WHOLE}), 0);
      if (number == 1) lsm_merge(*map, 0);
    }
  }

  TempEngine engine;
  std::unique_ptr<lsm> map;
};

// The pieces as "start-end:segment", and among them each hidden extent as "(segment)".
std::string Walk(lsm_dmap_iter& view, uint64_t from) {
  std::string text;
  view.on_hidden = [&](const dmap_ext&, const dmap_ext_info& info) {
    text += kiv_format("(%d) ", static_cast<int>(info.segment_id));
    return 0;
  };
  int found = lsm_dmap_lookup(&view, from);
  for (; found > 0; found = lsm_dmap_lookup_next(&view)) {
    text += std::to_string(view.offset) + '-' + std::to_string(view.offset + view.length) + ':' +
            std::to_string(view.info.segment_id) + ' ';
  }
  EXPECT_EQ(found, 0);
  view.on_hidden = nullptr;
  return text;
}

CO_TEST(DataView, ShowsTheNewestExtentAtEachByte) {
  const struct {
    std::vector<Extent> extents;
    const char* pieces;
    uint32_t lower = 0;
    uint32_t upper = 7;
    uint64_t from = 0;
    bool holes = false;
    uint64_t range_end = DMAP_NO_END;
    uint64_t end_limit = DMAP_NO_END;
  } cases[] = {
      {{{0, 100, 5}, {40, 60, 7}}, "0-40:1 40-60:2 60-100:1 "},
      {{{0, 100, 5}, {40, 60, 7}}, "0-100:1 ", 0, 6},
      {{{0, 100, 5}, {40, 60, 7}}, "40-60:2 ", 6, 7},
      {{{0, 100, 5}, {40, 60, 7}}, "99-100:1 ", 0, 7, 99},
      {{{0, 100, 7}, {40, 60, 5}}, "0-100:1 (2) "},
      {{{20, 30, 5}, {20, 25, 5}, {25, 40, 5}}, "20-25:2 25-40:3 (1) "},
      {{{0, 50, 3}, {10, 110, 1}, {20, 30, 2}, {45, 70, 2}, {300, 310, 1}},
       "0-50:1 50-70:4 70-110:2 300-310:5 (3) "},
      {{}, "0-100:0 100-200:0 200-300:0 ", 0, 7, 0, true, 300},
      {{{150, 160, 1}, {400, 410, 1}},
       "10-110:0 110-150:0 150-160:1 160-170:0 ",
       0,
       7,
       10,
       true,
       170},
      {{{0, 60, 1}, {50, 70, 2}, {200, 210, 1}, {220, 230, 9}},
       "0-60:1 (2) (3) ",
       0,
       7,
       0,
       false,
       DMAP_NO_END,
       50},
      // The first begins below the limit, but a newer one covers it up to there.
      {{{20, 80, 1}, {0, 50, 2}}, "0-50:2 50-80:1 (1) ", 0, 7, 0, false, DMAP_NO_END, 50},
      {{{20, 80, 1}, {0, 50, 2}}, "0-50:2 50-80:1 ", 0, 7, 0, false, DMAP_NO_END, 51},
      // What lies between the range's end and the limit is not hidden.
      {{{0, 10, 1}, {30, 40, 1}, {60, 70, 1}}, "0-10:1 (3) ", 0, 7, 0, false, 20, 50},
  };
  for (const auto& test : cases) {
    DataMap data(test.extents);
    lsm_dmap_iter view(data.map.get(), kId, test.lower, test.upper);
    view.emulate_holes = test.holes;
    view.range_end = test.range_end;
    view.end_limit = test.end_limit;
    EXPECT_EQ(Walk(view, test.from), test.pieces);
  }
}

CO_TEST(DataView, CanBePositionedAgainAndGoOnBehindItsRange) {
  DataMap data({{0, 10, 1}, {200, 300, 2}, {210, 220, 1}});
  lsm_dmap_iter view(data.map.get(), kId, 0, 9);
  view.emulate_holes = true;
  view.range_end = 300;
  ASSERT_EQ(lsm_dmap_lookup(&view, 205), 1);
  view.range_end = 20;
  EXPECT_EQ(Walk(view, 0), "0-10:1 10-20:0 ");

  view.range_end = 300;
  for (const uint64_t segment : {0, 0, 2}) {
    ASSERT_EQ(lsm_dmap_lookup_next(&view), 1);
    EXPECT_EQ(view.info.segment_id, segment);
  }
}

CO_TEST(DataView, TheHiddenExtentsCanBeRemovedAsTheyAreReported) {
  constexpr int kCount = 25'000;
  std::vector<Extent> extents;
  for (uint64_t at = 0; at < kCount; ++at) {
    extents.insert(extents.end(), {{at, at + 1, 1}, {at, at + 1, 2}});
  }
  DataMap data(extents);
  for (const int expected : {kCount, 0}) {
    lsm_dmap_iter view(data.map.get(), kId, 0, 9);
    int pieces = 0;
    int hidden = 0;
    view.on_hidden = [&](const dmap_ext& ext, const dmap_ext_info&) {
      EXPECT_LE(pieces - hidden++, 10'000);
      return lsm_dmap_del(data.map.get(), ext);
    };
    for (int found = lsm_dmap_lookup(&view, 0); found > 0; found = lsm_dmap_lookup_next(&view)) {
      pieces += view.ext.slice_id == 2;
    }
    EXPECT_EQ(pieces, kCount);
    EXPECT_EQ(hidden, expected);
  }
}

// Anybody can forge an archive whose extents all lie over one another.
CO_TEST(DataView, ManyOverlappingExtentsCostLittleMoreThanAsManySideBySide) {
  constexpr uint64_t kCount = 20'000;
  const auto cost = [&](const std::function<Extent(uint64_t)>& extent) {
    std::vector<Extent> extents;
    for (uint64_t at = 0; at < kCount; ++at) extents.push_back(extent(at));
    DataMap data(extents, 2 * kCount);
    lsm_dmap_iter view(data.map.get(), kId, 0, 9);
    uint64_t pieces = 0;
    const std::clock_t start = std::clock();
    for (int found = lsm_dmap_lookup(&view, 0); found > 0; found = lsm_dmap_lookup_next(&view)) {
      ++pieces;
    }
    const std::clock_t end = std::clock();
    EXPECT_EQ(pieces, kCount);
    return static_cast<double>(end - start);
  };
  const double side_by_side = cost([](uint64_t at) { return Extent{at, at + 1, 1}; });
  const double each_over_the_last = cost([](uint64_t at) { return Extent{at, 2 * kCount, 1}; });
  const double the_shortest_on_top = cost([](uint64_t at) { return Extent{0, kCount - at, 1}; });
  EXPECT_LT(each_over_the_last, 20 * side_by_side);
  EXPECT_LT(the_shortest_on_top, 20 * side_by_side);
}

CO_TEST(DataView, AFailureStaysUntilTheNextPositioning) {
  DataMap data({{0, 10, 1}, {0, 10, 2}});
  lsm_dmap_iter view(data.map.get(), kId, 0, 9);
  view.on_hidden = [](const dmap_ext&, const dmap_ext_info&) { return AR_ERR_IO; };
  EXPECT_EQ(lsm_dmap_lookup(&view, 0), 1);
  EXPECT_EQ(lsm_dmap_lookup_next(&view), AR_ERR_IO);
  view.emulate_holes = true;
  EXPECT_EQ(lsm_dmap_lookup_next(&view), AR_ERR_IO);
  EXPECT_EQ(lsm_dmap_lookup(&view, 0), 1);
}

CO_TEST(DataView, TheEndIsThatOfTheLastExtentFromASliceOn) {
  DataMap data({{0, 100, 7}, {10, 20, 5}, {30, 40, 3}});
  ASSERT_EQ(lsm_dmap_add(data.map.get(), {kId, 30, 15, 3, 3}, {}), 0);  // The same key.
  const std::pair<uint32_t, uint64_t> cases[] = {{0, 45}, {4, 20}, {7, 100}, {8, 0}};
  for (const auto& [slice, expected] : cases) {
    uint64_t end = 1;
    EXPECT_EQ(lsm_dmap_end_offs(data.map.get(), kId, slice, &end), 0);
    EXPECT_EQ(end, expected);
  }
}

}  // namespace
