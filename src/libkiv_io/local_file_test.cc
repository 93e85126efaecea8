#include "libkiv_io/local_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "libkiv_io/listing.h"
#include "libkiv_io/random.h"
#include "libkiv_io/testing/co_test.h"
#include "platform/unique_fd.h"
#include "tests/support/lease.h"
#include "tests/support/temp_dir.h"

namespace {

using TestSupport::ReadFile;
using TestSupport::TempDir;
using TestSupport::WriteFile;

CO_TEST(LocalFile, OpenFlagsAreTheLibrariesOwn) {
  const TempDir folder;
  const struct {
    std::uint32_t flags;
    int error;
    const char* content;
  } cases[] = {{0x202, 0, "Xld"},      {0x601, 0, "X"},     {0x621, 0, "X"},
               {0xA02, EEXIST, "old"}, {0x0, EBADF, "old"}, {0x3, EINVAL, "old"},
               {0x1002, EINVAL, "old"}};
  for (const auto& each : cases) {
    WriteFile(folder / "file", "old");
    kiv_co_file_ptr file;
    kiv_sys_result result = kiv_co_file_open(folder / "file", each.flags, 0600, file);
    if (result.ok()) result = kiv_co_file_write(*file, "X", 1, 0);
    EXPECT_EQ(result.errno_value(), each.error) << each.flags;
    EXPECT_EQ(kiv_co_file_close(std::move(file)), KIV_OK);
    EXPECT_EQ(ReadFile(folder / "file"), each.content) << each.flags;
  }
}

CO_TEST(LocalFile, OpeningWaitsForNoPipeButForALease) {
  const TempDir folder;
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  kiv_co_file_ptr file;
  for (const std::uint32_t flags : {KIV_O_RDONLY, KIV_O_WRONLY, KIV_O_RDWR | KIV_O_CREAT}) {
    EXPECT_EQ(kiv_co_file_open(folder / "pipe", flags, 0600, file).errno_value(), ENOTSUP);
  }

  const Platform::UniqueFd leased(open((folder / "file").c_str(), O_RDWR | O_CREAT, 0600));
  TestSupport::KeepOpenersWaiting(leased.Get(), true);
  const kiv_co_ref opening =
      spawn([&] { EXPECT_EQ(kiv_co_file_open(folder / "file", KIV_O_RDWR, 0, file), KIV_OK); });
  kiv_co_sleep(50);
  EXPECT_FALSE(kiv_co_is_done(opening));
  TestSupport::KeepOpenersWaiting(leased.Get(), false);
  kiv_co_join(opening);
  EXPECT_EQ(fcntl(kiv_co_file_fd(*file), F_GETFL) & O_NONBLOCK, 0);
}

CO_TEST(LocalFile, TransfersAtOffsetsAndTellsItsSize) {
  const TempDir folder;
  kiv_co_file_ptr file;
  ASSERT_EQ(kiv_co_file_open(folder / "file", KIV_O_RDWR | KIV_O_CREAT, 0600, file), KIV_OK);
  char text[] = "abcdef";
  const iovec pieces[] = {{text + 4, 2}, {text, 2}, {text + 2, 2}};
  EXPECT_EQ(kiv_co_file_writev(*file, pieces, 1).count(), 6u);
  EXPECT_EQ(file->kiv_co_file::writev(pieces, 7).count(), 6u);
  EXPECT_EQ(kiv_co_file_sync(*file), KIV_OK);
  EXPECT_EQ(kiv_co_file_ftruncate(kiv_co_file_fd(*file), 12), KIV_OK);
  EXPECT_EQ(ReadFile(folder / "file").substr(1), "efabcdefabc");
  EXPECT_EQ(file->kiv_co_file::readv(pieces, 8).count(), 4u);
  EXPECT_STREQ(text, "bccdfa");
  EXPECT_EQ(kiv_co_file_read(*file, text, 6, 10).count(), 2u);

  kiv_stat status;
  EXPECT_EQ(kiv_co_file_fstat(kiv_co_file_fd(*file), status), KIV_OK);
  EXPECT_EQ(status.mode, KIV_S_IFREG | 0600);
  EXPECT_EQ(status.size, 12u);
  EXPECT_NEAR(status.mtime_us / 1000, get_real_time_ms(), 300'000);
}

CO_TEST(LocalFile, LocksBelongToTheOpening) {
  const TempDir folder;
  kiv_co_file_ptr first, second;
  ASSERT_EQ(kiv_co_file_open(folder / "file", 0x222, 0600, first), KIV_OK);
  ASSERT_EQ(kiv_co_file_open(folder / "file", 0x2, 0600, second), KIV_OK);
  EXPECT_NE(flock(kiv_co_file_fd(*second), LOCK_SH | LOCK_NB), 0);
  const auto lock = [](const kiv_co_file_ptr& file, kiv_lock_type type) {
    return kiv_co_file_lock(kiv_co_file_fd(*file), type, INT64_MAX - 1, 1);
  };
  EXPECT_EQ(lock(first, kiv_lock_type::shared), KIV_OK);
  EXPECT_EQ(lock(second, kiv_lock_type::shared), KIV_OK);
  EXPECT_EQ(lock(second, kiv_lock_type::exclusive), KIV_TRY_AGAIN);
  EXPECT_EQ(lock(first, kiv_lock_type::unlocked), KIV_OK);
  EXPECT_EQ(lock(second, kiv_lock_type::exclusive), KIV_OK);
}

CO_TEST(LocalFile, AnOpeningThatCannotLockFailsAtOnceAndEmptiesNothing) {
  const TempDir folder;
  WriteFile(folder / "file", "old");
  constexpr std::uint32_t kEmpty = KIV_O_RDWR | KIV_O_TRUNC | KIV_O_EXLOCK;
  kiv_co_file_ptr reader, writer;
  ASSERT_EQ(kiv_co_file_open(folder / "file", KIV_O_SHLOCK, 0, reader), KIV_OK);
  EXPECT_EQ(kiv_co_file_open(folder / "file", kEmpty, 0, writer), KIV_TRY_AGAIN);
  EXPECT_EQ(ReadFile(folder / "file"), "old");
  reader.reset();
  EXPECT_EQ(kiv_co_file_open(folder / "file", kEmpty, 0, writer), KIV_OK);
  EXPECT_EQ(ReadFile(folder / "file"), "");
  EXPECT_EQ(kiv_co_file_open(folder / "file", KIV_O_SHLOCK, 0, reader), KIV_TRY_AGAIN);
}

CO_TEST(LocalFile, ReadsAllWhateverPartOfItTheHostHasCached) {
  const TempDir folder;
  std::string content(200'000, 0);
  ASSERT_TRUE(kiv_get_urandom(content.data(), content.size()).ok());
  WriteFile(folder / "file", content);
  kiv_co_file_ptr file;
  ASSERT_EQ(kiv_co_file_open(folder / "file", KIV_O_RDWR, 0, file), KIV_OK);
  for (const std::size_t cached : {0, 4096, 65536, 200'000}) {
    ASSERT_EQ(kiv_sync_drop_cache(kiv_co_file_fd(*file)), KIV_OK);
    ASSERT_EQ(kiv_co_file_write(*file, content.data(), cached, 0).count(), cached);
    std::string head(10'000, 0), tail(200'000, 0);
    const iovec pieces[] = {{head.data(), head.size()}, {tail.data(), tail.size()}};
    EXPECT_EQ(kiv_co_file_readv(*file, pieces, 7).count(), content.size() - 7);
    EXPECT_TRUE((head + tail).starts_with(content.substr(7))) << cached;
  }
  EXPECT_EQ(kiv_co_file_read(*file, content.data(), 1, UINT64_MAX).errno_value(), EINVAL);
}

CO_TEST(LocalFile, ReadingFromTheHostsCacheLetsOthersRun) {
  const TempDir folder;
  WriteFile(folder / "file", "x");
  kiv_co_file_ptr file;
  ASSERT_EQ(kiv_co_file_open(folder / "file", KIV_O_RDONLY, 0, file), KIV_OK);
  const kiv_co_ref other = spawn([] { kiv_co_sleep(5); });
  const std::uint64_t limit = get_abs_time_ms() + 20'000;
  char byte = 0;
  while (!kiv_co_is_done(other) && get_abs_time_ms() < limit)
    ASSERT_EQ(kiv_co_file_read(*file, &byte, 1).count(), 1u);
  EXPECT_TRUE(kiv_co_is_done(other));
}

CO_TEST(LocalFile, ListsAndChangesDirectories) {
  const TempDir folder;
  WriteFile(folder / "old", "12345");
  EXPECT_EQ(kiv_sync_rename(folder / "old", folder / "file"), KIV_OK);
  EXPECT_EQ(kiv_sync_mkdir(folder / "sub", 0700), KIV_OK);
  ASSERT_EQ(symlink("sub", (folder / "link").c_str()), 0);

  for (const std::uint32_t flags : {0u, KIV_DIRENT_STAT}) {
    std::map<std::string, kiv_stat> seen;
    kiv_dirent_ptr entry;
    kiv_sys_result result = kiv_co_dirent_first(folder.Path(), flags, entry);
    for (; result.count() > 0; result = kiv_co_dirent_next(*entry)) seen[entry->name] = entry->stat;
    EXPECT_EQ(result, KIV_OK);
    kiv_co_dirent_close(std::move(entry));
    EXPECT_EQ(seen.size(), 3u);
    EXPECT_EQ(seen["sub"].mode & KIV_S_IFMT, KIV_S_IFDIR);
    EXPECT_NE(seen["link"].mode & KIV_S_IFMT, KIV_S_IFDIR);
    EXPECT_TRUE(flags == 0 || seen["file"].size == 5);
  }
  kiv_dirent_ptr entry;
  EXPECT_EQ(kiv_dirent_first(folder / "none", 0, entry).to_err(), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(kiv_dirent_first(folder / "sub", 0, entry), kiv_sys_result::counted(0));
  EXPECT_TRUE(entry);
  EXPECT_EQ(kiv_co_file_unlink(folder / "sub").to_err(), -KIV_ERR_IS_DIR);
  EXPECT_EQ(kiv_sync_rmdir(folder.Path()).to_err(), -KIV_ERR_NOT_EMPTY);
}

TEST(LocalFile, AFolderThatMayNotBeLookedAtHidesNoOther) {
  constexpr uid_t kSomebodyElse = 65534;
  const TempDir folder;
  for (const char* name : {"one", "two"}) ASSERT_EQ(kiv_sync_mkdir(folder / name, 0700), KIV_OK);
  chmod(folder.Path().c_str(), 0444);  // Its names may be read, and no more.
  setfsuid(kSomebodyElse);             // Root would be refused nothing.
  int folders = 0;
  kiv_dirent_ptr entry;
  kiv_sys_result result = kiv_dirent_first(folder.Path(), KIV_DIRENT_STAT, entry);
  for (; result.count() > 0; result = kiv_dirent_next(*entry)) {
    folders += entry->stat.mode == KIV_S_IFDIR;
  }
  setfsuid(geteuid());
  chmod(folder.Path().c_str(), 0700);
  EXPECT_EQ(result, KIV_OK);
  EXPECT_EQ(folders, 2);
}

}  // namespace
