#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/remote_api.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/testing/notary_fold.h"

namespace {

using Hash = std::vector<uint8_t>;

constexpr uint64_t kMiB = 1 << 20;

struct EmptyArchive : private TestStorage, TestArchive {
  EmptyArchive() : TestArchive(dir()) {}
};

int Export(archive* target, archive* source, uint32_t slice_id) {
  const ar_export_request request{.slice_id = slice_id};
  return archive_slice_export(target, source, &request);
}

ar_slice LastOf(archive* ar) {
  ar_slice slice;
  EXPECT_EQ(ar_slice_last(ar, &slice, true, false), 0);
  return slice;
}

// All that an export promises of a slice's items, a line each.
std::string Describe(archive* ar, uint32_t slice_id) {
  std::ostringstream text;
  ar_item_list list{.slice_id = slice_id, .show_incomplete = true};
  int found = ar_item_list_start(ar, &list);
  for (; found > 0; found = ar_item_list_next(&list)) {
    const ar_item_info& info = list.item;
    text << info.name << " type " << +info.type << " complete " << info.completed << " value "
         << info.user_value;
    const OpenItem item(ar, info.name, slice_id);
    for (const auto& [id, stream] : info.streams) {
      text << " stream " << +id << ':' << stream.size << ':'
           << std::hash<std::string>()(OpenStream(item, OpenStream::kRead, id).ReadAll());
    }
    text << '\n';
  }
  EXPECT_EQ(found, 0);
  return text.str();
}

void Truncate(archive* ar, ar_name name, uint64_t size) {
  const OpenItem item(ar, name);
  EXPECT_EQ(archive_stream_truncate(OpenStream(item, OpenStream::kWrite), size), 0);
  EXPECT_EQ(archive_item_complete(item), 0);
}

CO_TEST(SliceExport, ANameThatOutlivesATruncationThroughItsLinkKeepsAllItsBytes) {
  const std::string bytes = Noise(100 << 10);
  ArchiveWithSlice source;
  const EmptyArchive target;
  Patch(source, "A", 0, bytes.substr(0, 50 << 10));
  Patch(source, "A", 50 << 10, bytes.substr(50 << 10));
  ASSERT_EQ(archive_item_link(source, "B", "A"), 0);
  NextSlice(source);
  Truncate(source, "A", 10);
  NextSlice(source);
  ASSERT_EQ(archive_item_rename(source, "C", "B"), 0);
  ASSERT_EQ(archive_slice_finish(source), 0);

  for (const uint32_t id : {1, 2, 3}) ASSERT_EQ(Export(target, source, id), 0);
  for (archive* ar : {source.get(), target.get()}) {
    for (const uint32_t id : {1, 2}) ASSERT_EQ(archive_slice_rm(ar, id, nullptr), 0);
    EXPECT_TRUE(Shown(ar) == (Contents{{"A", bytes.substr(0, 10)}, {"C", bytes}}));
    EXPECT_EQ(Validate(ar), 0);
  }
}

// Slices 1 to 3, and the differential 4.
void WriteHistory(archive* ar) {
  const uint64_t created = 1234;
  const uint64_t finished = 5678;
  ASSERT_EQ(archive_slice_create_ex(ar, AR_SLICE_FULL, 9, 0x51, nullptr, &created), 0);
  for (const char* name : {"one", "two", "shrinks", "gone", "a\\b", "left"}) {
    ASSERT_EQ(Put(ar, name, Noise(150'000, name[0])), 0);
  }
  Patch(ar, "one", kMiB, "behind a hole", 3);
  ASSERT_EQ(archive_item_link(ar, "link", "one"), 0);
  ASSERT_EQ(archive_item_link(ar, "right", "left"), 0);
  ASSERT_EQ(archive_slice_finish_ex(ar, &finished), 0);

  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  {
    const OpenItem item(ar, "one");
    ASSERT_EQ(archive_item_del_stream(item, 3), 0);
    ASSERT_EQ(archive_item_set_user_value(item, "rw-"), 0);
    ASSERT_EQ(OpenStream(item, OpenStream::kWrite, 4).ReadAll(), "");
    const OpenStream stream(item, OpenStream::kWrite);
    for (uint64_t at = 0; at < 100'000; at += 1000) {
      ASSERT_EQ(archive_stream_punch_hole(stream, at, 10), 0);
    }
  }
  Truncate(ar, "shrinks", 10);
  Truncate(ar, "left", 10);
  for (const char* name : {"gone", "a\\b"}) ASSERT_EQ(archive_item_del(ar, name, false), 0);
  ASSERT_EQ(archive_item_link(ar, "twin", "two"), 0);

  NextSlice(ar);
  Truncate(ar, "shrinks", 200'000);
  Patch(ar, "two", 0, "one way");
  Patch(ar, "twin", 9, "and another");
  ASSERT_EQ(archive_item_rename(ar, "one", "link"), 0);
  ASSERT_EQ(archive_item_rename(ar, "renamed", "right"), 0);
  ar_item* item = nullptr;
  ASSERT_EQ(archive_item_add(ar, "ab", 7, &item), 0);
  ASSERT_EQ(archive_item_close(item), 0);
  NextSlice(ar, AR_SLICE_DIFFERENTIAL);
  ASSERT_EQ(archive_slice_finish(ar), 0);
}

CO_TEST(SliceExport, TheCopyShowsTheSameWhateverItBuildsOn) {
  const EmptyArchive source;
  WriteHistory(source);
  for (const std::string order : {"1234", "134", "24", "3214"}) {
    const EmptyArchive target;
    uint32_t previous = UINT32_MAX;
    for (const char digit : order) {
      SCOPED_TRACE(order + " at " + digit);
      const uint32_t id = digit - '0';
      ASSERT_EQ(Export(target, source, id), 0);
      EXPECT_EQ(Describe(target, AR_LATEST_SLICE), Describe(source, id));
      EXPECT_EQ(Validate(target), 0);

      ar_slice original;
      ASSERT_EQ(archive_slice_query(source, id, &original), 0);
      const auto kept = [](const ar_slice& slice) {
        return std::tuple(slice.uuid, slice.ctime, slice.ftime, slice.user_type, slice.features);
      };
      EXPECT_EQ(kept(LastOf(target)), kept(original));
      EXPECT_EQ(LastOf(target).type,
                std::exchange(previous, id) < id ? AR_SLICE_INCREMENTAL : AR_SLICE_FULL);
      if (id == 1) {
        EXPECT_EQ(InfoOf(target, "one").data_id, InfoOf(target, "link").data_id);
      }
    }
  }
}

void Protect(archive* ar, const char* password, uint8_t compression) {
  archive_encr_set_engine(ar, get_openssl_engine());
  ASSERT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
  ASSERT_EQ(archive_encr_set_passwd(ar, "user", password), 0);
  ASSERT_EQ(archive_set_compr_lvl(ar, compression), 0);
}

CO_TEST(SliceExport, CopiesOnlyTheChangesUnderOtherKeysAndKeepsTheProofs) {
  constexpr uint64_t kSize = 256 * kMiB;
  EmptyArchive source;
  EmptyArchive target;
  Protect(source, "first", AR_COMPR_NORMAL);
  Protect(target, "second", AR_COMPR_LOW);
  // A quarter is noise, so a copy of it all would show.
  const auto piece = [](uint64_t at) {
    return Noise(kMiB / 4, at + 1) + std::string(3 * kMiB / 4, 'x');
  };
  BackUp(source, {});
  ASSERT_EQ(archive_slice_create(source, AR_SLICE_INCREMENTAL), 0);
  for (uint64_t at = 0; at < kSize; at += kMiB) Patch(source, "disk", at, piece(at));
  ASSERT_EQ(Put(source, "old name", Noise(4 * kMiB)), 0);
  for (const char* name : {"disk", "old name"}) {
    ASSERT_EQ(archive_notary_item_add(OpenItem(source, name, 2), Hash(32, name[0])), 0);
  }
  NextSlice(source);
  Patch(source, "disk", 100 * kMiB, Noise(kMiB, 7));
  ASSERT_EQ(archive_item_rename(source, "new name", "old name"), 0);
  ASSERT_EQ(archive_slice_finish(source), 0);
  Hash root(32);
  ASSERT_EQ(archive_notary_tree_root(source, root), 0);
  ASSERT_EQ(archive_notary_tree_complete(source, 1, root), 0);

  ASSERT_EQ(Export(target, source, 2), 0);
  const uint64_t written = archive_get_bytes_written(target);
  ASSERT_EQ(Export(target, source, 3), 0);
  EXPECT_LT(archive_get_bytes_written(target) - written, 3 * kMiB);

  target.Reopen(AR_MODE_READONLY);
  archive_encr_set_engine(target, get_openssl_engine());
  EXPECT_EQ(archive_encr_use_passwd(target, "user", "first", true), AR_ERR_PASSWORD_REQUIRED);
  ASSERT_EQ(archive_encr_use_passwd(target, "user", "second", true), 0);
  const OpenItem disk(target, "disk", AR_LATEST_SLICE);
  const OpenStream stream(disk, OpenStream::kRead);
  for (uint64_t at = 0; at < kSize; at += kMiB) {
    ASSERT_TRUE(stream.Read(at, kMiB) == (at == 100 * kMiB ? Noise(kMiB, 7) : piece(at))) << at;
  }
  const ar_item_info renamed = InfoOf(target, "new name");
  lsm_notary_proof* proof = nullptr;
  ASSERT_EQ(archive_notary_proof_query(target, &renamed, &proof), 0);
  EXPECT_EQ(std::pair(proof->leaf_hash, Fold(proof->leaf_hash, proof->entries)),
            std::pair(Hash(32, 'o'), root));
  archive_notary_proof_free(proof);
}

CO_TEST(SliceExport, ARefusalOrAFailureOfTheSourceLeavesTheTargetAsItWas) {
  const TestStorage storage;
  FaultyDir faulty(storage);
  TestArchive source(faulty.get());
  const EmptyArchive target;
  BackUp(source, {{"a", "first"}});
  ASSERT_EQ(archive_slice_create(source, AR_SLICE_INCREMENTAL), 0);
  ASSERT_EQ(Put(source, "b", Noise(kMiB)), 0);
  ASSERT_EQ(archive_notary_item_add(OpenItem(source, "b", 2), Hash(32)), 0);
  ASSERT_EQ(Export(target, source, 1), 0);
  const auto expect_failure = [&](uint32_t slice_id, int code) {
    EXPECT_EQ(Export(target, source, slice_id), code);
    EXPECT_EQ(archive_get_slice_cnt(target), 1U);
    EXPECT_EQ(Validate(target), 0);
  };
  expect_failure(1, AR_ERR_EXISTS);
  expect_failure(2, AR_ERR_INVALID_PARAMS);
  expect_failure(3, AR_ERR_NOT_FOUND);
  EXPECT_EQ(Export(source, source, 1), AR_ERR_INVALID_PARAMS);
  ASSERT_EQ(archive_slice_finish(source), 0);
  expect_failure(2, AR_ERR_NOT_FOUND);  // The notary's tree is open.
  ASSERT_EQ(archive_notary_tree_complete(source, 1, {}), 0);
  source.Reopen(AR_MODE_READONLY);
  faulty.Every("read", {.error = KIV_ERR_NO_SPACE});
  expect_failure(2, AR_ERR_NO_SPACE);
  faulty.judge = nullptr;
  source.Reopen(AR_MODE_READONLY);

  // Another open slice is in the way; what an interrupted export has left is not.
  ASSERT_EQ(archive_slice_create(target, AR_SLICE_INCREMENTAL), 0);
  EXPECT_EQ(Export(target, source, 2), AR_ERR_INVALID_PARAMS);
  ASSERT_EQ(archive_slice_rm(target, LastOf(target).id, nullptr), 0);
  const ar_uuid uuid = LastOf(source).uuid;
  ASSERT_EQ(archive_slice_create_ex(target, AR_SLICE_INCREMENTAL, 0, 0, &uuid, nullptr), 0);
  ASSERT_EQ(Put(target, "left over", "x"), 0);
  ASSERT_EQ(Export(target, source, 2), 0);
  EXPECT_EQ(Describe(target, AR_LATEST_SLICE), Describe(source, 2));
}

CO_TEST(SliceExport, IntoAReadOnlyArchiveIsRefused) {
  const EmptyArchive source;
  EmptyArchive target;
  BackUp(source, {{"a", "bytes"}});
  target.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(Export(target, source, 1), AR_ERR_READ_ONLY);
}

CO_TEST(SliceExport, NamesThatTheTargetCannotTellApartFailIt) {
  const EmptyArchive source;
  const EmptyArchive target;
  archive_set_plain_sort(source);
  BackUp(source, {{"a\\b", "1"}, {"ab", "2"}});
  BackUp(source, {{"a//b", "3"}});
  EXPECT_EQ(Export(target, source, 1), AR_ERR_EXISTS);
  EXPECT_EQ(Export(target, source, 2), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_get_slice_cnt(target), 0U);
}

TEST(SliceExport, APlainThreadDoesTheUpkeepOfArchivesInTwoProcesses) {
  RunningProcess first;
  RunningProcess second;
  std::optional<EmptyArchive> source;
  std::optional<EmptyArchive> target;
  run_in(first, [&] { WriteHistory(source.emplace()); });
  run_in(second, [&] { target.emplace(); });

  ar_progress progress;
  const ar_export_request request{3, &progress};
  EXPECT_EQ(remote_archive_slice_export(*target, *source, &request), 0);
  EXPECT_EQ(progress.permille, 1000U);
  const std::string shown = run_in(first, [&] { return Describe(*source, 3); });
  run_in(first, [&] { source.reset(); });

  EXPECT_EQ(run_in(second, [&] { return Describe(*target, 1); }), shown);
  EXPECT_EQ(remote_archive_validate_segments(0, *target, 1, nullptr), 0);
  EXPECT_EQ(remote_archive_slice_cleanup(*target), AR_ERR_NOT_CURRENT_SLICE);
  EXPECT_EQ(remote_archive_slice_rm(*target, 1, nullptr), 0);
  EXPECT_EQ(remote_archive_punch_holes(*target), 0);
  EXPECT_EQ(remote_archive_validate_trees(0, *target, nullptr), 0);
  run_in(second, [&] { target.reset(); });
}

}  // namespace
