#include "libvornik/archive/format/header.h"

#include <gmock/gmock.h>

namespace {

using bytes = std::vector<uint8_t>;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

TEST(HeaderFormat, EveryByteOfAFieldComesBackAndNoOther) {
  bytes stored(AR_HDR_FIXED_SIZE);
  for (size_t i = 0; i < stored.size(); ++i) stored[i] = i % 251 + 1;
  const ar_hdr_fixed fixed = hdr_fixed_from_disk(stored);
  bytes again(AR_HDR_FIXED_SIZE, 0xEE);
  hdr_fixed_to_disk(fixed, again);

  std::copy_n("ARCH", 4, stored.begin());
  stored[14] = stored[15] = 0;
  std::fill(stored.begin() + 583, stored.end(), 0);
  EXPECT_EQ(again, stored);
  EXPECT_EQ(fixed.version, 0x090A);
  EXPECT_EQ(fixed.position.commit_seq, 0x7E7F808182838485u);
  EXPECT_EQ(fixed.settings.reuse_delay, 0x3E3F4041u);

  stored[8] = 0;
  stored[9] = 1;
  EXPECT_NE(hdr_fixed_from_disk(stored).space.split_size, 0u);
  EXPECT_EQ(hdr_fixed_from_disk(stored).sizes.compr, 0u);
}

TEST(HeaderFormat, AVersionStoresOnlyItsOwnItems) {
  const bytes content = {1, 2, 3, 4, 5};
  ar_hdr_items items;
  items.fill(content);
  for (const auto& [version, count] : {std::pair<uint16_t, int>(6, 13), {7, 14}, {8, 19}}) {
    bytes stream = hdr_join({.version = version}, items);
    EXPECT_EQ(stream.size(), AR_HDR_FIXED_SIZE + count * 12);
    stream.resize(4088);
    ASSERT_EQ(hdr_verify(1, stream, 0), 0);
    ar_hdr_items found;
    ASSERT_EQ(hdr_split_var_part(1, found, stream), 0);
    EXPECT_EQ(found[AR_HDR_NOTARY_MAP].empty(), version < 7);
    EXPECT_EQ(found[AR_HDR_HISTORY].empty(), version < 8);
    EXPECT_THAT(found[AR_HDR_VOLUMES], ElementsAreArray(content));
  }
}

TEST(HeaderFormat, DamagedFramingIsAnError) {
  const struct {
    size_t offset;
    bytes patch;
    int verify, split;
  } cases[] = {
      {0, {'a'}, AR_ERR_CORRUPTED, 0},
      {4, {0, 0, 0x10, 0}, AR_ERR_CORRUPTED, 0},
      {4, {0, 0, 3, 0xFF}, 0, AR_ERR_CORRUPTED},
      {4, {0, 0, 4, 75}, 0, AR_ERR_CORRUPTED},  // The last length lacks a byte.
      {9, {9}, AR_ERR_VERSION, 0},
      {1024, {0xFF, 0xFF, 0xFF, 0xFD}, 0, AR_ERR_CORRUPTED},  // Wraps in 32 bits.
  };
  for (const auto& c : cases) {
    bytes stream = hdr_join({}, {});
    std::copy(c.patch.begin(), c.patch.end(), stream.begin() + c.offset);
    ar_hdr_items items;
    EXPECT_EQ(hdr_verify(1, stream, 0), c.verify) << c.offset;
    EXPECT_EQ(hdr_split_var_part(1, items, stream), c.split) << c.offset;
  }
}

TEST(HeaderFormat, MetadataEndsAtAStringWithoutItsZero) {
  EXPECT_EQ(meta2bq({}), bytes(19));
  EXPECT_THAT(meta_decode(bytes{'a', 0, 0, 'b', 0, 'c'}), ElementsAre("a", "", "b"));
  EXPECT_EQ(meta_decode(bytes(30)).size(), 19u);
}

TEST(HeaderFormat, DaysWithoutACommitGetTheSizeOfTheNext) {
  constexpr uint64_t kDay = 86'400'000;
  murel_history history = murel_history_create(10 * kDay, 1);
  murel2bq(history, 10 * kDay + 5, 2);
  murel2bq(history, 13 * kDay, 3);
  murel_history stored;
  ASSERT_EQ(murel_history_parse(1, murel2bq(history, 12 * kDay, 4), stored), 0);
  EXPECT_EQ(stored.day, 13u);
  EXPECT_THAT(std::span(stored.sizes).first(5), ElementsAre(4, 3, 3, 2, 1));

  murel2bq(history, 413 * kDay, 5);
  EXPECT_THAT(history.sizes, Each(5));
  EXPECT_EQ(murel_history_parse(1, bytes(2920), stored), AR_ERR_CORRUPTED);
}

}  // namespace
