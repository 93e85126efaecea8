#include "libvornik/archive/format/slice_record.h"

#include <gtest/gtest.h>

#include "libvornik/base/hex.h"

namespace {

TEST(SliceRecord, HasTheDocumentedLayout) {
  const ar_slice slice{.base_id = 0x31,
                       .uuid = {0xaa, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xbb},
                       .type = AR_SLICE_DIFFERENTIAL,
                       .user_type = 0x85,
                       .features = 0x52,
                       .ctime = 0x40,
                       .ftime = 0x56,
                       .unfinished = true,
                       .user_size = 0x16,
                       .compr_size = 0x24,
                       .data_size = 0x32,
                       .last_segment_id = 0x64,
                       .items_added = 0x72,
                       .items_changed = 0x76,
                       .items_removed = 0x80};
  std::array<uint8_t, AR_SLICE_DISK_SIZE> bytes;
  bytes.fill(0xff);
  ar_slice_to_disk(slice, bytes);
  EXPECT_EQ(hex_encode(bytes),
            "aa0000000000000000000000000000bb"
            "000000000000001600000000000000240000000000000032"
            "000000000000004000000031000000520000000000000056"
            "0000000000000064000000720000007600000080"
            "0385000080" +
                std::string(2UL * 43, '0'));

  ar_slice back;
  ar_slice_from_disk(bytes, &back);
  EXPECT_EQ(back, slice);
  bytes[88] = 0x40;
  ar_slice_from_disk(bytes, &back);
  EXPECT_TRUE(back.deleted && !back.unfinished);
}

}  // namespace
