#include "libvornik/archive/session/reports.h"

#include <cstdlib>

#include "libkiv_io/format.h"
#include "libkiv_io/testing/captured_log.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/testing/content.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

CO_TEST(Reports, TheDescriptionTellsModeLimitsAndFlags) {
  TestStorage storage;
  TestArchive ar(storage);
  EXPECT_THAT(archive_describe(ar),
              MatchesRegex("mode=append reopen=0:0 commit=0/0 size=0/0 uuid=[0-9a-f]{32} "
                           "type=\\(null\\) features=---au----"));
  ASSERT_EQ(archive_set_meta(ar, AR_META_TYPE, "files"), 0);
  archive_set_dedup(ar, true);
  archive_set_split_size(ar, 3 << 20);
  archive_set_read_rate_limit(ar, 5 << 20);
  ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  EXPECT_THAT(archive_describe(ar),
              MatchesRegex(".* size=16384:1:0/16384 split=3MB rd=5120KB uuid=[0-9a-f]{32} "
                           "type=files features=d--au----"));
}

CO_TEST(Reports, TheUsageAccountsForEveryByteOfTheFile) {
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"item", Text(3 << 20)}});
  ar.Reopen(AR_MODE_READONLY);
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  EXPECT_EQ(usage.total, storage.Files()[ar.name].size());
  EXPECT_EQ(usage.user, 3 << 20);
  EXPECT_LT(usage.data, 1 << 20);

  const CapturedLog log;
  EXPECT_EQ(check_space_usage(ar, usage.total), 0);
  EXPECT_EQ(check_space_usage(ar, usage.total + 4096), AR_ERR_INVALID_PARAMS);
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("space usage mismatch (-4096 bytes)")));
}

// On object storage, data begins 1 EiB behind the metadata.
CO_TEST(Reports, TheSizeLeavesOutWhatNoPageWillEverUse) {
  for (const Storage kind : {Storage::kFolder, Storage::kObjects}) {
    SCOPED_TRACE(kind);
    const TestStorage storage(kind);
    TestArchive ar(storage);
    EXPECT_EQ(archive_get_size(ar), 0);
    BackUp(ar, {{"item", Noise(3 << 20)}});
    ar.Reopen(AR_MODE_READONLY);
    size_t stored = 0;
    for (const auto& [name, bytes] : storage.Files()) stored += bytes.size();
    EXPECT_EQ(archive_get_size(ar) - archive_get_deallocated_space(ar), stored);
    EXPECT_THAT(archive_describe(ar), HasSubstr(kiv_format(" size=0/%zu", archive_get_size(ar))));
  }
}

CO_TEST(Reports, TheMaskSelectsTheStatisticsAndAReaderHasFewer) {
  TestStorage storage;
  TestArchive ar(storage);
  const auto logged = [&](const std::function<void()>& dump) {
    const CapturedLog log;
    dump();
    return log.Lines();
  };
  const auto dump = [&] { archive_stats_dump(0, ar, AR_STATS_COMMITS | AR_STATS_SEGMENTS); };
  EXPECT_THAT(logged([&] { archive_state_dump(0, ar); }), ElementsAre());
  BackUp(ar, {{"item", Noise(100'000)}});
  EXPECT_THAT(logged(dump),
              ElementsAre(HasSubstr("commits: 1 times"), HasSubstr("segments: own=1 shared=0")));
  EXPECT_THAT(logged([&] { archive_state_dump(0, ar); }), Contains(HasSubstr("slices=1 user=0MB")));
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_THAT(logged(dump), ElementsAre());
}

CO_TEST(Reports, TheEnvironmentSelectsTheStatisticsOfTheClose) {
  const int usual_level = __kiv_log_level;
  kiv_set_log_level(KIV_LOG_INFO);
  const std::pair<const char*, std::string> cases[] = {
      {"0", ""}, {"0x24", "CS"}, {"010", "W"}, {"12", "CW"}, {nullptr, "CWS"}};
  for (const auto& [mask, expected] : cases) {
    TestStorage storage;
    TestArchive ar(storage);
    BackUp(ar, {{"item", "bytes"}});
    mask ? setenv("AR_STATS_DUMP", mask, 1) : unsetenv("AR_STATS_DUMP");
    const CapturedLog log;
    ASSERT_EQ(ar.Close(), 0);
    std::string seen;
    for (const std::string& line : log.Lines()) {
      if (line.find(": commits: ") != line.npos) seen += 'C';
      if (line.find(": wait stats: ") != line.npos) seen += 'W';
      if (line.find(": segments: own=") != line.npos) seen += 'S';
    }
    EXPECT_EQ(seen, expected);
  }
  kiv_set_log_level(usual_level);
}

}  // namespace
