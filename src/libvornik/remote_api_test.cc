#include "libvornik/remote_api.h"

#include <thread>
#include <vector>

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/pages/cache.h"
#include "tests/support/temp_dir.h"

namespace {

TEST(RemoteApi, AnEmptySlotIsUnsupportedWithoutEnteringTheProcess) {
  ar_io_file file;
  ar_io_dir dir;
  ar_error error;
  EXPECT_EQ(remote_file_pwrite(&file, 0, "x", 1, 0, &error), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(error.code, 0);
  remote_dir_find_close(&dir, nullptr);
  remote_dir_put(nullptr);
}

TEST(RemoteApi, TheLastReferenceClosesADirectoryOnTheEventLoop) {
  kiv_process process;
  ASSERT_EQ(kiv_process_start(process, "test"), 0);
  int closes_on_loop = 0;
  ar_io_dir* dir = run_in(process, [] { return ar_io_dir_get(ar_io_dir_create("/")); });
  dir->private_data = &closes_on_loop;
  dir->ops.close = [](ar_io_dir* closing) {
    *static_cast<int*>(closing->private_data) += kiv_in_evloop();
    ar_io_dir_destroy(closing);
    return 0;
  };
  run_in(process, [dir] { remote_dir_put(dir); });
  EXPECT_EQ(closes_on_loop, 0);
  remote_dir_put(dir);
  EXPECT_EQ(closes_on_loop, 1);
}

class RemoteArchive : public testing::Test {
 protected:
  RemoteArchive() {
    EXPECT_EQ(remote_ar_io_open_local_dir(&process_, folder_.Path(), nullptr, &dir_, nullptr), 0);
  }
  ~RemoteArchive() override { remote_dir_put(dir_); }

  archive* Open(uint32_t mode) {
    archive* ar = remote_archive_alloc(&process_);
    EXPECT_EQ(remote_archive_open(ar, dir_, "test.qmrf", mode, nullptr), 0);
    return ar;
  }

  RunningProcess process_;
  TestSupport::TempDir folder_;
  ar_io_dir* dir_ = nullptr;
};

void WriteOwnName(archive* ar, const std::string& name) {
  ar_item* item = nullptr;
  ar_stream* stream = nullptr;
  ASSERT_EQ(remote_archive_item_add(ar, name, 0, &item), 0);
  ASSERT_EQ(remote_archive_item_get_write_stream(item, 0, &stream), 0);
  EXPECT_EQ(remote_archive_stream_write(stream, 0, name.data(), name.size(), 0), 0);
  EXPECT_EQ(remote_archive_stream_close(stream), 0);
  EXPECT_EQ(remote_archive_item_complete(item), 0);
  EXPECT_EQ(remote_archive_item_close(item), 0);
}

TEST_F(RemoteArchive, PlainThreadsWriteSideBySideWhileAnotherCommits) {
  archive* ar = Open(AR_MODE_APPEND | AR_OPEN_CREATE);
  ASSERT_EQ(remote_archive_slice_create(ar, AR_SLICE_FULL), 0);
  std::vector<std::thread> threads;
  for (const std::string folder : {"a/", "b/", "c/"}) {
    threads.emplace_back([=] {
      for (int i = 0; i < 50; ++i) WriteOwnName(ar, folder + std::to_string(i));
    });
  }
  for (int i = 0; i < 5; ++i) EXPECT_EQ(remote_archive_commit(ar), 0);
  for (std::thread& thread : threads) thread.join();
  ASSERT_EQ(remote_archive_close(ar, nullptr), 0);
  remote_archive_destroy(ar);

  ar = Open(AR_MODE_READONLY);
  ar_item_list list;
  int count = 0;
  for (int found = remote_archive_item_list_start(ar, &list); found > 0;
       found = remote_archive_item_list_next(&list), ++count) {
    ar_item* item = nullptr;
    ASSERT_EQ(remote_archive_item_query(ar, list.item.name, 1, &item), 1);
    std::string bytes(list.item.size, '?');
    EXPECT_EQ(remote_archive_item_read_simple(item, 0, 0, bytes.data(), 100), bytes.size());
    EXPECT_EQ(bytes, list.item.name);
    EXPECT_EQ(remote_archive_item_close(item), 0);
  }
  remote_archive_item_list_release(&list);
  EXPECT_EQ(count, 150);
  run_in(process_, [ar] { remote_archive_destroy(ar); });
}

TEST_F(RemoteArchive, AFinishMayBeAskedForTwiceAndDestroyingCommitsNothing) {
  archive* ar = Open(AR_MODE_APPEND | AR_OPEN_CREATE);
  ar_slice slice;
  ASSERT_EQ(remote_archive_slice_create_return(ar, AR_SLICE_FULL, &slice), 0);
  EXPECT_EQ(std::pair(slice.id, slice.unfinished), std::pair(1U, true));
  EXPECT_EQ(remote_archive_slice_finish_return(ar, 2, &slice), AR_ERR_NOT_FOUND);
  for (int turn = 0; turn < 2; ++turn) {
    slice = {};
    ASSERT_EQ(remote_archive_slice_finish_return(ar, 1, &slice), 0);
    EXPECT_EQ(std::pair(slice.id, slice.unfinished), std::pair(1U, false));
  }
  ASSERT_EQ(remote_archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  remote_archive_destroy(ar);
  remote_archive_destroy(nullptr);

  ar = Open(AR_MODE_READONLY);
  EXPECT_EQ(remote_archive_get_slice_cnt(ar), 1);
  remote_archive_destroy(ar);
}

TEST_F(RemoteArchive, IsSetUpEncryptedFoundAndDeleted) {
  archive* ar = remote_archive_alloc(&process_);
  remote_archive_set_punch_hole_thresholds(ar, 1, 1, 4096);
  ASSERT_EQ(remote_archive_open(ar, dir_, "test.qmrf", AR_MODE_APPEND | AR_OPEN_CREATE, nullptr),
            0);
  EXPECT_EQ(remote_archive_set_meta(ar, AR_META_OWNER_NAME, "alice"), 0);
  EXPECT_EQ(remote_archive_set_compr_lvl(ar, AR_COMPR_HIGH), 0);
  remote_archive_set_dedup(ar, true);
  remote_archive_encr_set_engine(ar, get_openssl_engine());
  ASSERT_EQ(remote_archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
  ASSERT_EQ(remote_archive_encr_set_passwd(ar, "user", "secret"), 0);
  ASSERT_EQ(remote_archive_commit(ar), 0);
  ar_space_usage usage;
  remote_archive_get_space_usage(ar, &usage);
  EXPECT_EQ(usage.total, remote_archive_get_bytes_written(ar));
  {
    const CapturedLog log;
    remote_archive_stats_dump(KIV_LOG_ERROR, ar, AR_STATS_COMMITS);
    EXPECT_THAT(log.Lines(), testing::ElementsAre(testing::HasSubstr("commits: 1 times")));
  }
  EXPECT_EQ(remote_archive_cancel(ar), 0);
  EXPECT_EQ(remote_archive_close(ar, nullptr), AR_ERR_CANCELED);
  remote_archive_free(ar);

  ar = Open(AR_MODE_READONLY);
  EXPECT_STREQ(archive_get_meta(ar, AR_META_OWNER_NAME), "alice");
  EXPECT_TRUE(archive_get_compr_lvl(ar) == AR_COMPR_HIGH && archive_get_dedup(ar));
  remote_archive_encr_set_engine(ar, get_openssl_engine());
  EXPECT_EQ(remote_archive_encr_use_passwd(ar, "user", "wrong", true), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(remote_archive_encr_use_passwd(ar, "user", "secret", true), 0);
  EXPECT_EQ(remote_archive_encr_has_user(ar, "secret"), 0);
  ar_encr_user_list users;
  EXPECT_EQ(remote_archive_encr_user_list_start(ar, &users), 1);
  EXPECT_EQ(users.name, "user");
  EXPECT_EQ(remote_archive_encr_user_list_next(&users), 0);
  remote_archive_encr_user_list_release(&users);
  remote_archive_destroy(ar);

  kiv_dirent* entry = nullptr;
  ASSERT_EQ(remote_archive_find_first(dir_, &entry, nullptr), 1);
  EXPECT_STREQ(entry->name, "test.qmrf");
  EXPECT_EQ(remote_archive_find_next(dir_, entry, nullptr), 0);
  remote_dir_find_close(dir_, entry);
  EXPECT_EQ(remote_archive_delete(dir_, "test.qmrf", nullptr), 0);
  ar_io_file* file = nullptr;
  EXPECT_EQ(remote_ar_io_open_local_file(&process_, folder_ / "test.qmrf", KIV_O_RDONLY, nullptr,
                                         &file, nullptr),
            -KIV_ERR_NOT_FOUND);
}

// Many of these calls take two numbers or two names, which are easily swapped.
TEST_F(RemoteArchive, SlicesAndNamesGetTheirArgumentsInOrder) {
  archive* ar = Open(AR_MODE_APPEND | AR_OPEN_CREATE);
  const ar_uuid uuid = {1, 2, 3};
  const uint64_t times[] = {1000, 2000};
  ASSERT_EQ(remote_archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  ASSERT_EQ(remote_archive_slice_create_ex(ar, AR_SLICE_FULL, 7, 8, &uuid, &times[0]), 0);
  WriteOwnName(ar, "old");
  ASSERT_EQ(remote_archive_item_link(ar, "new", "old"), 0);
  ASSERT_EQ(remote_archive_slice_finish_ex(ar, &times[1]), 0);
  ASSERT_EQ(remote_archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  ASSERT_EQ(remote_archive_item_del(ar, "old", false), 0);
  ar_item* item = nullptr;
  ASSERT_EQ(remote_archive_item_add(ar, "new", 0, &item), 0);
  EXPECT_EQ(remote_archive_item_undo(item), 0);

  ar_slice slice, same;
  EXPECT_EQ(remote_archive_slice_last(ar, &slice, /*also_open=*/true, /*full_only=*/false), 0);
  EXPECT_EQ(slice.id, 2);
  ASSERT_EQ(remote_archive_slice_finish(ar), 0);
  EXPECT_EQ(remote_archive_slice_query_by_uuid(ar, &uuid, &slice), 0);
  EXPECT_EQ(std::tuple(slice.user_type, slice.features, slice.ctime, slice.ftime),
            std::tuple(7, 8U, times[0], times[1]));
  EXPECT_EQ(remote_archive_slice_query(ar, 1, &same), 0);
  EXPECT_TRUE(same == slice);
  ar_slice_list slices;
  EXPECT_EQ(remote_archive_slice_list_start(ar, &slices), 1);
  EXPECT_EQ(remote_archive_slice_list_next(&slices), 1);
  EXPECT_EQ(slices.slice.items_removed, 1);
  remote_archive_slice_list_release(&slices);

  uint32_t found = 0;
  EXPECT_EQ(remote_archive_item_query_slice_range(ar, "new", 1, 2, &found), 0);
  EXPECT_EQ(found, 1);
  ar_item_versions_list versions{.name = "old", .show_deleted = true};
  EXPECT_EQ(remote_archive_item_list_versions_start(ar, &versions), 1);
  EXPECT_TRUE(versions.item.deleted);
  EXPECT_EQ(remote_archive_item_list_versions_next(&versions), 1);
  remote_archive_item_list_versions_release(&versions);
  EXPECT_EQ(remote_archive_close(ar, nullptr), 0);
  remote_archive_free(ar);
}

TEST_F(RemoteArchive, StreamsAndTheNotaryGetTheirArgumentsInOrder) {
  archive* ar = Open(AR_MODE_APPEND | AR_OPEN_CREATE);
  ASSERT_EQ(remote_archive_slice_create(ar, AR_SLICE_FULL), 0);
  ar_item* item = nullptr;
  ar_stream* stream = nullptr;
  ASSERT_EQ(remote_archive_item_add(ar, "a", 0, &item), 0);
  ASSERT_EQ(remote_archive_item_get_write_stream(item, 2, &stream), 0);
  EXPECT_EQ(remote_archive_stream_write(stream, 0, "0123456789", 10, 0), 0);
  EXPECT_EQ(remote_archive_stream_flush(stream), 0);
  EXPECT_EQ(remote_archive_stream_punch_hole(stream, 3, 2), 0);
  EXPECT_EQ(remote_archive_stream_truncate(stream, 8), 0);
  EXPECT_EQ(remote_archive_stream_close(stream), 0);
  ASSERT_EQ(remote_archive_commit(ar), 0);
  EXPECT_EQ(remote_archive_item_get_stream_info(item, 2)->size, 8);

  ASSERT_EQ(remote_archive_item_get_read_stream(item, 2, &stream), 0);
  std::string bytes(6, '?');
  uint32_t done = 0;
  EXPECT_EQ(remote_archive_stream_read(stream, 1, bytes.data(), 6, &done), 0);
  EXPECT_EQ(bytes.substr(0, done), "12");
  EXPECT_EQ(remote_archive_stream_read_simple(stream, 1, bytes.data(), 6), 6);
  EXPECT_EQ(bytes, std::string({'1', '2', 0, 0, '5', '6'}));
  ar_change_range changes[2];
  EXPECT_EQ(remote_archive_stream_get_changes(stream, nullptr, 1, 6, changes), 2);
  EXPECT_THAT(changes, testing::ElementsAre(ar_change_range{1, 2}, ar_change_range{5, 2}));
  EXPECT_EQ(remote_archive_stream_close(stream), 0);
  EXPECT_EQ(remote_archive_item_del_stream(item, 2), 0);
  EXPECT_FALSE(remote_archive_item_has_stream(item, 2));

  const std::vector<uint8_t> hash(32, 0xA1), witness = {1, 2};
  std::vector<uint8_t> root(32);
  lsm_notary_proof* proof = nullptr;
  EXPECT_EQ(remote_archive_item_complete(item), 0);
  EXPECT_EQ(remote_archive_notary_item_add(item, hash), 0);
  EXPECT_EQ(remote_archive_notary_tree_root(ar, root), 0);
  EXPECT_EQ(remote_archive_notary_tree_complete(ar, 7, witness), 0);
  ASSERT_EQ(remote_archive_notary_proof_query(ar, archive_item_get_info(item), &proof), 0);
  EXPECT_TRUE(proof->leaf_hash == hash && proof->root_hash == root && proof->status == 7);
  EXPECT_EQ(proof->hash_alg, archive_notary_hash_alg(ar));
  remote_archive_notary_proof_free(&process_, proof);
  proof = archive_notary_proof_alloc(ar, 3);
  EXPECT_EQ(proof->entries, std::vector(3, std::vector<uint8_t>(32)));
  remote_archive_notary_proof_free(&process_, proof);
  EXPECT_EQ(remote_archive_item_close(item), 0);
  remote_archive_destroy(ar);
}

TEST_F(RemoteArchive, ReachesTheLimitsThatAllArchivesShare) {
  const auto write_limit = [&] {
    const CapturedLog log;
    run_in(process_, [] { archive_stat_dump(KIV_LOG_ERROR); });
    return log.Lines().back();
  };
  const ar_page_cache* cache = remote_ar_get_global_page_cache(&process_);
  const uint64_t usual = cache->size_limit;
  remote_archive_set_memory_limits(&process_, {.page_cache = 8 << 20, .memory = 2 << 20});
  remote_archive_cache_set_invalidate_unused(&process_, false);
  EXPECT_EQ(cache->size_limit, 8 << 20);
  EXPECT_FALSE(cache->free_unused);
  EXPECT_THAT(write_limit(), testing::EndsWith("limit (1024KB)"));

  remote_ar_set_global_page_cache_limit(&process_, usual);
  remote_archive_set_global_memory_limit(&process_, UINT64_MAX);
  remote_archive_cache_set_invalidate_unused(&process_, true);
  EXPECT_EQ(cache->size_limit, usual);
  EXPECT_THAT(write_limit(), testing::Not(testing::EndsWith("limit (1024KB)")));
}

}  // namespace
