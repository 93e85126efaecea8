// The stored bytes of all maps, their orders, and what their checks refuse.

#include <gmock/gmock.h>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/base/hex.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/testing/temp_engine.h"

namespace {

template <class Bytes>
std::string Str(const Bytes& bytes) {
  return {bytes.begin(), bytes.end()};
}

const ar_streams_info kMainStream = {{0, {.modified = true, .data_id = 0x0102, .size = 0x0304}}};

TEST(MapFormats, RecordsHaveTheirBytes) {
  const std::string main_stream = "00 03 0000000000000102 0000000000000304";
  ar_streams_info two_streams = kMainStream;
  create_stream(&two_streams, 200, 5, 6, false);
  const std::pair<std::string, std::string> cases[] = {
      {Str(dmap_ext2ondisk({1, 2, 0x030405, 6, 7})),
       "0000000000000001 0000000000000002 030405 00000006 0000000000000007"},
      {Str(dmap_ext_info2ondisk({8, 0x090a})), "0000000000000008 090a"},
      {lsm_alloc_item_name_key_ex({"ab", 3, 9, true, false, false}), "00000003 0100 09 6162"},
      {lsm_alloc_item_name_key_ex({"a", 3, 0, false, true, false}), "00000003 0001 00 61"},
      {lsm_alloc_item_name_key_ex({"a", 3, 0, false, false, true}), "00000003 0002 00 61"},
      {lsm_alloc_item_meta_val(kMainStream, "", 0), "00" + main_stream},
      {lsm_alloc_item_meta_val(kMainStream, "", 5),
       "00" + main_stream + "00000000 0000000000000005"},
      {lsm_alloc_item_meta_val(two_streams, "u", 0),
       "01" + main_stream + "c8 02 0000000000000005 0000000000000006 00000001 75"},
      {lsm_alloc_link_key(7, 3, "b"), "0000000000000007 00000003 62"},
      {Str(segment_info2ondisk({(1ull << 56) - 1, 0x3FFFFFFF, 255, {}, 3})),
       std::string(24, 'f') + std::string(40, '0')},
      {Str(segment_info2ondisk({1, 2, 3, {0xab}, 2})),
       "03 00000000000001 80000002 ab" + std::string(38, '0')},
      {Str(umap_ext2ondisk({1, 2, 3, false, true})), "0000000000000001 0000000000000003 80000002"},
      {Str(lsm_umap_mem_nodes_save(std::array{umap_ext{1, 2, 3, true}})),
       "0000000000000001 0000000000000003 00000002 01"},
  };
  for (auto [bytes, hex] : cases) {
    std::erase(hex, ' ');
    EXPECT_EQ(hex_encode(lsm_kv(bytes).bytes()), hex);
  }
}

TEST(MapFormats, KeysAscend) {
  const auto extent = [](dmap_ext ext) { return Str(dmap_ext2ondisk(ext)); };
  const auto range = [](umap_ext ext) { return Str(umap_ext2ondisk(ext)); };
  const auto name = lsm_alloc_item_name_key;
  const auto link = lsm_alloc_link_key;
  const auto segment = [](char high, char low) { return std::string{0, 0, 0, high, 0, 0, 0, low}; };
  const std::pair<lsm_cmp_fn, std::vector<std::string>> cases[] = {
      {lsm_dmap_key_cmp_fn,
       {extent({1, 5, 9, 7, 1}), extent({1, 5, 1, 6, 9}), extent({1, 5, 5, 6, 8}),
        extent({1, 256, 1, 9, 9}), extent({1ull << 63, 0, 1, 1, 1})}},
      {ar_item_name_memcmp_fn,
       {name(1, "B"), name(9, "ab"), name(3, "ab"), name(9, "abc"), name(1, "abd"),
        name(1, "\xff")}},
      {ar_item_name_path_cmp_fn, {name(9, "a"), name(3, "a"), name(1, "B"), name(5, "a/b")}},
      {ar_link_key_cmp_fn,
       {link(7, 5, "c"), link(7, 5, "bb"), link(7, 5, "bc"), link(7, 3, "b"), link(9, 1, "a")}},
      {lsm_segment_cmp_fn, {segment(1, 1), segment(2, 1), segment(1, 2)}},
      {lsm_umap_key_cmp_fn, {range({0, 10, 9, false, true}), range({10, 0}), range({10, 5, 1})}},
  };
  for (const auto& [compare, keys] : cases) {
    for (size_t high = 0; high < keys.size(); ++high) {
      SCOPED_TRACE(testing::PrintToString(keys[high]));
      for (size_t low = 0; low <= high; ++low) {
        const lsm_kv lower = low < high ? lsm_kv(keys[low]) : lsm_kv();
        EXPECT_LT(compare(lower, lsm_kv(keys[high])), 0) << low;
        EXPECT_GT(compare(lsm_kv(keys[high]), lower), 0) << low;
      }
    }
  }
}

// The trees ask these checks of all that they read.
CO_TEST(MapFormats, ChecksRefuseWhatNoWriterMakes) {
  TempEngine engine;
  const auto data = lsm_dmap_create(&engine, {.max_ext_len = 100});
  const auto paths = lsm_name_map_create(&engine, {}, false);
  const auto plain = lsm_name_map_create(&engine, {}, true);
  const auto links = lsm_nlink_map_create(&engine, {});
  const auto segments = lsm_segment_map_create(&engine, {});
  const auto unused = lsm_umap_create(&engine, {.max_ext_len = 100});
  const auto notary = lsm_notary_map_create(&engine, {});
  const auto accepts = [](const auto& map, const auto& key, const std::string& value = "") {
    return map->format.check({key.data(), key.size()}, lsm_kv(value), map->format.max_ext_len);
  };

  EXPECT_TRUE(accepts(data, dmap_ext2ondisk({1, 0, 100})));
  for (const dmap_ext ext : {dmap_ext{1, 0, 0}, {1, 0, 101}, {1, UINT64_MAX - 4, 5}}) {
    EXPECT_FALSE(accepts(data, dmap_ext2ondisk(ext)));
  }
  EXPECT_TRUE(accepts(unused, umap_ext2ondisk({0, 100})));
  for (const umap_ext ext : {umap_ext{1, 0}, {1, 101}, {UINT64_MAX - 4, 5}}) {
    EXPECT_FALSE(accepts(unused, umap_ext2ondisk(ext)));
  }
  EXPECT_FALSE(accepts(links, std::string(11, 1)));
  EXPECT_FALSE(accepts(links, std::string(13, 1), "value"));
  EXPECT_FALSE(accepts(segments, std::string(8, 0)));
  EXPECT_FALSE(accepts(notary, std::string(7, 1)));

  const std::string key = lsm_alloc_item_name_key(1, "\xff\\\\");
  const std::string value = lsm_alloc_item_meta_val(kMainStream, "abc", 5);
  for (size_t size = 0; size <= value.size() + 1; ++size) {
    EXPECT_EQ(accepts(paths, key, (value + 'x').substr(0, size)),
              size == 19 || size == 26 || size == 34)
        << size;
  }
  for (const size_t excess : {0, 1}) {
    const std::string name(AR_MAX_NAME_LENGTH + excess, 'n');
    const std::string user_value(AR_MAX_USER_VALUE_SIZE + excess, 'u');
    EXPECT_EQ(accepts(plain, lsm_alloc_item_name_key(1, name), value), excess == 0);
    EXPECT_EQ(accepts(plain, key, lsm_alloc_item_meta_val(kMainStream, user_value, 5)),
              excess == 0);
  }
  EXPECT_FALSE(accepts(plain, key.substr(0, 6), value));
  EXPECT_TRUE(accepts(plain, key + '\\', value));
  EXPECT_FALSE(accepts(paths, key + '\\', value));
  EXPECT_FALSE(accepts(paths, key, '\1' + value.substr(1, 18) + value.substr(1, 18)));
  EXPECT_FALSE(accepts(paths, key, lsm_alloc_item_meta_val({{1, {}}}, "", 0)));
}

}  // namespace
