#include "libvornik/maps/link_map.h"

#include <gmock/gmock.h>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"

namespace {

CO_TEST(LinkMap, ListsTheNamesOfADataIdWithinSlices) {
  TempEngine engine;
  const auto map = lsm_nlink_map_create(&engine, {});
  for (const ar_link_key key : {ar_link_key{7, 3, "b"}, {7, 5, "bb"}, {7, 5, "a"}, {9, 1, "a"}}) {
    ASSERT_EQ(link_map_add(map.get(), key.data_id, key.slice_id, key.name), 0);
  }
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  const auto list = [&](uint32_t lower, uint32_t upper) {
    std::string names;
    lsm_iter iter(*map);
    int found = lsm_nlink_map_lookup(&iter, 7, lower, upper);
    for (; found > 0; found = lsm_lookup_next(iter)) {
      const ar_link_key key = lsm_key2link_key(iter.key);
      names += std::to_string(key.slice_id) + std::string(key.name) + ' ';
    }
    EXPECT_EQ(found, 0);
    return names;
  };
  EXPECT_EQ(list(0, 9), "5a 5bb 3b ");
  EXPECT_EQ(list(4, 5), "5a 5bb ");
  EXPECT_EQ(list(3, 4), "3b ");

  EXPECT_EQ(link_map_del(map.get(), 7, 5, "a"), 0);
  EXPECT_EQ(link_map_del(map.get(), 7, 5, "absent"), 0);
  EXPECT_EQ(list(0, 9), "5bb 3b ");
}

}  // namespace
