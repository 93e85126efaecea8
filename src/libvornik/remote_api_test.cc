#include "libvornik/remote_api.h"

#include <gtest/gtest.h>

#include "libkiv_io/process.h"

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

}  // namespace
