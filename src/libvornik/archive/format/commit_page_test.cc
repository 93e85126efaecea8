#include "libvornik/archive/format/commit_page.h"

#include <gmock/gmock.h>

namespace {

ar_ci checkpoint() {
  return {.version = 8,
          .flags = 1,
          .uuid = {1, 2},
          .session = {3, 4},
          .commit_seq = 5,
          .reuse_seq = 6,
          .ci_seq = 7,
          .offs = 0x9000,
          .commit_offs = 0x5000,
          .prev_offs = 0x7000,
          .first_offs = 0x2000,
          .hdr_offs = 0x3000,
          .hdr_length = 0x2000,
          .volumes = {{0, 0}, {2, 0x8000}}};
}

TEST(CommitPage, ComesBackOnlyWithBothMarks) {
  std::vector<uint8_t> payload = ar_ci_to_disk(checkpoint());
  EXPECT_EQ(ar_ci_from_disk(payload), checkpoint());
  EXPECT_THAT(std::span(payload).first(16),
              testing::ElementsAre('C', 'I', 'N', 'F', 0, 8, 0, 2, 0, 0, 0, 1, 0, 0, 0x20, 0));

  payload[6] = 2;  // More volumes than fit.
  EXPECT_EQ(ar_ci_from_disk(payload), std::nullopt);
  payload[6] = 0;
  payload.back() = 0;  // A torn page, padded with zeros.
  EXPECT_TRUE(ar_ci_is_marked(payload));
  EXPECT_EQ(ar_ci_from_disk(payload), std::nullopt);
}

TEST(CommitPage, KnowsWhereItLies) {
  EXPECT_TRUE(ar_ci_lies_at(checkpoint(), 2, 0x1000));
  EXPECT_FALSE(ar_ci_lies_at(checkpoint(), 2, 0x9000));
  EXPECT_FALSE(ar_ci_lies_at(checkpoint(), 1, 0x1000));
  EXPECT_FALSE(ar_ci_lies_at(checkpoint(), 0, 0x1000));
}

}  // namespace
