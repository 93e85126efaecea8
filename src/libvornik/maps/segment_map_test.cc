#include "libvornik/maps/segment_map.h"

#include <gmock/gmock.h>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"

namespace {

CO_TEST(SegmentMap, FindsWhatWasLastStored) {
  TempEngine engine;
  const auto map = lsm_segment_map_create(&engine, {});
  const segment_info largest{(1ull << 56) - 1, SEGMENT_MAX_REFS, 255, {1, 2, 3}, 3};
  const segment_info small{5, 1, 2, {}, 1};
  const uint64_t high_id = (1ull << 32) + 1;
  for (const uint64_t id : {uint64_t{1}, uint64_t{2}, uint64_t{3}, high_id}) {
    ASSERT_EQ(lsm_segment_add(map.get(), id, largest), 0);
  }
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  ASSERT_EQ(lsm_segment_add(map.get(), 1, small), 0);
  ASSERT_EQ(lsm_segment_del(map.get(), 2), 0);

  segment_info info;
  EXPECT_EQ(lsm_segment_find(map.get(), high_id, &info), 1);
  EXPECT_EQ(info, largest);
  EXPECT_EQ(lsm_segment_find(map.get(), 1, &info), 1);
  EXPECT_EQ(info, small);
  for (const uint64_t absent : {0, 2, 4}) EXPECT_EQ(lsm_segment_find(map.get(), absent, &info), 0);
  uint64_t id = 1;
  EXPECT_EQ(lsm_segment_find_next(map.get(), &id), 1);
  EXPECT_EQ(id, high_id);
  EXPECT_EQ(lsm_segment_find_next(map.get(), &id), 0);
}

}  // namespace
