#include "libvornik/remote_api.h"

#include <thread>
#include <vector>

#include "libkiv_io/testing/co_test.h"
#include "tests/support/temp_dir.h"

namespace {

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

}  // namespace
