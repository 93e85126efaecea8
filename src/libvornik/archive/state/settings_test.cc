#include "libkiv_io/testing/captured_log.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/inspect.h"
#include "libvornik/testing/content.h"

namespace {

using testing::HasSubstr;

CO_TEST(Settings, AnArchiveTellsWhereItIsAndWhatIsOpenInIt) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  EXPECT_EQ(archive_get_dir(ar), storage.dir());
  EXPECT_EQ(archive_get_name(ar), ar.name);
  EXPECT_EQ(archive_get_path(ar), storage.Path(ar.name));
  EXPECT_EQ(archive_get_mode(ar), AR_MODE_REWRITE);
  EXPECT_EQ(archive_get_split_size(ar), UINT64_MAX);
  EXPECT_EQ(archive_get_bottleneck(ar), AR_BOTTLENECK_UNKNOWN);
  archive_set_split_size(ar, 3 << 20);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);

  ar_item* item = nullptr;
  ASSERT_EQ(archive_item_add(ar, "a", 7, &item), 0);
  uint64_t last_id = 0;
  {
    const OpenStream stream(item, OpenStream::kWrite, 3);
    ASSERT_EQ(stream.Write(0, "four"), 0);
    EXPECT_EQ(archive_stream_get_ar(stream), archive_item_get_ar(item));
    EXPECT_EQ(archive_item_get_type(archive_stream_get_item(stream)), 7);
    EXPECT_EQ(archive_stream_get_info(stream)->size, 4);
    EXPECT_TRUE(archive_item_is_dirty(item));
    last_id = archive_stream_get_info(stream)->data_id;
  }
  EXPECT_TRUE(archive_has_opened_items(ar));
  const CapturedLog log;
  archive_stat_dump(KIV_LOG_ERROR);
  EXPECT_THAT(log.Lines(), testing::Contains(HasSubstr("archives=1, items=1")));
  ASSERT_EQ(archive_item_close(item), 0);
  EXPECT_FALSE(archive_has_opened_items(ar));
  EXPECT_GT(archive_get_io_stats(ar)->syncs, 0);

  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_get_split_size(ar), 3 << 20);
  EXPECT_EQ(archive_get_last_item_id(ar), last_id);
}

CO_TEST(Settings, AMistypedCompressionLevelIsAnError) {
  const TestStorage storage;
  const TestArchive ar(storage);
  EXPECT_EQ(archive_set_compr_lvl(ar, archive_get_compr_from_str("hihg")), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_set_compr_lvl(ar, archive_get_compr_from_str("high")), 0);
}

CO_TEST(Settings, TheHashWindowIsStoredAndDecidesWhereAStreamIsCut) {
  const std::string bytes = Noise(2 << 20);
  const auto segments = [&](const TestArchive::Configure& set) {
    const TestStorage storage;
    TestArchive ar(storage);
    archive_set_dedup(ar, true);
    ar.Reopen(AR_MODE_APPEND);  // So that nothing else asks for the next commit.
    set(ar);
    ar.Reopen(AR_MODE_APPEND);
    EXPECT_EQ(archive_get_hash_alg(ar), 1);
    EXPECT_EQ(archive_get_chunking_alg(ar), 0);
    BackUp(ar, {{"a", bytes}});
    ar_slice slice;
    EXPECT_EQ(archive_slice_query(ar, 1, &slice), 0);
    return slice.last_segment_id;
  };
  // With one bit, every other step beyond the least size of 64 KiB is a cut.
  const uint64_t many = segments([](archive* ar) { archive_set_hash_bits(ar, 1); });
  EXPECT_GT(many, 20);
  EXPECT_LT(segments([](archive* ar) { archive_set_hash_bits(ar, 16); }), 6);
  EXPECT_LT(segments([](archive* ar) {
              archive_set_hash_bits(ar, 1);
              archive_set_hash_window_step(ar, 128 << 10);
              archive_set_hash_window_width(ar, 16);
            }),
            many / 2 + 4);
  EXPECT_EQ(segments([](archive* ar) { archive_set_chunking_alg(ar, 1); }),
            segments([](archive*) {}));
}

CO_TEST(Settings, WithoutAutocommitNothingIsCommittedUnasked) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, [](archive* each) {
    archive_set_autocommit(each, false);
    archive_io_set_direct(each, false);
    archive_set_autocommit_params(each, 4096, 1, 0);
  });
  ASSERT_EQ(archive_commit(ar), 0);
  WriteRawPages(ar, 10);
  kiv_co_sleep(100);
  EXPECT_EQ(archive_get_commit_seq(ar), 0);

  archive_set_write_rate_percent(ar, 90);
  EXPECT_THAT(archive_describe(ar), testing::ContainsRegex(" wr=90% .* features=----u-b--"));
  archive_set_write_rate_limit(ar, 100 << 20);
  EXPECT_THAT(archive_describe(ar), HasSubstr(" wr=102400KB "));
}

CO_TEST(Settings, IgnoringThePagesChecksumsNeverGivesWrongBytes) {
  const TestStorage storage;
  TestArchive ar(storage);
  const std::string bytes = Noise(20'000);
  BackUp(ar, {{"a", bytes}});
  ASSERT_EQ(ar.Close(), 0);
  std::string file = storage.Files()[ar.name];
  const size_t in_data = file.find(bytes.substr(10'000, 8));
  const auto read = [&](bool ignore) {
    TestSupport::WriteFile(storage.Path(ar.name), file);
    ar.Reopen(AR_MODE_READONLY);
    archive_io_set_ignore_crc_errors(ar, ignore);
    std::string got;
    const int result = Get(ar, "a", 1, &got);
    EXPECT_TRUE(result != 0 || got == bytes);
    return result;
  };
  file.at(in_data / 4096 * 4096 + 4) ^= 7;  // In the checksum. One bit would be put right.
  EXPECT_EQ(read(false), AR_ERR_CORRUPTED);
  EXPECT_EQ(read(true), 0);
  file.at(in_data) ^= 7;
  EXPECT_EQ(read(true), AR_ERR_CORRUPTED);
}

TEST(Settings, TheLevelsOfCompressionHaveNames) {
  EXPECT_EQ(archive_get_compr_from_str("low"), AR_COMPR_LOW);
  EXPECT_STREQ(archive_get_compr_str(AR_COMPR_HIGH), "high");
  EXPECT_EQ(archive_get_compr_str(archive_get_compr_from_str("None")), nullptr);
}

}  // namespace
