// Archives in folders where other users may write.
#include <grp.h>
#include <sys/fsuid.h>

#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/local.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/upkeep.h"
#include "platform/access_lists.h"
#include "platform/extended_attributes.h"

namespace {

using TestSupport::TempDir;
using TestSupport::WriteFile;

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;
constexpr uid_t kAlice = 1001, kBob = 1002;

// Becomes a member of a group, until this goes.
class GroupMember {
 public:
  static constexpr gid_t kGroup = 2001;

  explicit GroupMember(uid_t user) {
    EXPECT_EQ(setgroups(1, &kGroup), 0);
    EXPECT_EQ(setegid(user), 0);
    EXPECT_EQ(seteuid(user), 0);
  }
  ~GroupMember() {
    EXPECT_EQ(seteuid(0), 0);
    EXPECT_EQ(setegid(0), 0);
    EXPECT_EQ(setgroups(0, nullptr), 0);
  }
};

void Give(const std::string& path, uid_t user, gid_t group, mode_t mode) {
  ASSERT_EQ(lchown(path.c_str(), user, group), 0) << path;
  ASSERT_TRUE(std::filesystem::is_symlink(path) || chmod(path.c_str(), mode) == 0) << path;
}

// Does something as root, or as another user.
void As(uid_t user, const std::function<void()>& act) {
  SCOPED_TRACE(user);
  const auto member = user != 0 ? std::make_unique<GroupMember>(user) : nullptr;
  EmptyPageCache();
  act();
}

// A night, and a look at what it has stored.
void BackUpAndRestore(TestArchive& ar, ar_io_dir* dir) {
  static uint64_t nights = 0;
  const Contents contents = {{"file", Noise(1'500'000, ++nights)}};
  ASSERT_EQ(ar.Open(dir, kCreate), 0) << ar.error.path << ": " << ar.error.message;
  BackUp(ar, contents);
  ASSERT_EQ(ar.Close(), 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar) == contents);
  ar.Reopen(AR_MODE_REWRITE);
  EXPECT_EQ(Validate(ar), 0);
  ar_slice_list list;
  if (ar_slice_list_start(ar, &list) > 0 && archive_get_slice_cnt(ar) > 2) {
    EXPECT_EQ(archive_slice_rm(ar, list.slice.id, nullptr), 0);
  }
  ar_slice_list_release(&list);
  ASSERT_EQ(ar.Close(), 0);
}

CO_TEST(ArchiveStrangers, TheFolderDecidesWhichFilesAndLinksRootTakes) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of other users";
  const TestStorage storage;
  TestArchive ar(storage, kCreate);
  BackUp(ar, {{"file", "somebody's"}});
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name), target = storage.Path("target");
  std::filesystem::rename(path, target);

  constexpr uid_t kNoLink = -1;
  constexpr int kRefused = AR_ERR_ACCESS;
  const struct {
    uid_t folder;
    mode_t mode;
    uid_t link, file;
    int reading, writing;
  } cases[] = {
      {0, 0755, 0, 0, 0, 0},
      {0, 0755, kAlice, 0, 0, 0},
      {kAlice, 0755, kNoLink, kBob, 0, 0},
      {kAlice, 0755, 0, 0, 0, 0},
      {kAlice, 0755, kAlice, kAlice, 0, 0},
      {kAlice, 0755, kAlice, 0, kRefused, kRefused},
      {kAlice, 0755, kAlice, kBob, kRefused, kRefused},
      {0, 0777, kNoLink, kAlice, 0, 0},
      {0, 0777, kAlice, 0, kRefused, kRefused},
      {0, 01777, 0, 0, 0, 0},
      {0, 01777, kNoLink, kAlice, 0, kRefused},
      {0, 01777, kAlice, kAlice, 0, kRefused},
      {kAlice, 01777, kNoLink, kAlice, 0, 0},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    std::filesystem::remove(path);
    if (each.link == kNoLink) {
      std::filesystem::create_hard_link(target, path);
    } else {
      std::filesystem::create_symlink("target", path);
      Give(path, each.link, 0, 0);
    }
    Give(target, each.file, 0, 0600);
    Give(storage.Path(""), each.folder, 0, each.mode);
    for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND}) {
      const int expected = mode == AR_MODE_READONLY ? each.reading : each.writing;
      ASSERT_EQ(ar.Open(storage, mode), expected) << mode;
      if (expected == 0) {
        ASSERT_EQ(ar.Close(), 0);
      } else {
        EXPECT_EQ(ar.error.path, path);
      }
    }
  }
}

// The administrator does it with `sudo`, since the disk is full: the link is root's, the volume a
// member's.
CO_TEST(ArchiveStrangers, AVolumeOfAGroupsArchiveMovesToAnotherDisk) {
  if (geteuid() != 0) GTEST_SKIP() << "needs other users";
  const TestStorage storage;
  const TempDir disk;
  Give(storage.Path(""), 0, GroupMember::kGroup, 02775);
  Give(disk.Path(), 0, 0, 0755);
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  As(kAlice, [&] { BackUpAndRestore(ar, storage); });
  for (const auto& [name, bytes] : storage.Files()) {
    Give(storage.Path(name), kAlice, GroupMember::kGroup, 0660);
  }
  const std::string volume = add_index(ar.name, 1);
  std::filesystem::copy_file(storage.Path(volume), disk / volume);
  Give(disk / volume, kBob, GroupMember::kGroup, 0660);
  std::filesystem::remove(storage.Path(volume));
  std::filesystem::create_symlink(disk / volume, storage.Path(volume));
  for (const uid_t user : {uid_t{0}, kBob, kAlice, uid_t{0}}) {
    As(user, [&] { BackUpAndRestore(ar, storage); });
  }
}

// All its files seem to be root's, as on a disk from another system.
CO_TEST(ArchiveStrangers, AUsersOwnLinkLeadsToADiskThatKnowsNoOwners) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  const TestStorage storage;
  const TempDir disk;
  Give(storage.Path(""), kAlice, kAlice, 0775);
  Give(disk.Path(), 0, 0, 0777);
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  As(kAlice, [&] { BackUpAndRestore(ar, storage); });
  const std::string volume = add_index(ar.name, 1);
  std::filesystem::copy_file(storage.Path(volume), disk / volume);
  Give(disk / volume, 0, 0, 0777);
  std::filesystem::remove(storage.Path(volume));
  As(kAlice, [&] {
    std::filesystem::create_symlink(disk / volume, storage.Path(volume));
    BackUpAndRestore(ar, storage);
  });
}

CO_TEST(ArchiveStrangers, AUserAndRootWriteInTurnWhereEverybodyMayChangeTheFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  const TestStorage storage;
  Give(storage.Path(""), 0, 0, 0777);
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  for (const uid_t user : {kAlice, uid_t{0}, kAlice, uid_t{0}, kAlice}) {
    As(user, [&] { BackUpAndRestore(ar, storage); });
  }
}

// As with fs.protected_regular, where a new file in a folder like /tmp is not its maker's.
kiv_sys_result MakeAndRefuse(const std::string& path, uint32_t flags, uint32_t mode,
                             int& descriptor) {
  const kiv_sys_result opened = kiv_sync_open(path, flags, mode, descriptor);
  if (opened.failed() || (flags & KIV_O_CREAT) == 0) return opened;
  close(descriptor);
  return kiv_sys_result::failure(EACCES);
}

TEST(ArchiveStrangers, RootGoesOnWithItsArchiveOnAShareWhereThatGetsAnotherOwner) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  const TempDir share;
  Give(share.Path(), 0, 0, 01777);
  ar_safe_posix_init({.open = MakeAndRefuse});
  setfsuid(kAlice);  // Also for the runtime's threads, which begin below.
  {
    RunningProcess process;
    run_in(process, [&] {
      const OwnedDir dir = OpenFolder(share.Path());
      TestArchive ar;
      ar.configure = SplitAt(1 << 20);
      for (int night = 0; night < 4; ++night) BackUpAndRestore(ar, dir.get());
    });
  }
  setfsuid(0);
  ar_safe_posix_init({});
}

CO_TEST(ArchiveStrangers, RootPreparesALinkForTheNextVolumeInAUsersFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  for (const uid_t writer : {uid_t{0}, kAlice}) {
    const TestStorage storage;
    const TempDir disk;
    Give(storage.Path(""), kAlice, kAlice, 0755);
    Give(disk.Path(), 0, 0, 0777);
    TestArchive ar;
    ar.configure = SplitAt(1 << 20);
    std::filesystem::create_symlink(disk / "next", storage.Path(add_index(ar.name, 1)));
    As(writer, [&] { BackUpAndRestore(ar, storage); });
    EXPECT_GT(std::filesystem::file_size(disk / "next"), 0U);
  }
}

// What he made behind it would be refused to him and to root from then on.
CO_TEST(ArchiveStrangers, AColleaguesLinkForTheNextVolumeIsRefusedBeforeAnythingIsMade) {
  if (geteuid() != 0) GTEST_SKIP() << "needs other users";
  const TestStorage storage;
  const TempDir disk;
  Give(storage.Path(""), 0, GroupMember::kGroup, 02775);
  Give(disk.Path(), kAlice, GroupMember::kGroup, 02775);
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  BackUp(ar, {{"file", "shared"}});
  ASSERT_EQ(ar.Close(), 0);
  Give(storage.Path(ar.name), kAlice, GroupMember::kGroup, 0660);
  const std::string link = storage.Path(add_index(ar.name, 1));
  std::filesystem::create_symlink(disk / "next", link);
  Give(link, kAlice, GroupMember::kGroup, 0);
  As(kBob, [&] {
    ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), 0);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
    Put(ar, "file", Noise(1'500'000));
    EXPECT_EQ(archive_commit(ar), AR_ERR_ACCESS);
    EXPECT_EQ(archive_get_io_error(ar)->path, link);
    ar.Abandon();
  });
  EXPECT_FALSE(std::filesystem::exists(disk / "next"));
  for (const uid_t user : {kBob, uid_t{0}}) {
    As(user, [&] {
      ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
      ASSERT_EQ(ar.Close(), 0);
    });
  }
}

// Where others may change the folder, a look at its beginning shows whether it still is a volume.
CO_TEST(ArchiveStrangers, ARemovalReadsNoWholeVolume) {
  uint64_t bytes_read[2] = {};
  size_t volumes = 0;
  for (const bool is_shared : {false, true}) {
    const TestStorage storage;
    FaultyDir watched(storage);
    TestArchive ar(watched.get(), kCreate, SplitAt(1 << 20));
    for (int slice = 0; slice < 3; ++slice) BackUp(ar, {{"file", Noise(4'000'000, slice)}});
    ASSERT_EQ(ar.Close(), 0);
    volumes = storage.Files().size();
    ASSERT_EQ(chmod(storage.Path("").c_str(), is_shared ? 0775 : 0755), 0);
    watched.calls.clear();
    ar.Reopen(AR_MODE_REWRITE);
    EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
    EXPECT_EQ(archive_punch_holes(ar), 0);
    ASSERT_EQ(ar.Close(), 0);
    for (const FaultyDir::Call& call : watched.calls) {
      if (call.op == "read") bytes_read[is_shared] += call.length;
    }
  }
  EXPECT_LE(bytes_read[true], bytes_read[false] + volumes * (64 << 10));
}

// Another user may have the file open that he has laid, or keep another name of it.
CO_TEST(ArchiveStrangers, AnEmptyFileThatAnotherUserHasLaidGetsNothing) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  const TestStorage storage;
  const std::string his = storage.Path("his");
  Give(storage.Path(""), 0, GroupMember::kGroup, 02775);
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  for (int night = 0; night < 3; ++night) {
    const std::string next = storage.Path(add_index(ar.name, storage.Files().size() - night));
    const std::string kept = his + std::to_string(night);
    WriteFile(next, "");
    Give(next, kAlice, 0, 0666);
    std::filesystem::create_hard_link(next, kept);
    BackUpAndRestore(ar, storage);
    EXPECT_GT(std::filesystem::file_size(next), 0U);
    EXPECT_EQ(std::filesystem::file_size(kept), 0U);
  }
}

// As free space, it would be written into.
CO_TEST(ArchiveStrangers, WhatTakesTheNameOfAVolumeStaysAsItIs) {
  const struct {
    bool by_link;
    std::string bytes;
  } cases[] = {
      {true, std::string(2'000'000, 'x')}, {false, std::string(2'000'000, 'x')}, {false, ""}};
  for (const auto& [by_link, bytes] : cases) {
    SCOPED_TRACE(std::to_string(by_link) + ' ' + std::to_string(bytes.size()));
    const TestStorage storage;
    ASSERT_EQ(chmod(storage.Path("").c_str(), 0770), 0);
    TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE, SplitAt(1 << 20));
    BackUp(ar, {{"file", Noise(3'000'000)}});
    BackUp(ar, {{"next", Noise(500'000, 1)}});
    ASSERT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
    ASSERT_EQ(ar.Close(), 0);
    const std::string volume = storage.Path(add_index(ar.name, 1)), other = storage.Path("other");
    WriteFile(other, bytes);
    std::filesystem::remove(volume);
    if (by_link) {
      std::filesystem::create_symlink("other", volume);
    } else {
      std::filesystem::create_hard_link(other, volume);
    }
    EmptyPageCache();
    if (ar.Open(storage, AR_MODE_REWRITE) == 0) {
      archive_slice_create(ar, AR_SLICE_FULL);
      Put(ar, "new", Noise(2'000'000, 2));
      EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
      ar.Abandon();
    }
    EXPECT_TRUE(TestSupport::ReadFile(other) == bytes);
  }
}

// By its mode, or by an access list where each of them has a group of his own.
CO_TEST(ArchiveStrangers, TheUsersOfAGroupWriteAnArchiveInTurn) {
  if (geteuid() != 0) GTEST_SKIP() << "needs two users";
  using namespace std::string_literals;
  const std::string list =  // user::rw- group::--- group:2001:rw- mask::rw- other::---
      "\2\0\0\0\x01\0\6\0\xff\xff\xff\xff\x04\0\0\0\xff\xff\xff\xff\x08\0\6\0\xd1\x07\0\0"
      "\x10\0\6\0\xff\xff\xff\xff\x20\0\0\0\xff\xff\xff\xff"s;
  for (const bool by_list : {false, true}) {
    SCOPED_TRACE(by_list);
    const TestStorage storage;
    const std::string folder = storage.Path("");
    ASSERT_EQ(chown(folder.c_str(), 0, GroupMember::kGroup), 0);
    ASSERT_EQ(chmod(folder.c_str(), 0770), 0);
    FaultyDir watched(storage);
    TestArchive ar;
    ar.configure = SplitAt(1 << 20);
    uint32_t slices = 0;
    const auto back_up = [&] {
      BackUp(ar, {{"file", Noise(3'000'000, ++slices)}});
      EXPECT_EQ(ar.Close(), 0);
    };
    {
      const GroupMember first(1001);
      ASSERT_EQ(ar.Open(watched.get(), kCreate), 0);
      BackUp(ar, {{"file", "shared"}});
      ASSERT_EQ(ar.Close(), 0);
      const std::string path = storage.Path(ar.name);
      if (by_list) {
        ASSERT_EQ(Platform::SetAttribute(path.c_str(), Platform::kAccessListName, list), 0);
      } else {
        ASSERT_EQ(chown(path.c_str(), -1, GroupMember::kGroup), 0);
        ASSERT_EQ(chmod(path.c_str(), 0660), 0);
      }
      ASSERT_EQ(ar.Open(watched.get(), AR_MODE_APPEND), 0);
      back_up();
    }
    std::string next;
    {
      const GroupMember second(1002);
      ASSERT_EQ(ar.Open(watched.get(), AR_MODE_APPEND), 0);
      back_up();
      // He is killed just as a volume begins, before the others may open it.
      next = add_index(ar.name, storage.Files().size());
      watched.judge = [&](const FaultyDir::Call& call) {
        const bool is_killed = call.name == next && call.op == "size";
        return FaultyDir::Fate{.error = is_killed ? KIV_ERR_IO : KIV_ERR_OK};
      };
      ASSERT_EQ(ar.Open(watched.get(), AR_MODE_APPEND), 0);
      ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
      Put(ar, "lost", Noise(3'000'000, 9));
      EXPECT_LT(archive_commit(ar), 0);
      ar.Abandon();
      watched.judge = {};
    }
    for (const uid_t user : {1001, 0, 1002}) {
      SCOPED_TRACE(user);
      const auto member = user != 0 ? std::make_unique<GroupMember>(user) : nullptr;
      EmptyPageCache();
      ASSERT_EQ(ar.Open(watched.get(), AR_MODE_READONLY), 0);
      ar.Reopen(AR_MODE_APPEND);
      EXPECT_EQ(Validate(ar), 0);
      back_up();
    }
    struct stat status;
    for (const auto& [name, bytes] : storage.Files()) {
      ASSERT_EQ(stat(storage.Path(name).c_str(), &status), 0);
      EXPECT_EQ(status.st_mode & 0777, 0660U) << name;
      EXPECT_TRUE(by_list || status.st_gid == GroupMember::kGroup) << name;
    }
  }
}

// Another archive has the name for a moment, just as the first volume is opened.
CO_TEST(ArchiveStrangers, TheOpenFirstVolumeTellsWhichVolumesFollow) {
  const TestStorage storage, others;
  for (const TestStorage* each : {&storage, &others}) {
    TestArchive ar(*each, kCreate, SplitAt(1 << 20));
    for (int slice = 0; slice < 8; ++slice) BackUp(ar, {{"file", Noise(300'000, slice)}});
    ASSERT_EQ(ar.Close(), 0);
  }
  const std::string first = storage.Path(TestArchive::kName), away = storage.Path("away");
  std::filesystem::rename(first, away);
  std::filesystem::copy_file(others.Path(TestArchive::kName), first);
  FaultyDir watched(storage);
  bool is_open = false;
  watched.judge = [&](const FaultyDir::Call& call) {
    is_open |= call.name == TestArchive::kName && call.op == "lock";
    if (is_open && call.op == "list" && std::filesystem::exists(away)) {
      std::filesystem::rename(first, storage.Path("laid"));
      std::filesystem::rename(away, first);
    }
    return FaultyDir::Fate{};
  };
  TestArchive ar;
  EmptyPageCache();
  if (ar.Open(watched.get(), AR_MODE_REWRITE) == 0) {
    EXPECT_LT(archive_get_slice_cnt(ar), 8U) << "It is made of two archives.";
    ar.Abandon();
  }
  ASSERT_FALSE(std::filesystem::exists(away));
  ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
  EXPECT_TRUE(Shown(ar) == (Contents{{"file", Noise(300'000, 7)}}));
}

}  // namespace
