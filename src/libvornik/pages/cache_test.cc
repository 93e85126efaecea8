// The cache with its pool and its file indexes.

#include "libvornik/pages/cache.h"

#include <gmock/gmock.h>

#include "libkiv_io/testing/captured_log.h"
#include "libvornik/error.h"

namespace {

struct Decoded : ar_page_attachment {
  explicit Decoded(uint64_t its_size)
      : ar_page_attachment(ar_attachment_kind::segment), bytes(its_size) {}
  uint64_t size() const override { return bytes; }
  uint64_t bytes;
};

// Its end is fatal unless everything is back.
class PageCache : public testing::Test {
 protected:
  PageCache() { ar_page_cache_init(cache_); }
  ~PageCache() override {
    ar_file_page_index_put(index_);
    ar_page_cache_free(cache_);
  }

  // As if it had been written.
  ar_page_ref Enter(uint64_t number, uint8_t type = AR_PAGE_LSM_LEAF) {
    ar_page* page = nullptr;
    EXPECT_EQ(ar_page_alloc(cache_, {&page, 1}), 0);
    page->offset = number * AR_PAGE_SIZE;
    page->type = type;
    ar_page_cache_io_start(index_, page, true);
    ar_page_cache_io_done(page);
    return ar_page_ref::adopt(page);
  }
  ar_page_ref Find(uint64_t number) { return ar_page_cache_lookup(index_, number * AR_PAGE_SIZE); }
  void Check(uint64_t seq, uint8_t archive, uint8_t session = 0) {
    index_ = ar_file_page_index_invalidate(index_, {{archive}, seq, {session}});
  }

  ar_page_cache* cache_ = new ar_page_cache;
  ar_file_page_index* index_ = ar_file_page_index_get_for_path(cache_, "disk", "/a");
};

TEST_F(PageCache, MapsInChunksAndUsesBuffersAgain) {
  std::array<ar_page*, 65> pages;
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(ar_page_alloc(cache_, pages), 0);
    EXPECT_EQ(cache_->pool.mapped_pages(), 128u);
    EXPECT_EQ(cache_->pool.free_pages(), 63u);
    for (ar_page* page : pages) ar_page_put(page);
  }
  EXPECT_FALSE(cache_->pool.reserve(size_t{1} << 50));
}

TEST_F(PageCache, AStreamOfDataPushesNeitherTreesNorHeldPagesOut) {
  cache_->size_limit = 100 * AR_PAGE_SIZE;
  for (int number = 0; number < 50; ++number) Enter(number);
  const ar_page_ref held = Enter(50, AR_PAGE_DATA);
  for (int number = 51; number < 2000; ++number) Enter(number, AR_PAGE_DATA);
  EXPECT_LE(cache_->lru_bytes, cache_->size_limit);
  for (int number : {0, 49, 50, 1999}) EXPECT_TRUE(Find(number)) << number;
  EXPECT_FALSE(Find(51));

  cache_->size_limit = 0;
  Find(0);
  EXPECT_EQ(cache_->nr_total, 1u);
}

TEST_F(PageCache, TheTreePageUsedLongestAgoGoesFirst) {
  cache_->size_limit = 100 * AR_PAGE_SIZE;
  for (int number = 0; number < 300; ++number) {
    Enter(number);
    ASSERT_TRUE(Find(0));
  }
  EXPECT_FALSE(Find(1));
}

TEST_F(PageCache, AttachmentsCountAndStandInForTheBytesOfDataAndLeaves) {
  Enter(0, AR_PAGE_DATA)->attachment = std::make_unique<Decoded>(1000);
  Enter(1, AR_PAGE_LSM_DIR)->attachment = std::make_unique<Decoded>(200);
  Enter(2, AR_PAGE_LSM_LEAF)->attachment = std::make_unique<Decoded>(30);
  EXPECT_EQ(cache_->lru_bytes, AR_PAGE_SIZE);
  EXPECT_EQ(cache_->priv_bytes, 1230u);
  EXPECT_EQ(Find(0)->data, nullptr);
  EXPECT_EQ(Find(2)->data, nullptr);
  EXPECT_TRUE(ar_page_attached<Decoded>(Find(0).get(), ar_attachment_kind::segment));
  EXPECT_FALSE(ar_page_attached<Decoded>(Find(0).get(), ar_attachment_kind::tree_node));

  ar_page_attached<Decoded>(Find(1).get(), ar_attachment_kind::segment)->bytes = cache_->size_limit;
  EXPECT_EQ(cache_->nr_total, 0u);
}

TEST_F(PageCache, WhatIsReplacedOrInvalidatedStaysOnlyForItsHolder) {
  const ar_page_ref old = Enter(5);
  const ar_page_ref replacement = Enter(5);
  EXPECT_EQ(Find(5), replacement);

  constexpr uint64_t kFar = uint64_t{1} << 48;
  for (uint64_t number : {uint64_t{4}, uint64_t{6}, uint64_t{7}, kFar}) Enter(number);
  EXPECT_EQ(ar_page_cache_invalidate_page_range(index_, 4 * AR_PAGE_SIZE + 1, 7 * AR_PAGE_SIZE),
            2u);
  EXPECT_EQ(ar_page_cache_invalidate_page_range(index_, 5 * AR_PAGE_SIZE, kFar * AR_PAGE_SIZE), 1u);
  EXPECT_TRUE(Find(4) && Find(kFar) && !Find(5));
  EXPECT_EQ(cache_->nr_total, 4u);
}

TEST_F(PageCache, ACheckKeepsOnlyWhatIsStillTrue) {
  Enter(0);
  Check(5, 'A');
  ar_page_set_error(Enter(1).get(), AR_ERR_IO);
  ar_file_page_index_checkpoint(index_, {{'A'}, 6});
  Check(6, 'A');
  EXPECT_TRUE(Find(0) && !Find(1));

  // Neither a later nor an older commit nor another writer's of the same number.
  for (const auto& [seq, session] : {std::pair(7, 0), {5, 0}, {5, 1}}) {
    Check(seq, 'A', session);
    EXPECT_FALSE(Find(0));
    EXPECT_EQ(index_->id, 1u);
    Enter(0);
  }

  Check(5, 'B', 1);
  EXPECT_FALSE(Find(0));
  EXPECT_EQ(index_->id, 2u);
}

TEST_F(PageCache, WhoComesBackWithAReplacedIndexGetsNoPageOfAnotherArchive) {
  Check(1, 'A');
  ar_file_page_index* sleeper = ar_file_page_index_get(index_);
  Check(1, 'B');
  Enter(0);
  sleeper = ar_file_page_index_invalidate(sleeper, {{'C'}, 1});
  EXPECT_FALSE(ar_page_cache_present(sleeper, 0));
  EXPECT_EQ(sleeper, ar_file_map_lookup(cache_, "disk", "/a"));

  Check(1, 'C');
  EXPECT_EQ(index_, sleeper);
  ar_file_page_index_put(sleeper);
}

TEST_F(PageCache, IdleIndexesKeepTheirPagesUntilThereAreTooMany) {
  Enter(0);
  ar_file_page_index_put(index_);
  for (size_t i = 0; i < ar_file_map::kLimit + 10; ++i) {
    ar_file_page_index_put(ar_file_page_index_get_for_path(cache_, "disk", std::to_string(i)));
  }
  EXPECT_EQ(cache_->file_map.by_path.size(), ar_file_map::kLimit + 1);
  index_ = ar_file_page_index_get_for_path(cache_, "disk", "/a");
  EXPECT_TRUE(Find(0));
}

TEST_F(PageCache, DumpsItsCounts) {
  cache_->size_limit = 32 << 20;
  const ar_page_ref held = Enter(0);
  for (int number = 1; number <= 256; ++number) Enter(number);
  const CapturedLog log;
  ar_page_cache_dump(0, cache_);
  EXPECT_THAT(log.Lines(),
              testing::ElementsAre(
                  "archive cache: size=32MB decommit_limit=0MB free_unused=yes",
                  "archive cache:  total (257/1MB) == active (256/1MB) + inactive (0/0MB) + "
                  "decommit (0/0MB) + locked (1/0MB) + priv (0MB) <= limit (32MB)",
                  "archive cache: locked (1/0MB) == user (1/0MB) + rd (0/0MB) + wr (0/0MB), "
                  "error (0/0MB)",
                  "archive cache: pool free (63/0MB) decommitted (0/0MB)",
                  "archive cache: page decommit not supported"));
}

}  // namespace
