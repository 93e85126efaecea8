#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/slice.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/filters.h"
#include "libvornik/trees/merge.h"

namespace {

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;
constexpr uint64_t kHuge = uint64_t{1} << 61;

struct Damage {
  const char* what;
  std::function<void(ForgedCommit&)> change;
  int result = AR_ERR_CORRUPTED;
};
#define DAMAGE(statement, ...)                                   \
  Damage {                                                       \
#statement, [](ForgedCommit & c) { statement; }, __VA_ARGS__ \
  }

// Makes an archive of two commits, and opens it for writing with each damage to the last.
void ExpectRefusals(Storage kind, const std::string& file, std::initializer_list<Damage> damages) {
  const TestStorage storage(kind);
  TestArchive ar(storage);
  ASSERT_EQ(archive_commit(ar), 0);
  archive_set_dedup(ar, true);
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(file);
  const std::string whole = TestSupport::ReadFile(path);
  for (const Damage& damage : damages) {
    ForgeLastCommit(path, damage.change);
    const auto files = storage.Files();
    ASSERT_EQ(ar.Open(storage, kCreate), damage.result) << damage.what;
    EXPECT_TRUE(storage.Files() == files) << damage.what;
    TestSupport::WriteFile(path, whole);
  }
  ForgeLastCommit(path, [](ForgedCommit&) {});
  EXPECT_EQ(ar.Open(storage, kCreate), 0);
}

CO_TEST(HeaderReader, AMadeUpHeaderIsRefusedAndNeverAStepBack) {
  ExpectRefusals(Storage::kFolder, TestArchive::kName,
                 {
                     DAMAGE(c.fixed.version = 9, AR_ERR_VERSION),
                     DAMAGE(c.fixed.version = 7),
                     DAMAGE(c.fixed.settings.features_ro = 0x40, AR_ERR_VERSION),
                     DAMAGE(c.fixed.settings.features_rw = 0x40, AR_ERR_VERSION),
                     DAMAGE(c.fixed.settings.features |= AR_FEATURE_OBJECT_STORAGE),
                     DAMAGE(c.fixed.settings.compr_lvl = 4),
                     DAMAGE(c.fixed.settings.dedup = 2),
                     DAMAGE(c.fixed.settings.hash_alg = 2),
                     DAMAGE(c.fixed.keys.alg = 8),
                     DAMAGE(++c.fixed.position.uuid[3]),
                     DAMAGE(++c.fixed.position.commit_seq),
                     DAMAGE(++c.fixed.position.ci_seq),
                     DAMAGE(c.fixed.position.reuse_seq = 2),
                     DAMAGE(c.fixed.position.next_reuse_seq = 2),
                     DAMAGE(c.fixed.position.first_ci_offs = 0),
                     DAMAGE(c.fixed.position.first_hdr_offs = kHuge),
                     DAMAGE(c.fixed.position.ci_offs = 4096),
                     DAMAGE(c.fixed.space.fsize += 4096),
                     DAMAGE(c.fixed.space.fsize -= 4096),
                     DAMAGE(c.fixed.space.fsize -= 1),
                     DAMAGE(c.fixed.space.data_area_start = kHuge),
                     DAMAGE(c.fixed.space.unused = kHuge),
                     DAMAGE(c.fixed.notary.degree = 200),
                     DAMAGE(c.items[AR_HDR_DATA_MAP].clear()),
                     DAMAGE(c.items[AR_HDR_DEDUP].resize(8)),
                     DAMAGE(c.items[AR_HDR_DEDUP] = dedup2bq({.width = 4097})),
                     DAMAGE(c.items[AR_HDR_DEDUP] = dedup2bq({.step = 0})),
                     DAMAGE(c.items[AR_HDR_DEDUP] = dedup2bq({.bits = 17})),
                     DAMAGE(c.items[AR_HDR_GOLOMB].assign(40, 0xFF)),
                     DAMAGE(c.items[AR_HDR_HISTORY].resize(8)),
                     DAMAGE(c.items[AR_HDR_UNUSED].resize(20)),
                     DAMAGE(c.items[AR_HDR_VOLUMES].resize(13)),
                     DAMAGE(c.items[AR_HDR_VOLUMES][3] = 1),
                     DAMAGE((c.items[AR_HDR_VOLUMES] = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0x10, 0})),
                     DAMAGE(c.ci.version = 9, AR_ERR_VERSION),
                     DAMAGE(c.ci.hdr_length = 0),
                     DAMAGE(c.ci.hdr_length = 1000),
                     DAMAGE(c.ci.hdr_length = 0xFFFFF000),
                     DAMAGE(c.ci.hdr_offs = 0 - uint64_t{4096}),
                     DAMAGE(c.ci.hdr_offs = c.ci.first_offs),
                     DAMAGE(c.ci.commit_offs = kHuge),
                     DAMAGE((c.ci.hdr_offs = 0, c.ci.commit_offs = c.ci.first_offs)),
                     DAMAGE(c.ci.commit_seq = UINT64_MAX),
                     DAMAGE(c.ci.volumes.push_back({1, 4096}), AR_ERR_FILE_NOT_FOUND),
                     DAMAGE(c.ci.volumes.push_back({0, 4096})),
                 });
  ExpectRefusals(Storage::kObjects, "test.qmrf/0000000000000",
                 {
                     DAMAGE(c.fixed.settings.features &= ~AR_FEATURE_OBJECT_STORAGE),
                     DAMAGE(c.fixed.space.fsize += 4096),
                     DAMAGE(c.fixed.space.meta_area_end = 0),
                     DAMAGE(c.fixed.space.meta_area_end = kHuge),
                     DAMAGE(c.fixed.space.data_area_start -= 4096),
                     DAMAGE(c.fixed.space.split_size = 4096),
                     DAMAGE(c.items[AR_HDR_HISTORY].resize(8)),
                     DAMAGE((c.ci.hdr_offs = 4096, c.ci.hdr_length = 4096)),
                 });
}

CO_TEST(HeaderReader, AFewChangedBytesAreRefused) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_set_meta(ar, AR_META_OWNER_NAME, "alice"), 0);
  ASSERT_EQ(ar.Close(), 0);
  std::string bytes = TestSupport::ReadFile(storage.Path(ar.name));
  bytes.replace(bytes.find("alice"), 5, "mouse");
  TestSupport::WriteFile(storage.Path(ar.name), bytes);
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND}) {
    ASSERT_EQ(ar.Open(storage, mode), AR_ERR_CORRUPTED);
  }
}

CO_TEST(HeaderReader, ContradictionsThatShowLaterBecomeTheWriteError) {
  const Damage damages[] = {
      // The header's own page is unused.
      DAMAGE(c.items[AR_HDR_UNUSED] = lsm_umap_mem_nodes_save(
                 std::array{umap_ext{.offset = c.ci.hdr_offs / 4096, .length = 1}})),
      // The slice map is not empty.
      DAMAGE(c.fixed.slices = {.next_sid = 2}),
  };
  for (const Damage& damage : damages) {
    SCOPED_TRACE(damage.what);
    const TestStorage storage;
    TestArchive ar(storage);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
    ASSERT_EQ(ar.Close(), 0);
    ForgeLastCommit(storage.Path(ar.name), damage.change);
    ar.Reopen(AR_MODE_APPEND);
    archive_set_compr_lvl(ar, AR_COMPR_LOW);
    EXPECT_EQ(archive_commit(ar), AR_ERR_CORRUPTED);
    EXPECT_EQ(ar.Close(), AR_ERR_CORRUPTED);
  }
}

// Only the low half of a segment's id can be looked up by its content.
CO_TEST(HeaderReader, AMadeUpSegmentIdKeepsNoWriterBusy) {
  const TestStorage storage;
  TestArchive ar(storage);
  archive_set_dedup(ar, true);
  const Contents files = {{"file", Noise(70'000)}};
  BackUp(ar, files);
  ASSERT_EQ(ar.Close(), 0);
  ForgeLastCommit(storage.Path(ar.name),
                  [](ForgedCommit& commit) { commit.fixed.slices.last_segment_id = kHuge; });
  ar.Reopen(AR_MODE_APPEND);
  ASSERT_EQ(lsm_segment_del(ar->maps->segments, 1), 0);
  BackUp(ar, {{"copy", files.at("file")}}, AR_SLICE_INCREMENTAL);
  ar.Abandon();
}

CO_TEST(HeaderReader, AnOlderVersionIsUpgradedWithItsFirstChange) {
  const auto forbid_upgrade = [](archive* ar) { archive_set_allow_upgrade(ar, false); };
  for (const uint16_t version : {1, 5, 7}) {
    for (const bool by_admission : {true, false}) {
      SCOPED_TRACE(version);
      const TestStorage storage;
      TestArchive ar(storage);
      archive_set_dedup(ar, true);
      ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
      lsm_golomb_free(*ar->maps->dedup);
      ASSERT_EQ(dedup_map_add(ar->maps->dedup, std::array<uint8_t, 5>{}, 1), 0);
      ASSERT_EQ(lsm_merge(*ar->maps->dedup, 0), 0);
      ASSERT_EQ(ar.Close(), 0);
      ForgeLastCommit(storage.Path(ar.name),
                      [&](ForgedCommit& c) { c.fixed.version = c.ci.version = version; });

      ar.configure = forbid_upgrade;
      ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), version == 7 ? 0 : AR_ERR_READ_ONLY);
      if (version == 7) archive_set_compr_lvl(ar, AR_COMPR_LOW);
      ar.configure = nullptr;
      ar.Reopen(AR_MODE_APPEND);
      ar.Reopen(AR_MODE_APPEND);
      EXPECT_EQ(ar->settings->version, version);
      EXPECT_EQ(lsm_golomb_size(*ar->maps->dedup), 0u);

      if (by_admission) {
        EXPECT_EQ(archive_check_write_allowed(ar), 0);
        ar.Abandon();
      } else {
        archive_set_meta(ar, AR_META_TYPE, "changed");
      }
      ar.Reopen(AR_MODE_APPEND);
      EXPECT_EQ(ar->settings->version, 8);
      EXPECT_GT(lsm_golomb_size(*ar->maps->dedup), 0u);
      EXPECT_EQ(archive_get_slice_cnt(ar), 1u);
    }
  }
}

}  // namespace
