#include <gmock/gmock.h>

#include <fstream>

#include "libkiv_io/testing/captured_log.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/encryption.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/merge.h"

namespace {

using testing::Contains;
using testing::HasSubstr;

// Slice 1 has "victim" and "small"; slice 2 rewrites "victim". The name map is on the storage.
struct Patient {
  explicit Patient(Storage kind = Storage::kFolder, uint32_t mode = AR_MODE_APPEND)
      : storage(kind), ar(storage, mode | AR_OPEN_CREATE) {
    archive_set_dedup(ar, true);
    BackUp(ar, {{"victim", Noise(70'000)}, {"small", "bytes"}, {"twin", Noise(200'000, 2)}});
    BackUp(ar, {{"victim", Noise(200'000, 2)}}, AR_SLICE_INCREMENTAL);
    EXPECT_EQ(lsm_merge_all(*ar->maps->items), 0);
    EXPECT_EQ(archive_commit(ar), 0);

    version = InfoOf(ar, "victim", 1);
    lsm_dmap_iter view(ar->maps->data, version.data_id, 0, 1);
    EXPECT_EQ(lsm_dmap_lookup(&view, 0), 1);
    extent = view.ext;
    segment_id = view.info.segment_id;
    EXPECT_EQ(lsm_segment_find(ar->maps->segments, segment_id, &segment), 1);
  }
  ~Patient() { ar.Abandon(); }

  int Zero(uint64_t offset) const {
    std::fstream file(storage.Path(ar.name), std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(offset)) << std::string(AR_PAGE_SIZE, '\0');
    return file.flush() ? 0 : AR_ERR_IO;
  }
  int StoreSegment() const { return lsm_segment_add(ar->maps->segments, segment_id, segment); }

  TestStorage storage;
  TestArchive ar;
  ar_item_info version;  // Of "victim" in slice 1, and its first extent and segment.
  dmap_ext extent;
  uint64_t segment_id = 0;
  segment_info segment;
};

CO_TEST(Validation, ASoundArchivePassesForItsWriterAndForAReader) {
  for (const auto& [kind, mode] :
       {std::pair(Storage::kFolder, AR_MODE_REWRITE), std::pair(Storage::kFolder, AR_MODE_APPEND),
        std::pair(Storage::kService, AR_MODE_APPEND),
        std::pair(Storage::kObjects, AR_MODE_APPEND)}) {
    SCOPED_TRACE(kind);
    Patient patient(kind, mode);
    ASSERT_EQ(archive_slice_create(patient.ar, AR_SLICE_DIFFERENTIAL), 0);
    {
      // Merges are running, and bytes are buffered.
      ASSERT_EQ(AddRawEntries(patient.ar, 0, 3000), 0);
      const OpenItem item(patient.ar, "open");
      const OpenStream stream(item, OpenStream::kWrite, 7);
      ASSERT_EQ(stream.Write(5, Text(300'000)), 0);
      EXPECT_EQ(Validate(patient.ar), 0);
    }
    patient.ar.Reopen(AR_MODE_READONLY);
    ar_progress progress;
    const ar_validate_options options{&progress};
    EXPECT_EQ(archive_validate_trees(0, patient.ar, &options), 0);
    EXPECT_EQ(progress.permille, 1000U);
    EXPECT_EQ(archive_validate_segments(0, patient.ar, 3, &options), 0);
    EXPECT_EQ(progress.permille, 1000U);
    EXPECT_GT(progress.bytes_read, 270'000U);
    EXPECT_EQ(archive_validate_segments(0, patient.ar, 4, nullptr), AR_ERR_NOT_FOUND);
  }
}

struct Damage {
  const char* what;
  int (*inflict)(Patient&);
  const char* in_trees;  // What each validation must log; null if it must pass.
  const char* in_segments;
};

constexpr const char* kVictimLost = "item \"victim\" of slice 1 has lost the bytes [0; ";

const Damage kDamages[] = {
    {"a zeroed data page, whose good bytes are cached",
     [](Patient& p) {
       EXPECT_EQ(Shown(p.ar, 1).at("victim"), Noise(70'000));
       return p.Zero((p.segment.first_page + 3) * AR_PAGE_SIZE);
     },
     nullptr, kVictimLost},
    {"a zeroed tree page",
     [](Patient& p) {
       const auto& levels = p.ar->maps->items->levels;
       return p.Zero(std::find_if(levels.begin() + 2, levels.end(), [](auto& level) {
                       return level.count != 0;
                     })->root);
     },
     "can't read imap", nullptr},
    {"a wrong reference count",
     [](Patient& p) {
       ++p.segment.refs;
       return p.StoreSegment();
     },
     "of item \"victim\" has 2 references and 1 extents", nullptr},
    {"a missing segment entry",
     [](Patient& p) { return lsm_segment_del(p.ar->maps->segments, p.segment_id); },
     "of item \"victim\", at 0, is not in the segment map", kVictimLost},
    {"a missing hard-link entry",
     [](Patient& p) { return link_map_del(p.ar->maps->links, p.version.data_id, 1, "victim"); },
     "item \"victim\" of slice 1 has no hard-link entry", nullptr},
    {"a hard link without a name",
     [](Patient& p) { return link_map_add(p.ar->maps->links, p.version.data_id, 1, "ghost"); },
     "hard link \"ghost\" of slice 1", nullptr},
    {"a page both used and unused",
     [](Patient& p) {
       return ar_space_free(p.ar, {p.segment.first_page + 1, p.segment.first_page + 2});
     },
     "of item \"victim\" and to unused space", nullptr},
    {"a page that nothing owns",
     [](Patient& p) {
       const std::lock_guard writing(p.ar->space->write_mutex);
       uint64_t page = 0;
       pagevec pages(p.ar->io.get());
       EXPECT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, "x", 1), 0);
       EXPECT_EQ(ar_space_allocate_tail(p.ar, 1, &page), 0);
       return pagevec_write(&pages, page * AR_PAGE_SIZE, AR_SPACE_DATA);
     },
     "nothing owns the pages", nullptr},
    {"an extent of no version",
     [](Patient& p) {
       return lsm_dmap_add(p.ar->maps->data, {.data_id = 999, .length = 1, .slice_id = 1}, {});
     },
     "of data id 999 belongs to no version", nullptr},
    {"an extent longer than its segment",
     [](Patient& p) {
       ++p.extent.length;
       return lsm_dmap_add(p.ar->maps->data, p.extent, {p.segment_id, DMAP_WHOLE});
     },
     "the user size is", kVictimLost},
    {"a wrong hash",
     [](Patient& p) {
       p.segment.hash.back() ^= 1;
       return p.StoreSegment();
     },
     nullptr, kVictimLost},
    {"a missing deduplication key",
     [](Patient& p) { return dedup_map_del(p.ar->maps->dedup, p.segment.hash, p.segment_id); },
     "has no deduplication key", nullptr},
    {"a deduplication key of another content",
     [](Patient& p) {
       const int removed = dedup_map_del(p.ar->maps->dedup, p.segment.hash, p.segment_id);
       ++p.segment.hash.front();
       return std::min(removed, dedup_map_add(p.ar->maps->dedup, p.segment.hash, p.segment_id));
     },
     "1 deduplication keys have no segment", nullptr},
    {"a missing slice record", [](Patient& p) { return p.ar->slices->erase(1); },
     "item \"victim\" is of slice 1, which has no record", nullptr},
};

void ExpectFinding(const char* finding, const std::function<int()>& validate) {
  const CapturedLog log;
  EXPECT_EQ(validate(), finding != nullptr ? AR_ERR_CORRUPTED : 0);
  if (finding == nullptr) return;
  EXPECT_THAT(log.Lines(), Contains(HasSubstr(finding)));
}

CO_TEST(Validation, FindsEachDamageAndNamesTheItem) {
  for (const Damage& damage : kDamages) {
    SCOPED_TRACE(damage.what);
    Patient patient;
    archive* ar = patient.ar;
    ASSERT_EQ(ar_transaction(ar).finish(damage.inflict(patient)), 0);
    ExpectFinding(damage.in_segments, [&] { return archive_validate_segments(0, ar, 0, nullptr); });
    ExpectFinding(damage.in_trees, [&] { return archive_validate_trees(0, ar, nullptr); });
  }
}

CO_TEST(Validation, ASliceAnswersOnlyForWhatItShows) {
  const Patient patient;
  archive* ar = patient.ar;
  ASSERT_EQ(patient.Zero(patient.segment.first_page * AR_PAGE_SIZE), 0);
  ExpectFinding(kVictimLost, [&] { return archive_validate_segments(0, ar, 1, nullptr); });
  ExpectFinding(nullptr, [&] { return archive_validate_segments(0, ar, 2, nullptr); });

  ASSERT_EQ(patient.Zero(ar->position->committed.hdr_offs), 0);
  ExpectFinding("can't read the header", [&] { return archive_validate_trees(0, ar, nullptr); });
}

CO_TEST(Validation, ASliceAnswersForEveryStreamOfAnItem) {
  const Patient patient;
  archive* ar = patient.ar;
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  Patch(ar, "small", 0, Noise(70'000, 5), 5);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  lsm_dmap_iter view(ar->maps->data, InfoOf(ar, "small").streams.at(5).data_id, 0, 3);
  ASSERT_EQ(lsm_dmap_lookup(&view, 0), 1);
  segment_info segment;
  ASSERT_EQ(lsm_segment_find(ar->maps->segments, view.info.segment_id, &segment), 1);
  ASSERT_EQ(patient.Zero(segment.first_page * AR_PAGE_SIZE), 0);
  ExpectFinding("item \"small\" of slice 3 has lost the bytes [0; ",
                [&] { return archive_validate_segments(0, ar, 3, nullptr); });
}

CO_TEST(Validation, ACommitMayHaveLostOneOfItsTwoPages) {
  const Patient patient;
  const uint64_t commit_page = patient.ar->position->committed.offs;
  patient.ar->io->check_owner = nullptr;  // A disk that rots does not change the file's times.
  const auto validate = [&] { return archive_validate_trees(0, patient.ar, nullptr); };
  ASSERT_EQ(patient.Zero(commit_page), 0);
  ExpectFinding(nullptr, validate);
  ASSERT_EQ(patient.Zero(commit_page + AR_PAGE_SIZE), 0);
  ExpectFinding("can't read the header", validate);
}

CO_TEST(Validation, LeavesNothingInTheCacheOfWhatLiesBetweenTheSegments) {
  const TestStorage storage;
  TestArchive ar(storage);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  constexpr uint32_t kRounds = 30;
  for (uint32_t i = 0; i < kRounds; ++i) {
    ASSERT_EQ(Put(ar, std::to_string(i), Noise(70'000, i)), 0);
    ASSERT_EQ(archive_commit(ar), 0);  // Each leaves a header and a commit page behind.
  }
  ar.Reopen(AR_MODE_READONLY);
  ASSERT_EQ(archive_validate_segments(0, ar, 0, nullptr), 0);
  EXPECT_LT(ar_get_global_page_cache()->nr_total, kRounds);
}

CO_TEST(Validation, NeedsTheKey) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE,
                 [](archive* each) { archive_encr_set_engine(each, get_openssl_engine()); });
  ASSERT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
  ASSERT_EQ(archive_encr_set_passwd(ar, "user", "secret"), 0);
  BackUp(ar, {{"a", Text(100'000)}});
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(archive_validate_trees(0, ar, nullptr), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(archive_validate_segments(0, ar, 0, nullptr), AR_ERR_PASSWORD_REQUIRED);
  ASSERT_EQ(archive_encr_use_passwd(ar, "user", "secret", true), 0);
  EXPECT_EQ(Validate(ar), 0);
}

}  // namespace
