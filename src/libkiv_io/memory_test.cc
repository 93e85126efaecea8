#include "libkiv_io/memory.h"

#include <gmock/gmock.h>

namespace {

TEST(Memory, CountsForEachPlaceAndInTotal) {
  const kiv_malloc_totals before = kiv_malloc_stats();
  kiv_malloc_item& site = KIV_MALLOC_SITE;
  kiv_malloc_ptr<char> text(__kiv_asprintf(site, "%0300d", 7));
  kiv_malloc_ptr<char> cut(__kiv_strndup(site, "abcdef", 3));
  EXPECT_EQ(site.bytes, 305);
  text.reset(static_cast<char*>(kiv_realloc(text.release(), 1000)));
  __kiv_alloc_account(cut.get(), 96);
  EXPECT_EQ(text.get(), std::string(299, '0') + "7");
  EXPECT_STREQ(cut.get(), "abc");
  EXPECT_EQ(site.bytes, 100);
  EXPECT_EQ(kiv_malloc_stats().bytes - before.bytes, 1100);
  EXPECT_EQ(kiv_malloc_stats().chunks - before.chunks, 2);
  text.reset();
  cut.reset();
  EXPECT_EQ(kiv_malloc_stats().bytes, before.bytes);

  std::vector<std::string> places;
  kiv_malloc_for_each_item([&](const kiv_malloc_item& item) {
    places.push_back(kiv_malloc_ptr<char>(kiv_strdup(item.location)).get());
  });
  EXPECT_THAT(places, testing::Contains(testing::MatchesRegex("libkiv_io/memory_test.cc:[0-9]+")));
}

TEST(Memory, AZeroedBlockKeepsNothingOfAnEarlierOne) {
  __kiv_free(__kiv_asprintf(KIV_MALLOC_SITE, "%099d", 7));
  const kiv_malloc_ptr<char> block(static_cast<char*>(__kiv_zmalloc(KIV_MALLOC_SITE, 100)));
  EXPECT_EQ(std::string(block.get(), 100), std::string(100, '\0'));
}

TEST(MemoryDeathTest, ExhaustionIsFatal) {
  EXPECT_DEATH(kiv_malloc(SIZE_MAX - 4), "no memory for .* at libkiv_io/memory_test.cc");
}

// Such as a plugin's, whose texts and static objects go with it.
TEST(Memory, TheRecordOfAPlaceOutlivesItsCode) {
  std::string text = "plugin.cc:1";
  const kiv_malloc_item& site = *new kiv_malloc_item(text.c_str());
  text.front() = 'x';
  EXPECT_STREQ(site.location, "plugin.cc:1");
}

}  // namespace
