#include "libvornik/local.h"

#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/vfs.h>

#include <filesystem>
#include <latch>
#include <optional>
#include <set>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/io/testing/owned_handles.h"
#include "libvornik/io/testing/pretended_share.h"
#include "tests/support/temp_dir.h"

namespace {

namespace fs = std::filesystem;
using TestSupport::ReadFile;
using TestSupport::TempDir;
using TestSupport::WriteFile;

constexpr uint32_t kCreate = KIV_O_RDWR | KIV_O_CREAT;

OwnedDir OpenDir(const std::string& path, const ar_io_token* token = nullptr) {
  ar_io_dir* dir = nullptr;
  EXPECT_EQ(ar_io_open_local_dir(path, token, &dir, nullptr), 0);
  return OwnedDir(dir);
}

int Lock(const OwnedFile& file, ar_lock_kind kind) {
  return file->ops.lock(file.get(), kind, nullptr);
}

CO_TEST(LocalBackEnd, WritesPunchesAndReadsAFile) {
  const TempDir folder;
  const OwnedDir dir = OpenDir(folder.Path());
  EXPECT_EQ(dir->features, 0x7u);
  OwnedFile file = OpenIn(dir, "a", kCreate);
  const ar_io_file_ops ops = file->ops;
  std::string bulk(5 << 20, 'x');
  EXPECT_EQ(ops.pwrite(file.get(), 0, bulk.data(), bulk.size(), 0, nullptr), 5 << 20);
  const std::vector<ar_io_range> holes = {{0, 4096}, {8192, uint64_t{1} << 32}};
  EXPECT_EQ(ops.punch_holes(file.get(), holes, nullptr), 0);
  EXPECT_EQ(ops.trunc(file.get(), 8193, nullptr), 0);
  char text[] = "abcd";
  const std::vector<iovec> pieces = {{text + 2, 2}, {text, 2}};
  EXPECT_EQ(ops.pwritev(file.get(), 0, pieces, 8193, nullptr), 4);
  EXPECT_EQ(ops.sync(file.get(), 0, nullptr), 0);
  EXPECT_EQ(dir->ops.sync(dir.get(), nullptr), 0);
  const std::string expected = std::string(4096, 0) + std::string(4096, 'x') + '\0' + "cdab";
  EXPECT_EQ(ReadFile(folder / "a"), expected);

  file = OpenIn(dir, "a", kCreate);
  uint64_t size = 0;
  EXPECT_EQ(ops.get_file_size(file.get(), &size, nullptr), 0);
  EXPECT_EQ(size, 8197u);
  kiv_stat status;
  EXPECT_EQ(ops.stat(file.get(), &status, nullptr), 0);
  EXPECT_EQ(status.mode, KIV_S_IFREG | 0600);

  file = OpenIn(dir, folder / "a", KIV_O_RDONLY);
  EXPECT_EQ(file->ops.preadv(file.get(), pieces, 8194, nullptr), 3);
  EXPECT_STREQ(text, "bbda");
  EXPECT_FALSE(file->ops.pwrite || file->ops.pwritev || file->ops.sync || file->ops.trunc ||
               file->ops.punch_holes);
  OpenIn(dir, folder / "new", kCreate, -KIV_ERR_NOT_FOUND);
}

CO_TEST(LocalBackEnd, ChangesAndListsADirectoryAndRecordsTheFirstFailure) {
  const TempDir folder;
  const OwnedDir dir = OpenDir(folder.Path());
  const ar_io_dir_ops& ops = dir->ops;
  WriteFile(folder / "old", "123");
  WriteFile(folder / "gone", "");
  EXPECT_EQ(ops.mkdir(dir.get(), "sub", nullptr), 0);
  EXPECT_EQ(ops.rename_file(dir.get(), "old", "new", nullptr), 0);
  EXPECT_EQ(ops.unlink_file(dir.get(), "gone", nullptr), 0);
  kiv_stat status;
  EXPECT_EQ(ops.stat(dir.get(), "sub", 0, &status, nullptr), 0);
  EXPECT_EQ(status.mode, KIV_S_IFDIR | 0700);

  EXPECT_THAT(NamesIn(dir), testing::UnorderedElementsAre("new", "sub/"));

  ar_error error;
  EXPECT_EQ(ops.unlink_file(dir.get(), "gone", &error), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(ops.mkdir(dir.get(), "sub", &error), -KIV_ERR_EXISTS);
  EXPECT_EQ(error.code, ENOENT);
  EXPECT_EQ(error.kind, AR_ERROR_KIND_ERRNO);
  EXPECT_EQ(error.message, "No such file or directory");
  EXPECT_EQ(error.path, dir->path + "/gone");
  EXPECT_STREQ(error.operation, "kiv_sync_unlink");

  fs::remove_all(folder.Path());
  EXPECT_EQ(ops.sync(dir.get(), nullptr), -KIV_ERR_NOT_FOUND);
}

CO_TEST(LocalBackEnd, ListsManyNamesWithoutAWaitForEach) {
  constexpr int kFiles = 2500;
  const TempDir folder;
  for (int i = 0; i < kFiles; ++i) WriteFile(folder / std::to_string(i), "");
  const OwnedDir dir = OpenDir(folder.Path());
  // Gets a turn only while the listing waits.
  int turns = 0;
  bool listed = false;
  const kiv_co_ref other = spawn([&] {
    for (; !listed; ++turns) kiv_co_schedule();
  });

  kiv_dirent* entry = nullptr;
  std::set<std::string> names;
  int waits = 0;
  for (int found = dir->ops.find_first(dir.get(), 0, &entry, nullptr); found > 0;) {
    names.insert(entry->name);
    const int before = turns;
    found = dir->ops.find_next(dir.get(), entry, nullptr);
    waits += turns != before;
  }
  dir->ops.find_close(dir.get(), entry);
  listed = true;
  kiv_co_join(other);
  EXPECT_EQ(names.size(), size_t{kFiles});
  EXPECT_LT(waits, 10);
}

CO_TEST(LocalBackEnd, AWriteBeyondTheFileSizeLimitFails) {
  const TempDir folder;
  const OwnedFile file = OpenIn(OpenDir(folder.Path()), "a", kCreate);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit small = {4096, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const std::string bytes(4096, 'x');
  EXPECT_EQ(file->ops.pwrite(file.get(), 0, bytes.data(), 4096, 0, nullptr), 4096);
  EXPECT_LT(file->ops.pwrite(file.get(), 0, bytes.data(), 4096, 4096, nullptr), 0);
  setrlimit(RLIMIT_FSIZE, &usual);
}

CO_TEST(LocalBackEnd, RemovingATreeEntersNoLink) {
  const TempDir folder;
  fs::create_directories(folder / "tree/a/b");
  fs::create_directories(folder / "kept");
  WriteFile(folder / "tree/a/b/file", "");
  WriteFile(folder / "kept/file", "kept");
  fs::create_directory_symlink(folder / "kept", folder / "tree/a/link");
  fs::create_directory_symlink(folder / "kept", folder / "link");
  const OwnedDir dir = OpenDir(folder.Path());

  for (const std::string& name :
       std::vector<std::string>{"link", "link/", "link/.", "tree/a/link/..", folder / "link"})
    EXPECT_LT(dir->ops.rmdir(dir.get(), name, 1, nullptr), 0) << name;
  EXPECT_EQ(dir->ops.rmdir(dir.get(), "tree", 0, nullptr), -KIV_ERR_NOT_EMPTY);
  EXPECT_EQ(dir->ops.rmdir(dir.get(), "tree/", 1, nullptr), 0);
  EXPECT_FALSE(fs::exists(folder / "tree"));
  EXPECT_TRUE(fs::exists(folder / "kept/file"));
}

CO_TEST(LocalBackEnd, ReadersGoOnBesideOneWriterAndTheExclusiveHolderIsAlone) {
  const TempDir folder;
  const OwnedDir dir = OpenDir(folder.Path());
  const OwnedFile files[] = {OpenIn(dir, "a", kCreate), OpenIn(dir, "a", kCreate),
                             OpenIn(dir, "a", kCreate)};
  constexpr int kLocked = -KIV_ERR_LOCKED;
  const struct {
    int who;
    ar_lock_kind kind;
    int result;
  } steps[] = {
      {0, AR_LOCK_READ, 0},
      {1, AR_LOCK_READ, 0},
      {2, AR_LOCK_EXCLUSIVE, kLocked},  // It keeps nothing.
      {1, AR_LOCK_NONE, 0},
      {1, AR_LOCK_WRITE, 0},
      {1, AR_LOCK_EXCLUSIVE, kLocked},  // It stays the writer.
      {2, AR_LOCK_WRITE, kLocked},
      {0, AR_LOCK_NONE, 0},
      {1, AR_LOCK_EXCLUSIVE, 0},
      {0, AR_LOCK_READ, kLocked},
      {1, AR_LOCK_WRITE, 0},
      {0, AR_LOCK_READ, 0},
      {2, AR_LOCK_WRITE, kLocked},
      {1, AR_LOCK_NONE, 0},
      {2, AR_LOCK_WRITE, 0},
  };
  for (const auto& step : steps)
    EXPECT_EQ(Lock(files[step.who], step.kind), step.result) << &step - steps;
}

bool IsCached(const OwnedFile& file) {
  void* page = mmap(nullptr, 1, PROT_READ, MAP_SHARED,
                    kiv_co_file_fd(ar_io_file_local_get_file(file.get())), 0);
  unsigned char state = 0;
  EXPECT_EQ(mincore(page, 1, &state), 0);
  munmap(page, 1);
  return (state & 1) != 0;
}

CO_TEST(LocalBackEnd, OnAShareTheOpeningLocksAndDropsCachedPages) {
  const TempDir folder;
  struct statfs volume;
  ASSERT_EQ(statfs(folder.Path().c_str(), &volume), 0);
  const PretendedShare share(folder.Path());
  const OwnedDir dir = OpenDir(folder.Path());
  EXPECT_EQ(dir->features, 0x605u);

  OwnedFile writer = OpenIn(dir, "a", kCreate);
  EXPECT_EQ(writer->ops.pwrite(writer.get(), 0, "x", 1, 0, nullptr), 1);
  OpenIn(dir, "a", kCreate, -KIV_ERR_LOCKED);
  OpenIn(dir, "a", KIV_O_RDONLY, -KIV_ERR_LOCKED);
  writer.reset();

  const OwnedFile reader = OpenIn(dir, "a", KIV_O_RDONLY);
  const bool keeps_pages = volume.f_type == TMPFS_MAGIC || volume.f_type == OVERLAYFS_SUPER_MAGIC;
  EXPECT_TRUE(keeps_pages || !IsCached(reader));
  EXPECT_EQ(Lock(OpenIn(dir, "a", KIV_O_RDONLY), AR_LOCK_EXCLUSIVE), 0);
  OpenIn(dir, "a", kCreate, -KIV_ERR_LOCKED);
}

CO_TEST(LocalBackEnd, AFileSystemWithoutLocksIsToldAsOne) {
  const TempDir folder;
  const OwnedFile file = OpenIn(OpenDir(folder.Path()), "a", kCreate);
  ar_safe_posix_init({.open = [](const std::string&, uint32_t, uint32_t,
                                 int&) { return kiv_sys_result::failure(ENOLCK); },
                      .lock = [](int, kiv_lock_type, int64_t,
                                 int64_t) { return kiv_sys_result::failure(EOPNOTSUPP); }});
  ar_error errors[2];
  ar_io_file* none = nullptr;
  EXPECT_EQ(file->ops.lock(file.get(), AR_LOCK_WRITE, &errors[0]), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(ar_io_open_local_file(folder / "b", kCreate, nullptr, &none, &errors[1]),
            -KIV_ERR_NOT_SUPPORTED);
  for (const ar_error& error : errors) EXPECT_THAT(error.message, testing::HasSubstr("no locks"));
  ar_safe_posix_init({});
}

// As a program has one that another thread is just starting.
CO_TEST(LocalBackEnd, ACopyOfTheDescriptorKeepsNoLockOfAClosedFile) {
  for (const bool on_share : {false, true}) {
    const TempDir folder;
    std::optional<PretendedShare> share;
    if (on_share) share.emplace(folder.Path());
    const OwnedDir dir = OpenDir(folder.Path());
    for (const ar_lock_kind kind : {AR_LOCK_WRITE, AR_LOCK_EXCLUSIVE}) {
      OwnedFile file = OpenIn(dir, "a", kCreate);
      EXPECT_EQ(Lock(file, kind), 0);
      const int copy = dup(kiv_co_file_fd(ar_io_file_local_get_file(file.get())));
      file.reset();
      EXPECT_EQ(Lock(OpenIn(dir, "a", kCreate), AR_LOCK_EXCLUSIVE), 0) << on_share << kind;
      close(copy);
    }
  }
}

CO_TEST(LocalBackEnd, ATokenIsReleasedOnceWithItsLastHandle) {
  const TempDir folder;
  int releases = 0;
  const ar_io_token token = {.context = &releases,
                             .retry = [](void*, void*) { return 7; },
                             .release = [](void* count) { ++*static_cast<int*>(count); }};
  ar_io_dir* sub = nullptr;
  EXPECT_EQ(ar_io_open_local_dir(folder / "none", &token, &sub, nullptr), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(releases, 1);

  OwnedDir dir = OpenDir(folder.Path(), &token);
  ASSERT_EQ(dir->ops.open_dir(dir.get(), "sub", &sub, nullptr), 0);
  dir.reset();
  EXPECT_EQ(releases, 1);
  EXPECT_EQ(ar_io_dir_local_retry(sub, nullptr), 7);
  ar_io_dir_put(sub);
  EXPECT_EQ(releases, 2);
}

CO_TEST(LocalBackEnd, AFailureOfTheProgramsOwnCloseIsReported) {
  const TempDir folder;
  ar_safe_posix_init({.close = [](int descriptor) {
    EXPECT_EQ(kiv_co_file_close_fd(descriptor), KIV_OK);
    return kiv_sys_result::failure(EDQUOT);
  }});
  ar_io_file* file = OpenIn(OpenDir(folder.Path()), "a", kCreate).release();
  EXPECT_EQ(file->ops.close(file, nullptr), -KIV_ERR_NO_SPACE);
  ar_safe_posix_init({});
}

CO_TEST(LocalBackEnd, AFileSystemThatHangsHoldsUpNobodyOnTheOthers) {
  static std::latch answer(1);
  ar_safe_posix_init({.open = [](const std::string& path, uint32_t flags, uint32_t mode, int& fd) {
    if (path.starts_with("/proc/")) answer.wait();
    return kiv_sync_open(path, flags, mode, fd);
  }});
  std::vector<kiv_co_ref> hung;
  for (int i = 0; i < 100; ++i) {
    hung.push_back(spawn([] {
      ar_io_file* file = nullptr;
      EXPECT_LT(ar_io_open_local_file("/proc/self/none", KIV_O_RDONLY, nullptr, &file, nullptr), 0);
    }));
  }
  settle();
  const kiv_co_ref backup = spawn([] {
    const TempDir folder;
    const OwnedFile file = OpenIn(OpenDir(folder.Path()), "a", kCreate);
    EXPECT_EQ(file->ops.pwrite(file.get(), 0, "a", 1, 0, nullptr), 1);
    EXPECT_EQ(file->ops.sync(file.get(), 0, nullptr), 0);
  });
  EXPECT_EQ(kiv_co_join_timeout(backup, 20'000), KIV_OK);
  answer.count_down();
  kiv_co_join(backup);
  for (const kiv_co_ref& each : hung) kiv_co_join(each);
  ar_safe_posix_init({});
}

TEST(LocalBackEnd, SplitsAndJoinsPaths) {
  std::string_view cases[][3] = {{"/a/b", "/a", "b"}, {"/a", "/", "a"}, {"a/", "a", ""}};
  for (auto [path, folder, name] : cases) {
    EXPECT_EQ(ar_io_append_local_path(folder, name), name.empty() ? folder : path);
    EXPECT_EQ(ar_io_get_dir_path(&path), folder);
    EXPECT_EQ(path, name);
  }
  std::string_view bare = "a";
  EXPECT_EQ(ar_io_get_dir_path(&bare), ".");
  EXPECT_EQ(bare, "a");
}

}  // namespace
