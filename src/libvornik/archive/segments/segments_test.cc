#include "libvornik/archive/segments/segments.h"

#include <csignal>

#include "libvornik/archive/segments/reader.h"
#include "libvornik/archive/segments/references.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/encryption.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/testing/content.h"
#include "tests/support/full_disk.h"

namespace {

constexpr std::size_t kMiB = 1 << 20;

ar_space_usage Usage(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return usage;
}

// Counts references and sizes anew from the maps, after a commit, and gives the segments.
std::map<uint64_t, segment_info> Audit(archive* ar) {
  EXPECT_EQ(archive_commit(ar), 0);
  std::map<uint64_t, segment_info> segments;
  ar_space_usage counted;
  lsm_iter entry(*ar->maps->segments);
  for (int found = lsm_lookup_ge(entry, {}); found > 0; found = lsm_lookup_next(entry)) {
    const auto info = segments[lsm_key2segment_id(entry.key)] = lsm_val2segment_info(entry.value);
    counted.data += uint64_t{info.pages} * AR_PAGE_SIZE;
  }
  std::map<uint64_t, uint32_t> extents;
  lsm_iter extent(*ar->maps->data);
  for (int found = lsm_lookup_ge(extent, {}); found > 0; found = lsm_lookup_next(extent)) {
    const dmap_ext_info place = lsm_val2dmap_ext_info(extent.value);
    if (place.segment_id == 0) continue;
    counted.user += lsm_key2dmap_ext(extent.key).length;
    if (++extents[place.segment_id] == 1 || place.position == DMAP_WHOLE) {
      counted.compressed += uint64_t{segments[place.segment_id].pages} * AR_PAGE_SIZE;
    }
  }
  for (const auto& [id, info] : segments) EXPECT_EQ(info.refs, extents[id]) << id;
  EXPECT_EQ(Usage(ar).data, counted.data);
  EXPECT_EQ(Usage(ar).user, counted.user);
  EXPECT_EQ(Usage(ar).compressed, counted.compressed);
  return segments;
}

CO_TEST(Segments, TheSameBytesAreStoredOnce) {
  const std::string bytes = Noise(64 * kMiB);
  TestStorage storage;
  TestArchive ar(storage);
  archive_set_dedup(ar, true);
  BackUp(ar, {{"first", bytes}});
  ar.Reopen(AR_MODE_APPEND);
  const uint64_t size = archive_get_size(ar);

  BackUp(ar, {{"second", bytes}}, AR_SLICE_INCREMENTAL);
  Audit(ar);
  EXPECT_LT(archive_get_size(ar), size + kMiB);
  EXPECT_EQ(Usage(ar).compressed, 2 * Usage(ar).data);
  ar.Reopen(AR_MODE_READONLY);
  std::string back;
  EXPECT_EQ(Get(ar, "second", AR_LATEST_SLICE, &back), 0);
  EXPECT_TRUE(back == bytes);
}

CO_TEST(Segments, TwinsOnTheirWayTogetherBecomeOneThatGoesWithItsLastExtent) {
  const std::string bytes = Text(3 * kMiB);
  TestStorage storage;
  TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  archive_set_dedup(ar, true);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  std::vector<kiv_co_ref> writers;
  for (const char* name : {"a", "b", "c"}) {
    writers.push_back(spawn([&, name] { EXPECT_EQ(Put(ar, name, bytes), 0); }));
  }
  for (const kiv_co_ref& writer : writers) kiv_co_join(writer);
  // Its segments are still in memory, and its extents about to move.
  ASSERT_EQ(archive_item_del(ar, "c", false), 0);
  for (const auto& [id, info] : Audit(ar)) EXPECT_EQ(info.refs, 2);

  ASSERT_EQ(archive_item_del(ar, "a", false), 0);
  EXPECT_TRUE(Shown(ar) == (Contents{{"b", bytes}}));
  ASSERT_EQ(archive_item_del(ar, "b", false), 0);
  EXPECT_TRUE(Audit(ar).empty());
  EXPECT_EQ(lsm_non_empty(*ar->maps->dedup), 0);
}

CO_TEST(Segments, ATwinThatHasGoneSinceTheHintIsStoredAgain) {
  const std::string bytes = Text(kMiB);
  TestStorage storage;
  TestArchive ar(storage);
  archive_set_dedup(ar, true);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  ASSERT_EQ(Put(ar, "twin", bytes), 0);
  ASSERT_EQ(Put(ar, "small", "so that no stream was taken last"), 0);
  ASSERT_EQ(archive_commit(ar), 0);

  // Below 8 MiB an open stream keeps its segments, which are hashed meanwhile.
  ar_item* item = nullptr;
  ar_stream* stream = nullptr;
  ASSERT_EQ(archive_item_add(ar, "late", 0, &item), 0);
  ASSERT_EQ(archive_item_get_write_stream(item, 0, &stream), 0);
  EXPECT_EQ(archive_stream_write(stream, 0, bytes.data(), bytes.size(), 0), 0);
  do {
    kiv_co_sleep(5);
  } while (ar->statistics->compression.nesting != 0);
  EXPECT_EQ(archive_item_del(ar, "twin", false), 0);
  EXPECT_EQ(archive_stream_close(stream), 0);
  EXPECT_EQ(archive_item_complete(item), 0);
  EXPECT_EQ(archive_item_close(item), 0);

  Audit(ar);
  EXPECT_EQ(ar->segments->stats().deduplicated, 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar)["late"] == bytes);
}

CO_TEST(Segments, SmallItemsShareThem) {
  struct {
    std::size_t size;
    bool changing_levels;
    std::size_t segments;
  } const cases[] = {{10 << 10, false, 40}, {1, false, 4}, {17, true, 10}};
  for (const auto& [size, changing_levels, segments] : cases) {
    TestStorage storage;
    TestArchive ar(storage);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
    Contents contents;
    for (int i = 0; i < 1000; ++i) {
      const std::string& bytes = contents[std::to_string(i)] = Noise(size, i);
      ASSERT_EQ(Put(ar, std::to_string(i), bytes, changing_levels ? i / 100 % 4 : 0), 0);
    }
    EXPECT_TRUE(Shown(ar) == contents) << "some from memory";
    EXPECT_EQ(Audit(ar).size(), segments);
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) == contents);
  }
}

CO_TEST(Segments, ADifferentialsCopiesAreCounted) {
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"large", Noise(kMiB)}, {"small", "1"}, {"untouched", "2"}});
  BackUp(ar, {{"large", "3"}, {"small", "4"}}, AR_SLICE_INCREMENTAL);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_DIFFERENTIAL), 0);
  Audit(ar);
  EXPECT_EQ(Usage(ar).user, 2 * (kMiB + 1) + 3);
}

CO_TEST(Segments, ReadersSideBySideShareOnePayload) {
  const std::string bytes = Text(100'000);
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, {{"item", bytes}});
  const segment_info info = Audit(ar).at(1);
  ar.Reopen(AR_MODE_READONLY);

  std::array<std::array<uint8_t, 10>, 3> pieces;
  ar_read_job first(ar, info, {1, 0, pieces[0]});
  ar_read_job second(ar, info, {1, 99'990, pieces[1]});
  ar_read_job beyond(ar, info, {1, 99'991, pieces[2]});
  const kiv_co_ref other = spawn([&] { EXPECT_EQ(ar_segment_read(&second), 0); });
  EXPECT_EQ(ar_segment_read(&first), 0);
  kiv_co_join(other);
  EXPECT_EQ(first.payload, second.payload);
  EXPECT_EQ(std::string(pieces[1].begin(), pieces[1].end()), bytes.substr(99'990));
  EXPECT_EQ(ar_segment_read(&beyond), AR_ERR_CORRUPTED);

  ar_payload_ref fresh;
  ASSERT_EQ(ar_segment_read_raw(ar, 1, info, &fresh), 0);
  EXPECT_NE(fresh, first.payload);
  EXPECT_TRUE(std::ranges::equal(fresh->bytes(), first.payload->bytes()));
  EXPECT_EQ(ar_segment_read_raw(ar, 2, info, &fresh), AR_ERR_CORRUPTED);
}

CO_TEST(Segments, ADamagedPageIsAnErrorAndNeverWrongBytes) {
  constexpr int kZeros = -1;
  // Pages of the first segment, and what replaces them: pages of the second.
  const struct {
    int page, count, from;
  } damages[] = {{0, 1, kZeros}, {7, 1, kZeros}, {0, 1, 0}, {0, 1, 3},
                 {7, 1, 7},      {24, 1, 24},    {0, 25, 0}};
  const auto open_key = [](archive* ar) {
    archive_encr_set_engine(ar, get_openssl_engine());
    if (archive_encr_get_alg(ar) != AR_ENCR_NONE) archive_encr_use_passwd(ar, "", "", true);
  };
  for (const uint8_t alg : {AR_ENCR_NONE, AR_ENCR_AES_256_CBC}) {
    const Contents contents = {{"damaged", Noise(100'000, 1)}, {"whole", Noise(100'000, 2)}};
    TestStorage storage;
    TestArchive ar(storage);
    open_key(ar);
    archive_set_pbkdf2_iter_log2(10);
    ASSERT_EQ(archive_encr_set_alg(ar, alg), 0);
    archive_encr_set_passwd(ar, "", "");
    BackUp(ar, contents);
    const auto segments = Audit(ar);
    ASSERT_EQ(ar.Close(), 0);
    const std::string path = storage.Path(ar.name);
    const std::string whole = TestSupport::ReadFile(path);

    for (const auto& [page, count, from] : damages) {
      SCOPED_TRACE(testing::Message() << +alg << ": " << page << " " << count << " " << from);
      const std::size_t size = std::size_t{AR_PAGE_SIZE} * count;
      std::string file = whole;
      file.replace((segments.at(1).first_page + page) * AR_PAGE_SIZE, size,
                   from == kZeros
                       ? std::string(size, '\0')
                       : whole.substr((segments.at(2).first_page + from) * AR_PAGE_SIZE, size));
      TestSupport::WriteFile(path, file);
      ar.Reopen(AR_MODE_READONLY);
      open_key(ar);
      Contents expected = contents;
      expected["damaged"] = ar_strerror(AR_ERR_CORRUPTED);
      EXPECT_TRUE(Shown(ar) == expected);
      EXPECT_TRUE(Shown(ar) == expected) << "from the cache";
    }
  }
}

CO_TEST(Segments, AFullDiskFailsEverythingAndSparesTheLastCommit) {
  std::signal(SIGXFSZ, SIG_IGN);
  const Contents committed = {{"large", Noise(kMiB)}, {"small", "bytes"}};
  for (const uint32_t mode : {AR_MODE_APPEND, AR_MODE_REWRITE}) {
    TestStorage storage;
    TestArchive ar(storage, mode | AR_OPEN_CREATE);
    BackUp(ar, committed);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
    {
      const TestSupport::FullDisk disk(6 * kMiB + 1000);
      EXPECT_EQ(Put(ar, "waits in its slot", "bytes"), 0);
      const int failure = Put(ar, "too large", Noise(64 * kMiB, 2));
      EXPECT_TRUE(ar_error_is_io(failure)) << failure;
      EXPECT_EQ(archive_slice_finish(ar), failure);
      EXPECT_EQ(archive_commit(ar), failure);
      EXPECT_EQ(ar.Close(), failure);
    }
    ar.Reopen(mode);
    EXPECT_TRUE(Shown(ar) == committed);
    BackUp(ar, {{"later", Noise(kMiB, 3)}}, AR_SLICE_INCREMENTAL);
    Audit(ar);
  }
}

}  // namespace
