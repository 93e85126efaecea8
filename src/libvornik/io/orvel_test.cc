#include "libvornik/orvel.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdarg>

#include "libkiv_io/error.h"
#include "libkiv_io/process.h"
#include "liborvel_client/file.h"
#include "libvornik/local.h"
#include "libvornik/remote_api.h"
#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"

namespace {

class OrvelBackEnd : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(kiv_process_start(process_, "test"), 0);
    ASSERT_EQ(OpenRoot({service_.ClientCertificate().Pem, {}, digest_}, &root_), 0);
    ASSERT_EQ(remote_dir_open_dir(root_, "1", &dir_, &error_), 0);
  }

  void TearDown() override {
    remote_dir_put(root_);
    remote_dir_put(dir_);
  }

  int OpenRoot(const ar_io_orvel_auth& auth, ar_io_dir** root) {
    const std::string host = service_.Gateway().HostPort;
    return run_in(process_, [&] {
      return ar_io_open_orvel_dir(host, auth, nullptr, nullptr, "/", root, &error_);
    });
  }

  std::string Stored(const std::string& path) {
    return TestSupport::ReadFile(service_.StoredPath(path));
  }

  TestSupport::StandIn service_{R"({"accounts": {"alice": {"files": {"1/old": "backup"}}}})"};
  std::string digest_ = service_.Description()["gateway_digest"].asString();
  kiv_process process_;
  ar_io_dir* root_ = nullptr;
  ar_io_dir* dir_ = nullptr;
  ar_io_file* file_ = nullptr;
  ar_error error_;
};

TEST_F(OrvelBackEnd, OnlyTheTruncateFlagEmptiesAFile) {
  for (const auto& [flags, left] : {std::pair(0x202, "backup"), {0x002, "backup"}, {0x402, ""}}) {
    ASSERT_EQ(remote_dir_open_file(dir_, "old", flags, &file_, &error_), 0);
    EXPECT_EQ(remote_file_close(file_, &error_), 0);
    EXPECT_EQ(Stored("/1/old"), left) << flags;
  }
  EXPECT_EQ(remote_dir_open_file(dir_, "new", 0x402, &file_, &error_), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(error_.kind, AR_ERROR_KIND_KIV);
  EXPECT_EQ(error_.path, "/1/new");
  EXPECT_STREQ(error_.operation, "orvel_file_open");
}

TEST_F(OrvelBackEnd, AppendsReadsAndRefusesWhatTheServiceCannotDo) {
  ASSERT_EQ(remote_dir_open_file(root_, "/1/old", 0x202, &file_, &error_), 0);
  EXPECT_EQ(remote_file_pwrite(file_, 0, "!", 1, 0, &error_), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(remote_file_trunc(file_, 3, &error_), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(remote_file_lock(file_, AR_LOCK_NONE, &error_), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(remote_dir_mkdir(root_, "2", &error_), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(remote_dir_rmdir(root_, "1", 1, &error_), -KIV_ERR_NOT_SUPPORTED);
  ar_io_file* second = nullptr;
  EXPECT_EQ(remote_dir_open_file(dir_, "new", 0xA02, &second, &error_), -KIV_ERR_INVALID_PARAMS);
  EXPECT_STREQ(error_.operation, "orvel_file_append") << "the first failure stays";

  EXPECT_EQ(remote_file_lock(file_, AR_LOCK_EXCLUSIVE, nullptr), 0);
  EXPECT_EQ(remote_file_pwrite(file_, 0, " set", 4, 6, nullptr), 4);
  EXPECT_EQ(remote_file_sync(file_, 0, nullptr), 0);
  EXPECT_EQ(Stored("/1/old"), "backup set");
  char text[16] = "";
  EXPECT_EQ(remote_file_pread(file_, text, sizeof text, 4, nullptr), 6);
  EXPECT_STREQ(text, "up set");
  EXPECT_EQ(remote_file_close(file_, nullptr), 0);
}

TEST_F(OrvelBackEnd, ListsRenamesAndDeletes) {
  ASSERT_EQ(remote_dir_rename_file(dir_, "old", "new", &error_), 0);
  kiv_dirent* entry = nullptr;
  ASSERT_EQ(remote_dir_find_first(dir_, KIV_DIRENT_STAT, &entry, &error_), 1);
  EXPECT_STREQ(entry->name, "new");
  EXPECT_EQ(entry->stat.size, 6);
  EXPECT_EQ(remote_dir_find_next(dir_, entry, &error_), 0);
  remote_dir_find_close(dir_, entry);

  kiv_stat status;
  struct stat on_disk {};
  ASSERT_EQ(remote_dir_stat(dir_, "new", 0, &status, &error_), 0);
  ASSERT_EQ(stat(service_.StoredPath("/1/new").c_str(), &on_disk), 0);
  EXPECT_NEAR(status.mtime_us / 1'000'000, on_disk.st_mtime, 1);

  EXPECT_EQ(remote_dir_unlink_file(dir_, "new", &error_), 0);
  entry = nullptr;
  EXPECT_EQ(remote_dir_find_first(dir_, 0, &entry, &error_), 0);
  EXPECT_NE(entry, nullptr);
  remote_dir_find_close(dir_, entry);
}

TEST_F(OrvelBackEnd, AFileInheritsTheDeadlinesOfItsDirectory) {
  ar_io_orvel_set_dir_timeout(dir_, AR_ORVEL_WRITE + 1, 300);
  ASSERT_EQ(remote_dir_open_file(dir_, "new", 0x202, &file_, &error_), 0);
  service_.AddFault(R"({"request": "append", "ack": "withheld"})");
  remote_file_pwrite(file_, 0, "x", 1, 0, &error_);
  EXPECT_EQ(remote_file_sync(file_, 0, &error_), -KIV_ERR_TIMEOUT);
  EXPECT_EQ(remote_file_close(file_, &error_), -KIV_ERR_TIMEOUT);
  EXPECT_EQ(ar_io_orvel_get_dir_timeout(root_)[AR_ORVEL_WRITE], 600'000);
}

TEST_F(OrvelBackEnd, AClientIsMadeFromATokenOrNotAtAllFromABadFile) {
  ar_io_dir* root = nullptr;
  EXPECT_LT(OpenRoot({"/nowhere.pem"}, &root), 0);
  EXPECT_STREQ(error_.operation, "orvel_client_load_auth_from_pem_file");

  ASSERT_EQ(OpenRoot({{}, service_.Account("token"), digest_}, &root), 0);
  kiv_dirent* entry = nullptr;
  EXPECT_GT(remote_dir_find_first(root, 0, &entry, nullptr), 0);
  remote_dir_find_close(root, entry);
  remote_dir_put(root);
}

TEST_F(OrvelBackEnd, HandlesShareAClientAndKeepTheirOwnDeadlines) {
  EXPECT_TRUE(ar_io_is_orvel_dir(dir_));
  orvel_client* client = ar_io_orvel_get_dir_client(dir_);
  const ar_io_orvel_timeouts usual = ar_io_orvel_get_dir_timeout(dir_);
  const ar_io_orvel_timeouts others = {61'000, 62'000, 63'000, 64'000, 65'000, 66'000};
  remote_ar_io_orvel_set_ops_timeout(&process_, &others);
  ar_io_dir* second = nullptr;
  ASSERT_EQ(remote_ar_io_open_orvel_dir(&process_, client, "/1", &second, &error_), 0);
  ASSERT_EQ(run_in(process_,
                   [&] { return ar_io_open_orvel_file_cl(client, "/1/old", 2, &file_, &error_); }),
            0);
  remote_ar_io_orvel_set_ops_timeout(&process_, &usual);
  EXPECT_EQ(ar_io_orvel_get_dir_timeout(second), others);
  EXPECT_EQ(ar_io_orvel_get_file_timeout(file_), others);
  ar_io_orvel_set_file_ops_timeout(file_, nullptr);
  EXPECT_EQ(ar_io_orvel_get_file_timeout(file_), ar_io_orvel_timeouts{});
  EXPECT_EQ(ar_io_orvel_get_file_client(file_), client);
  EXPECT_EQ(run_in(process_, [&] { return ar_orvel_is_deleted(second, "old", &error_); }), 0);
  remote_dir_put(second);

  uint64_t size = 0;
  kiv_stat status;
  EXPECT_EQ(remote_file_get_file_size(file_, &size, &error_), 0);
  EXPECT_EQ(remote_file_stat(file_, &status, &error_), 0);
  EXPECT_EQ(size, 6u);
  EXPECT_EQ(status.size, 6);
  const ar_io_range hole = {1, 2};
  EXPECT_EQ(remote_file_punch_holes(file_, {&hole, 1}, &error_), 0);
  EXPECT_EQ(remote_file_trunc(file_, 0, &error_), 0);
  EXPECT_EQ(remote_file_close(file_, &error_), 0);
  EXPECT_EQ(Stored("/1/old"), "");
}

[[gnu::format(printf, 2, 3)]] void SetLogTag(ar_io_file* file, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  remote_file_set_log_tag(file, format, arguments);
  va_end(arguments);
}

TEST_F(OrvelBackEnd, AFileWithAClientOfItsOwnTakesTheDefaultDeadlines) {
  const ar_io_orvel_auth auth = {service_.ClientCertificate().Pem, {}, digest_};
  const std::string host = service_.Gateway().HostPort;
  const auto open = [&](const char* path) {
    return run_in(process_, [&] {
      return ar_io_open_orvel_file(host, auth, nullptr, nullptr, path, KIV_O_RDONLY, &file_,
                                   &error_);
    });
  };
  EXPECT_EQ(open("/1/missing"), -KIV_ERR_NOT_FOUND);
  const ar_io_orvel_timeouts usual = ar_io_orvel_get_dir_timeout(dir_);
  ar_io_orvel_set_timeout(0, 70'000);
  ar_io_orvel_set_timeout(7, 1);
  const int result = open("/1/old");
  ar_io_orvel_set_ops_timeout(&usual);
  ASSERT_EQ(result, 0);
  ar_io_orvel_set_file_timeout(file_, AR_ORVEL_READ + 1, 80'000);
  ar_io_orvel_set_dir_ops_timeout(dir_, &ar_io_orvel_get_file_timeout(file_));
  EXPECT_EQ(ar_io_orvel_get_dir_timeout(dir_),
            (ar_io_orvel_timeouts{70'000, 80'000, 70'000, 70'000, 70'000, 70'000}));
  EXPECT_NE(ar_io_orvel_get_file_client(file_), ar_io_orvel_get_dir_client(dir_));
  EXPECT_FALSE(ar_io_dir_is_local(dir_));

  SetLogTag(file_, "ar#%u", 5U);
  EXPECT_STREQ(orvel_file_get_log_tag(ar_io_file_orvel_get_file(file_)), "ar#5");
  char text[8] = "";
  EXPECT_EQ(remote_file_pread(file_, text, sizeof text, 0, &error_), 6);
  EXPECT_STREQ(text, "backup");
  EXPECT_EQ(remote_file_close(file_, &error_), 0);
}

}  // namespace
