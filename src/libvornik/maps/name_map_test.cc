#include "libvornik/maps/name_map.h"

#include <gmock/gmock.h>

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/name_entry.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"

namespace {

using testing::ElementsAre;

std::vector<ar_item_info> Versions(lsm& map, ar_name name, uint32_t lower, uint32_t upper) {
  std::vector<ar_item_info> versions;
  lsm_iter iter(map);
  int found = lsm_name_map_lookup(&iter, name, lower, upper);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    lsm_key2item_info(iter.key, &versions.emplace_back());
    lsm_val2item_info(iter.value, &versions.back());
  }
  EXPECT_EQ(found, 0);
  return versions;
}

CO_TEST(NameMap, GivesANamesVersionsNewestFirst) {
  TempEngine engine;
  const auto map = lsm_name_map_create(&engine, {}, false);
  ar_item_info old{
      .name = "d/caf\xe9", .type = 4, .slice_id = 3, .completed = true, .linked = true};
  old.data_id = old.size = old.notary_id = 77;
  old.user_value = "attributes";
  for (int id = 0; id < 256; ++id) create_stream(&old.streams, id, 77 + id, 77, id % 2 != 0);
  const ar_item_info gone{
      .name = old.name, .slice_id = 9, .deleted = true, .completed = true, .streams = {{0, {}}}};

  ASSERT_EQ(lsm_item_name_add_deleted(map.get(), old.name, 3), 0);
  ASSERT_EQ(lsm_item_name_add_deleted(map.get(), old.name, 9), 0);
  ASSERT_EQ(lsm_item_name_add_deleted(map.get(), "d/caf\xea", 5), 0);
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  ASSERT_EQ(PutEntry(map.get(), old), 0);  // Replaces, although its flags differ.

  EXPECT_THAT(Versions(*map, old.name, 0, 9), ElementsAre(gone, old));
  EXPECT_THAT(Versions(*map, "d/\\caf\xe9", 3, 8), ElementsAre(old));
  EXPECT_THAT(Versions(*map, old.name, 4, 8), ElementsAre());
  ASSERT_EQ(lsm_item_name_del(map.get(), old.name, 9), 0);
  EXPECT_THAT(Versions(*map, old.name, 0, 9), ElementsAre(old));
}

CO_TEST(NameMap, OnlyPathOrderRefusesALoneBackslashAtTheEnd) {
  TempEngine engine;
  for (const bool plain : {false, true}) {
    const CapturedLog log;
    const auto map = lsm_name_map_create(&engine, {}, plain);
    lsm_iter iter(*map);
    EXPECT_EQ(lsm_item_name_add_deleted(map.get(), "a\\\\", 1), 0);
    EXPECT_EQ(lsm_item_name_add_deleted(map.get(), "a\\", 1), plain ? 0 : AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(lsm_name_map_lookup(&iter, "a\\", 0, 1), plain ? 1 : AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(log.Lines().size(), plain ? 0u : 2u);
  }
}

}  // namespace
