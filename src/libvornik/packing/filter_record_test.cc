#include "libvornik/packing/filter_record.h"

#include <gmock/gmock.h>

#include "libvornik/error.h"
#include "libvornik/packing/testing/from_hex.h"

namespace {

// Level 3: 4096 bytes for 3000 values, in pages 5 and 9.
const char kItem[] =
    "01 27 0000000000001000 0000000000800000 0000000000000BB8 00000002"
    "0000000000000005 00000001 0000000000000009 00000001";

TEST(FilterRecord, ParametersFollowTheNumberOfKeys) {
  const struct {
    uint64_t keys;
    uint64_t limit;
    int shift;
  } cases[] = {{1000, 0x800000, 39},
               {1 << 20, 0x800000, 35},
               {100000, 12800000, 39},
               {~uint64_t{0}, 0x800000, 23}};
  for (const auto& [keys, limit, shift] : cases) {
    EXPECT_EQ(lsm_filter_record_for(keys).limit, limit);
    EXPECT_EQ(lsm_filter_record_for(keys).hash_shift, shift);
  }
}

TEST(FilterRecord, ReadsWritesAndPrintsTheItem) {
  std::vector<uint8_t> item = BytesOfHex(kItem);
  lsm_filter_records records;
  ASSERT_EQ(lsm_filter_records_from_bytes(item, records), "");
  EXPECT_EQ(records[1].extents, (lsm_nodes{{5, 1}, {9, 1}}));
  EXPECT_EQ(lsm_filter_records_to_bytes(records), item);

  testing::internal::CaptureStdout();
  EXPECT_EQ(lsm_golomb_sb_print({}), 0);
  EXPECT_EQ(lsm_golomb_print(" ", 4096, item.data()), 0);
  item.push_back(0);
  EXPECT_EQ(lsm_golomb_sb_print(item), AR_ERR_CORRUPTED);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            R"("golomb": null, "golomb": {"offset": 4096, "lvl": 1, "hash_shift": 39, )"
            R"("size": 4096, "golomb_limit": 8388608, "nr_items": 3000, "nr_exts": 2})"
            R"("golomb": [{"lvl": 3, "limit": "0x800000", "shift": 39, "nr": 3000, "size": 4096, )"
            R"("bytes": 1.37, "nr_exts": 2, "exts": [[5, 1], [9, 1]]}, )"
            R"({"error": "invalid golomb sb size: has 1, but 30 needed"}],)");
}

TEST(FilterRecord, RefusesDamage) {
  const std::vector<uint8_t> item = BytesOfHex(kItem);
  lsm_filter_records records;
  EXPECT_EQ(lsm_filter_records_from_bytes(std::span(item).first(29), records),
            "invalid golomb sb size: has 29, but 30 needed");
  EXPECT_NE(lsm_filter_records_from_bytes(BytesOfHex(std::string(kItem) + kItem), records), "");

  const struct {
    size_t at;
    uint8_t byte;
    const char* fault;
  } cases[] = {{0, 10, "invalid golomb ctree level 10 (must be 0-10)"},
               {1, 64, "filter"},     // The shift.
               {8, 0x20, "filter"},   // More bytes than pages,
               {8, 0x0F, "filter"},   // fewer,
               {9, 0x01, "filter"},   // and no whole words.
               {14, 1, "filter"},     // The limit.
               {24, 0x10, "filter"},  // More values than bytes.
               {26, 0xFF, "has 24, but 51338280984 needed"},
               {30, 0xFF, "filter"},  // A page that has no offset.
               {41, 0, "filter"},     // An empty extent.
               {49, 5, "filter"}};    // The same page again.
  for (const auto& [at, byte, fault] : cases) {
    std::vector<uint8_t> damaged = item;
    damaged[at] = byte;
    EXPECT_THAT(lsm_filter_records_from_bytes(damaged, records), testing::HasSubstr(fault)) << at;
  }
}

}  // namespace
