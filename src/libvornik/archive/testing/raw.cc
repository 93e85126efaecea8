#include "libvornik/archive/testing/raw.h"

#include <gtest/gtest.h>

#include "libkiv_io/format.h"
#include "libvornik/archive/session/reports.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/iterator.h"
#include "tests/support/temp_dir.h"

namespace {

// Behind the users and the public keys.
std::string raw_key(uint32_t number) { return kiv_format("raw %08u", number); }
std::string raw_value(uint32_t number) { return Noise(1000, number); }

void count_data(archive* ar, int64_t pages) {
  ar_hdr_sizes sizes = ar->slices->save_sizes();
  sizes.data += pages * AR_PAGE_SIZE;
  EXPECT_EQ(ar->slices->load_sizes(sizes), 0);
}

uint8_t* page_at(std::string& file, uint64_t offset) {
  return reinterpret_cast<uint8_t*>(&file.at(offset));
}

void put_pages(std::string& file, uint64_t offset, uint8_t type,
               const std::vector<uint8_t>& stream) {
  for (size_t at = 0; at < stream.size(); at += AR_PAGE_PAYLOAD_SIZE, offset += AR_PAGE_SIZE) {
    std::copy_n(&stream[at], AR_PAGE_PAYLOAD_SIZE, page_at(file, offset + AR_PAGE_HEADER_SIZE));
    ar_page_fill_header(page_at(file, offset), type);
  }
}

std::vector<uint8_t> get_pages(std::string& file, uint64_t offset, uint32_t length) {
  std::vector<uint8_t> stream;
  for (uint64_t at = offset; at < offset + length; at += AR_PAGE_SIZE) {
    const uint8_t* payload = page_at(file, at + AR_PAGE_HEADER_SIZE);
    stream.insert(stream.end(), payload, payload + AR_PAGE_PAYLOAD_SIZE);
  }
  return stream;
}

}  // namespace

ar_page_range WriteRawPages(archive* ar, uint32_t count) {
  const std::string bytes(size_t{count} * AR_PAGE_PAYLOAD_SIZE, 'r');
  pagevec pages(ar->io.get());
  EXPECT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, bytes.data(), bytes.size()), 0);
  ar_transaction transaction(ar);
  count_data(ar, count);
  EXPECT_EQ(transaction.finish(ar_space_alloc_and_write(ar, pages, false, AR_SPACE_DATA)), 0);
  const uint64_t start = pages[0]->offset / AR_PAGE_SIZE;
  return {start, start + count};
}

void FreeRawPages(archive* ar, ar_page_range range) {
  ar_transaction transaction(ar);
  count_data(ar, -static_cast<int64_t>(range.pages()));
  EXPECT_EQ(transaction.finish(ar_space_free(ar, range)), 0);
}

int AddRawEntries(archive* ar, uint32_t first, uint32_t count) {
  ar_transaction transaction(ar);
  int result = 0;
  for (uint32_t number = first; number < first + count && result == 0; ++number) {
    result = lsm_add(*ar->maps->keys, std::string_view(raw_key(number)),
                     std::string_view(raw_value(number)));
  }
  return transaction.finish(result);
}

int CountRawEntries(archive* ar) {
  lsm_iter iter(*ar->maps->keys);
  int count = 0;
  int found = lsm_lookup_ge(iter, std::string_view("raw"));
  for (; found > 0; found = lsm_lookup_next(iter), ++count) {
    if (iter.key.text() != raw_key(count) || iter.value.text() != raw_value(count))
      return AR_ERR_CORRUPTED;
  }
  return found < 0 ? found : count;
}

bool SpaceAddsUp(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return check_space_usage(ar, usage.total) == 0;
}

void ForgeLastCommit(const std::string& path, const std::function<void(ForgedCommit&)>& change) {
  std::string file = TestSupport::ReadFile(path);
  const ar_ci last =
      ar_ci_from_disk(get_pages(file, file.size() - AR_PAGE_SIZE, AR_PAGE_SIZE)).value();
  const ar_ci ci = ar_ci_from_disk(get_pages(file, last.commit_offs, AR_PAGE_SIZE)).value();
  const std::vector<uint8_t> stream = get_pages(file, ci.hdr_offs, ci.hdr_length);
  ar_hdr_items items;
  ASSERT_EQ(hdr_split_var_part(0, items, stream), 0);
  ForgedCommit forged{.fixed = hdr_fixed_from_disk(stream), .ci = ci};
  for (size_t i = 0; i < items.size(); ++i)
    forged.items[i].assign(items[i].begin(), items[i].end());

  change(forged);
  std::copy(forged.items.begin(), forged.items.end(), items.begin());
  std::vector<uint8_t> changed = hdr_join(forged.fixed, items);
  ASSERT_LE(changed.size(), stream.size());
  changed.resize(stream.size());
  put_pages(file, ci.hdr_offs, AR_PAGE_HDR, changed);
  put_pages(file, ci.offs, AR_PAGE_CI, ar_ci_to_disk(forged.ci));
  if (last.is_checkpoint()) {
    forged.ci.offs = last.offs;
    ++forged.ci.ci_seq;
    put_pages(file, last.offs, AR_PAGE_CI, ar_ci_to_disk(forged.ci));
  }
  TestSupport::WriteFile(path, file);
}
