#include "libvornik/maps/dedup_map.h"

#include <gmock/gmock.h>

#include <shared_mutex>

#include "libkiv_io/random.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/temp_dir.h"

namespace {

using testing::ElementsAre;
using Hash = std::array<uint8_t, 8>;

CO_TEST(DedupMap, ListsTheLocalitiesOfAShortHash) {
  TempEngine engine;
  const auto map = dedup_map_create(&engine, {});
  const Hash hash = {0x80, 2, 3, 4, 5, 6};
  const Hash twin = {0x80, 2, 3, 4, 5, 7};
  const Hash other = {0x80, 2, 3, 4, 6, 6};
  ASSERT_EQ(dedup_map_add(map.get(), hash, 7), 0);
  ASSERT_EQ(dedup_map_add(map.get(), hash, UINT32_MAX), 0);
  ASSERT_EQ(dedup_map_add(map.get(), other, 0), 0);
  ASSERT_EQ(lsm_merge(*map, 0), 0);
  ASSERT_EQ(lsm_merge(*map, 2), 0);
  ASSERT_EQ(dedup_map_add(map.get(), twin, 3), 0);
  ASSERT_EQ(dedup_map_add(map.get(), twin, 7), 0);
  const auto localities = [&] {
    std::vector<uint32_t> all;
    dedup_map_iter iter(map.get());
    int found = dedup_map_lookup_ge(&iter, hash);
    for (; found > 0; found = dedup_map_lookup_next(&iter)) all.push_back(iter.locality);
    EXPECT_EQ(found, 0);
    return all;
  };
  EXPECT_THAT(localities(), ElementsAre(3, 7, UINT32_MAX));

  ASSERT_EQ(dedup_map_del(map.get(), hash, 7), 0);
  ASSERT_EQ(lsm_merge(*map, 0), 0);  // The marker now lies behind a filter.
  EXPECT_THAT(localities(), ElementsAre(3, UINT32_MAX));
  EXPECT_EQ(dedup_map_query(map.get(), hash, 3), 1);
  EXPECT_EQ(dedup_map_query(map.get(), hash, 7), 0);
}

Hash NextHash(kiv_rng& random) {
  Hash hash;
  store_be64(hash.data(), kiv_random(random));
  return hash;
}

constexpr uint32_t kKeys = 1'000'000;
constexpr int kProbes = 50'000;

uint32_t CountMissing(lsm& map) {
  kiv_rng random{1};
  dedup_map_iter iter(&map);
  uint32_t missing = 0;
  for (uint32_t locality = 0; locality < kKeys; ++locality) {
    int found = dedup_map_lookup_ge(&iter, NextHash(random));
    while (found > 0 && iter.locality != locality) found = dedup_map_lookup_next(&iter);
    missing += found != 1;
  }
  return missing;
}

// Of each level that has a tree: how many absent values pass its filter.
std::vector<int> FalsePositives(lsm& map) {
  const std::shared_lock guard(map.lock);
  std::vector<int> counts;
  for (int level = 2; level < map.nr_ctree; ++level) {
    if (map.levels[level].count == 0) continue;
    kiv_rng random{2};
    int& count = counts.emplace_back();
    for (int probe = 0; probe < kProbes; ++probe) {
      count += lsm_golomb_lookup(map, level, kiv_random(random) >> 24) != 0;
    }
  }
  return counts;
}

CO_TEST(DedupMap, FiltersOfAMillionKeysMissNoneAndPassFewOthers) {
  const TestSupport::TempDir folder;
  TreeOwner owner(
      folder.Path(), [](ar_io* io, lsm_params params) { return dedup_map_create(io, params); },
      128 << 20);
  kiv_rng random{1};
  for (uint32_t locality = 0; locality < kKeys; ++locality) {
    ASSERT_EQ(dedup_map_add(owner.get(), NextHash(random), locality), 0);
  }
  ASSERT_EQ(lsm_flush(owner.tree()), 0);
  owner.CheckPages();
  ASSERT_EQ(owner.Save(), 0);
  const std::vector<int> before = FalsePositives(owner.tree());
  EXPECT_GE(before.size(), 2u);
  EXPECT_THAT(before, testing::Each(testing::Lt(kProbes / 100)));
  EXPECT_EQ(CountMissing(owner.tree()), 0u);

  owner.Reload();
  EXPECT_EQ(FalsePositives(owner.tree()), before);
  EXPECT_EQ(CountMissing(owner.tree()), 0u);
}

}  // namespace
