#include "libvornik/pages/format.h"

#include <gmock/gmock.h>

#include <array>
#include <numeric>

#include "libkiv_io/checksum.h"
#include "libkiv_io/testing/captured_log.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"

namespace {

using Page = std::array<uint8_t, AR_PAGE_SIZE>;

Page Stamped() {
  Page page;
  std::iota(page.begin(), page.end(), 0);
  ar_page_fill_header(page.data(), AR_PAGE_GOLOMB);
  return page;
}

int Verify(Page& page) { return ar_page_verify(page.data(), page.size(), 8192, true); }

TEST(PageFormat, TheHeaderHasMagicTypeAndTheSumOfThePageWithoutIt) {
  Page page = Stamped();
  EXPECT_EQ(Verify(page), 0);
  EXPECT_EQ(load_be32(&page[0]), 0x41'05'00'00u);
  const uint32_t stored = load_be32(&page[4]);
  store_be32(&page[4], 0);
  EXPECT_EQ(kiv_crc32(page.data(), page.size()), stored);
}

TEST(PageFormat, OneFlippedBitIsRepairedAndTwoAreLeftAlone) {
  const Page good = Stamped();
  for (size_t bit = 3 * 8; bit < AR_PAGE_SIZE * 8; bit += bit < 80 || bit > 32'700 ? 1 : 61) {
    Page page = good;
    page[bit / 8] ^= 1 << bit % 8;
    Page twice = page;
    ASSERT_EQ(Verify(page), 1) << bit;
    ASSERT_EQ(page, good) << bit;

    twice[2000] ^= bit / 8 == 2000 ? 0x81 : 1;
    page = twice;
    ASSERT_EQ(Verify(page), AR_ERR_CORRUPTED) << bit;
    ASSERT_EQ(page, twice) << bit;
  }
}

TEST(PageFormat, TheRepairNamesItsByte) {
  const CapturedLog log;
  Page page = Stamped();
  page[0x123] ^= 1 << 5;
  EXPECT_EQ(ar_page_verify(page.data(), page.size(), 0, false), 0);
  EXPECT_EQ(Verify(page), 1);
  EXPECT_THAT(log.Lines(), testing::ElementsAre("pg at 8192 fix 0->1 bit 5 in byte #123"));
}

TEST(PageFormat, TellsWhatIsWrong) {
  const auto changed = [](size_t at, uint8_t value, bool summed) {
    Page page = Stamped();
    page[at] = value;
    if (summed) store_be32(&page[4], get_page_crc(page.data()).computed);
    return page;
  };
  std::pair<Page, const char*> cases[] = {{Page{}, "Hole"},
                                          {changed(0, 0, true), "Wrong magic"},
                                          {changed(15, 0, false), "CRC mismatch"},
                                          {changed(2, 1, true), "Order mismatch"},
                                          {changed(1, AR_PAGE_NONE, true), "OK"}};
  for (auto& [page, status] : cases) {
    EXPECT_STREQ(get_page_crc(page.data()).status, status);
    EXPECT_EQ(Verify(page), AR_ERR_CORRUPTED) << status;
  }
}

}  // namespace
