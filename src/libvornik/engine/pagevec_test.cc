#include "libvornik/engine/pagevec.h"

#include <numeric>

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"

namespace {

std::vector<uint8_t> Counting(size_t length) {
  std::vector<uint8_t> bytes(length);
  std::iota(bytes.begin(), bytes.end(), 1);
  return bytes;
}

CO_TEST(Pagevec, AStreamComesBackPaddedWithZeros) {
  TempEngine io;
  for (const auto& [length, pages] : {std::pair(600'000u, 147u), {4089, 2}, {4088, 1}, {0, 0}}) {
    std::vector<uint8_t> bytes = Counting(length);
    bufqueue queue;
    bufqueue_put_copy(queue, bytes.data(), length);
    bufqueue_put_copy(queue, "rest", 4);
    pagevec filled(&io), copy(&io), clone;
    ASSERT_EQ(pagevec_from_bufqueue(&filled, AR_PAGE_HDR, queue, length), 0);
    EXPECT_EQ(bufqueue_get_size(queue), 4u);
    ASSERT_EQ(pagevec_copy(&copy, &filled), 0);
    pagevec_clone(&clone, &copy);
    pagevec moved = std::move(clone);
    ASSERT_EQ(pagevec_write(&moved, 0, 0), 0);
    ASSERT_EQ(ar_io_write_sync(&io), 0);
    ar_io_forget_pages(&io);

    pagevec_fini(&moved);
    ASSERT_EQ(pagevec_read(&moved, 0, length, 0), 0);
    std::vector<uint8_t> read;
    ASSERT_EQ(pagevec_to_buf(&moved, AR_PAGE_HDR, &read), 0);
    bytes.resize(size_t{pages} * AR_PAGE_PAYLOAD_SIZE);
    EXPECT_EQ(read, bytes);
  }
  EXPECT_EQ(io.cache->nr_locked, 0u);
}

CO_TEST(Pagevec, CopiesOutOnlyWhatIsThereAndOfItsType) {
  TempEngine io;
  const std::vector<uint8_t> bytes = Counting(3 * AR_PAGE_PAYLOAD_SIZE);
  pagevec pages(&io);
  ASSERT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, bytes.data(), bytes.size()), 0);
  std::vector<uint8_t> part(100);
  for (const uint32_t skip : {0, 4088, 8170}) {
    ASSERT_EQ(pagevec_copy_to_buf(&pages, AR_PAGE_NONE, part.data(), skip, 100), 0);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), &bytes[skip])) << skip;
  }
  pages[0]->type = AR_PAGE_CI;
  EXPECT_EQ(pagevec_copy_to_buf(&pages, AR_PAGE_DATA, part.data(), 4088, 1), AR_ERR_CORRUPTED);

  ASSERT_EQ(pagevec_resize(&pages, 1), 0);
  const CapturedLog log;
  EXPECT_EQ(pagevec_copy_to_buf(&pages, AR_PAGE_NONE, part.data(), 4000, 100), AR_ERR_CORRUPTED);
  EXPECT_THAT(log.Lines(), testing::ElementsAre(testing::ContainsRegex(
                               "read 88 bytes from 1 pages .* still need 12/100")));
}

CO_TEST(Pagevec, ARawReadFetchesTheBytesThatAPageGaveUp) {
  struct Decoded : ar_page_attachment {
    Decoded() : ar_page_attachment(ar_attachment_kind::segment) {}
    uint64_t size() const override { return 1; }
  };
  TempEngine io;
  pagevec pages(&io);
  ASSERT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, "x", 1), 0);
  pages[0]->attachment = std::make_unique<Decoded>();
  ASSERT_EQ(pagevec_write(&pages, 0, 0), 0);
  pagevec_fini(&pages);
  ASSERT_EQ(ar_io_write_sync(&io), 0);

  ASSERT_EQ(pagevec_read(&pages, 0, 1, 0), 0);
  EXPECT_EQ(pages[0]->data, nullptr);
  pagevec raw(&io);
  ASSERT_EQ(pagevec_read_raw(&raw, 0, 1, 0), 0);
  EXPECT_EQ(*ar_page_data(raw[0]), 'x');
}

}  // namespace
