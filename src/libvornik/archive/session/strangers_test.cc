// Archives in folders where other users may write.
#include <grp.h>

#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/upkeep.h"
#include "platform/access_lists.h"
#include "platform/extended_attributes.h"

namespace {

using TestSupport::WriteFile;

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

CO_TEST(ArchiveStrangers, NothingThatAnotherUserHasLaidIsWritten) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  constexpr uid_t kStranger = 65534;
  const TestStorage storage;
  TestArchive ar;
  const std::string path = storage.Path(ar.name);
  const std::string target = storage.Path("target");
  const auto expect_refused = [&](const char* what) {
    SCOPED_TRACE(what);
    EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_ACCESS);
    EXPECT_EQ(ar.error.path, path);
    std::filesystem::remove(path);
  };
  WriteFile(path, "");
  ASSERT_EQ(chown(path.c_str(), kStranger, 0), 0);
  expect_refused("a file");
  std::filesystem::create_symlink(target, path);
  ASSERT_EQ(lchown(path.c_str(), kStranger, 0), 0);
  expect_refused("a link");
  EXPECT_FALSE(std::filesystem::exists(target));
  WriteFile(target, "");
  std::filesystem::create_hard_link(target, path);
  expect_refused("another name of a file of ours");

  // What we have prepared ourselves is taken.
  std::filesystem::remove(target);
  WriteFile(target, "");
  ASSERT_EQ(chmod(target.c_str(), 0666), 0);
  std::filesystem::create_symlink(target, path);
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  BackUp(ar, {{"file", "ours"}});
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600U);
  ASSERT_EQ(ar.Close(), 0);

  // A stranger's archive goes on in a folder of a group, but not where everybody may write.
  ASSERT_EQ(chown(path.c_str(), kStranger, 0), 0);
  ar.Reopen(AR_MODE_APPEND);
  ASSERT_EQ(ar.Close(), 0);
  ASSERT_EQ(chmod(storage.Path("").c_str(), 01777), 0);
  EXPECT_EQ(ar.Open(storage, AR_MODE_APPEND), AR_ERR_ACCESS);
}

CO_TEST(ArchiveStrangers, ABackupStopsAtAVolumeThatAnotherUserHasLaid) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  const TestStorage storage;
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  ASSERT_EQ(ar.Open(storage, kCreate), 0);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  const std::string laid = storage.Path(add_index(ar.name, 1));
  WriteFile(laid, "");
  ASSERT_EQ(chown(laid.c_str(), 65534, 0), 0);
  Put(ar, "file", Noise(3'000'000));
  EXPECT_EQ(archive_commit(ar), AR_ERR_ACCESS);
  EXPECT_EQ(std::filesystem::file_size(laid), 0U);
  ar.Abandon();
}

// He may do so in a folder of his own.
CO_TEST(ArchiveStrangers, ABackupIsNotMisledByAnotherUserWhoSwapsItsFirstVolume) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  const TestStorage storage;
  FaultyDir swapping(storage);
  TestArchive ar;
  ar.configure = SplitAt(1 << 20);
  ASSERT_EQ(ar.Open(swapping.get(), kCreate), 0);
  const std::string next = add_index(ar.name, 1);
  for (const std::string& laid : {storage.Path(next), storage.Path("his")}) {
    WriteFile(laid, "");
    ASSERT_EQ(chown(laid.c_str(), 65534, 0), 0);
  }
  swapping.judge = [&](const FaultyDir::Call& call) {
    if (call.op == "open" && call.name == next) {
      std::filesystem::rename(storage.Path(ar.name), storage.Path("aside"));
      std::filesystem::rename(storage.Path("his"), storage.Path(ar.name));
    }
    return FaultyDir::Fate{};
  };
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  Put(ar, "file", Noise(3'000'000));
  EXPECT_EQ(archive_commit(ar), AR_ERR_ACCESS);
  EXPECT_EQ(std::filesystem::file_size(storage.Path(next)), 0U);
  ar.Abandon();
}

// Root may, but only as long as the user gains nothing by it that he could not have anyway.
CO_TEST(ArchiveStrangers, RootFollowsAUsersLinkOnlyToHisOwnArchive) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  constexpr uid_t kUser = 1001, kThird = 1002;
  const TestStorage storage;
  TestArchive ar(storage, kCreate);
  BackUp(ar, {{"file", "behind a link"}});
  ASSERT_EQ(ar.Close(), 0);
  const std::string path = storage.Path(ar.name);
  const std::string target = storage.Path("target");
  std::filesystem::rename(path, target);
  std::filesystem::create_symlink("target", path);

  struct Case {
    uid_t folder;
    mode_t mode;
    uid_t link, file;
    int result;
  };
  const Case cases[] = {
      {0, 0755, 0, 0, 0},
      {0, 0755, 0, kUser, 0},
      {kUser, 0755, kUser, kUser, 0},
      {kUser, 0755, kUser, 0, AR_ERR_ACCESS},
      {kUser, 0755, kUser, kThird, AR_ERR_ACCESS},
      // The user may have moved a link that root has made for him elsewhere.
      {kUser, 0755, 0, 0, AR_ERR_ACCESS},
      {kUser, 0755, 0, kUser, 0},
      {0, 01777, 0, 0, AR_ERR_ACCESS},
      {0, 01777, kUser, kUser, AR_ERR_ACCESS},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    ASSERT_EQ(lchown(path.c_str(), each.link, 0), 0);
    ASSERT_EQ(chown(target.c_str(), each.file, 0), 0);
    ASSERT_EQ(chown(storage.Path("").c_str(), each.folder, 0), 0);
    ASSERT_EQ(chmod(storage.Path("").c_str(), each.mode), 0);
    ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), each.result);
    if (each.result == 0) {
      ASSERT_EQ(ar.Close(), 0);
    }
  }
}

CO_TEST(ArchiveStrangers, NoLaterVolumeLeadsRootToAnothersFile) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  constexpr uid_t kUser = 1001;
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  const Contents contents = {{"file", Noise(3'000'000)}};
  BackUp(ar, contents);
  ASSERT_EQ(ar.Close(), 0);
  const auto give_to_user = [&](const std::string& name) {
    ASSERT_EQ(lchown(storage.Path(name).c_str(), kUser, kUser), 0);
  };
  give_to_user("");
  give_to_user(ar.name);
  // On another disk, for instance.
  for (size_t index = storage.Files().size(); --index > 0;) {
    const std::string volume = add_index(ar.name, index), moved = "moved-" + std::to_string(index);
    std::filesystem::rename(storage.Path(volume), storage.Path(moved));
    std::filesystem::create_symlink(moved, storage.Path(volume));
    give_to_user(volume);
    give_to_user(moved);
  }
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_REWRITE}) {
    ar.Reopen(mode);
    EXPECT_TRUE(Shown(ar) == contents);
  }
  ASSERT_EQ(ar.Close(), 0);

  const std::string roots = storage.Path("moved-1");
  ASSERT_EQ(chown(roots.c_str(), 0, 0), 0);
  const std::string before = TestSupport::ReadFile(roots);
  EmptyPageCache();
  ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
  EXPECT_FALSE(Shown(ar) == contents);
  ASSERT_EQ(ar.Close(), 0);
  if (ar.Open(storage, AR_MODE_REWRITE) == 0) {
    archive_slice_rm(ar, 1, nullptr);
    archive_punch_holes(ar);
    ar.Abandon();
  }
  EXPECT_TRUE(TestSupport::ReadFile(roots) == before);
}

// In a folder of root's own he cannot, and he reads an archive that everybody may read anyway.
CO_TEST(ArchiveStrangers, NobodyPutsAFileOfHisInALaterVolumesPlace) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  constexpr uid_t kUser = 1001;
  struct Case {
    uid_t folder;
    mode_t archive;
    int result;
  };
  for (const Case& each :
       {Case{kUser, 0600, AR_ERR_ACCESS}, {kUser, 0644, 0}, {kUser, 0660, 0}, {0, 0600, 0}}) {
    SCOPED_TRACE(each.archive);
    const TestStorage storage;
    TestArchive ar(storage, kCreate, SplitAt(1 << 20));
    BackUp(ar, {{"old", Noise(3'000'000)}});
    ASSERT_EQ(ar.Close(), 0);
    ASSERT_EQ(chown(storage.Path("").c_str(), each.folder, 0), 0);
    ASSERT_EQ(chmod(storage.Path(ar.name).c_str(), each.archive), 0);
    const std::string volume = storage.Path(add_index(ar.name, 1));
    ASSERT_EQ(chown(volume.c_str(), kUser, kUser), 0);
    ASSERT_EQ(ar.Open(storage, AR_MODE_REWRITE), 0);
    // Its space is used again.
    int last = archive_slice_rm(ar, 1, nullptr);
    for (int slice = 0; slice < 3 && last == 0; ++slice) {
      last = archive_slice_create(ar, AR_SLICE_FULL);
      if (last == 0) last = Put(ar, "new", Noise(500'000, slice));
      if (last == 0) last = archive_slice_finish(ar);
      if (last == 0) last = archive_commit(ar);
    }
    EXPECT_EQ(last, each.result);
    ar.Abandon();
  }
}

// Nothing is written into it: it is removed, as if a crash had left it.
CO_TEST(ArchiveStrangers, AnEmptyFileOfAnotherUserBehindTheLastVolumeStopsNoBackup) {
  if (geteuid() != 0) GTEST_SKIP() << "needs files of another user";
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  BackUp(ar, {{"old", Noise(1'500'000)}});
  ASSERT_EQ(ar.Close(), 0);
  const std::string laid = storage.Path(add_index(ar.name, 2)), his = storage.Path("his");
  WriteFile(laid, "");
  ASSERT_EQ(chown(laid.c_str(), 1001, 1001), 0);
  std::filesystem::create_hard_link(laid, his);
  ASSERT_EQ(ar.Open(storage, AR_MODE_APPEND), 0);
  BackUp(ar, {{"new", Noise(1'500'000, 1)}});
  EXPECT_EQ(ar.Close(), 0);
  EXPECT_GT(std::filesystem::file_size(laid), 0U);
  EXPECT_EQ(std::filesystem::file_size(his), 0U);
}

// In the place to which a link for a volume leads.
void ExpectAnotherFileStaysAsItIs(TestArchive& ar, const TestStorage& storage,
                                  const std::string& place) {
  const std::string other(2'000'000, 'x');
  WriteFile(place, other);
  if (ar.Open(storage, AR_MODE_REWRITE) == 0) {
    archive_slice_rm(ar, 1, nullptr);
    archive_punch_holes(ar);
    ar.Abandon();
  }
  EXPECT_TRUE(TestSupport::ReadFile(place) == other);
}

// The user could have put a link of root's there that leads to another file of root's.
CO_TEST(ArchiveStrangers, RootMovesAVolumeOfItsOwnOutOfAUsersFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a folder of another user";
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  const Contents contents = {{"file", Noise(3'000'000)}};
  BackUp(ar, contents);
  ASSERT_EQ(ar.Close(), 0);
  const std::string volume = storage.Path(add_index(ar.name, 1)), moved = storage.Path("moved");
  std::filesystem::rename(volume, moved);
  std::filesystem::create_symlink("moved", volume);
  ASSERT_EQ(chown(storage.Path("").c_str(), 1001, 1001), 0);
  for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_REWRITE}) {
    ar.Reopen(mode);
    EXPECT_TRUE(Shown(ar, 1) == contents);
  }
  BackUp(ar, {{"new", Noise(500'000, 1)}});
  ASSERT_EQ(ar.Close(), 0);
  ExpectAnotherFileStaysAsItIs(ar, storage, moved);
}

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
    {
      // It might as well be a copy that has just begun.
      const GroupMember first(1001);
      EXPECT_EQ(ar.Open(watched.get(), AR_MODE_APPEND), AR_ERR_ACCESS);
      EXPECT_EQ(ar.error.path, storage.Path(next));
    }
    std::filesystem::last_write_time(
        storage.Path(next), std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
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

// Whoever shares an archive may move its volumes to another disk, but a link to any other file
// leads nobody there.
CO_TEST(ArchiveStrangers, AMovedVolumeLeadsNoUserToAnotherFileOfHis) {
  if (geteuid() != 0) GTEST_SKIP() << "needs two users";
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  const Contents contents = {{"file", Noise(3'000'000)}};
  BackUp(ar, contents);
  ASSERT_EQ(ar.Close(), 0);
  const std::string volume = storage.Path(add_index(ar.name, 1)), moved = storage.Path("moved");
  std::filesystem::rename(volume, moved);
  for (const auto& [name, bytes] : storage.Files()) {
    ASSERT_EQ(chown(storage.Path(name).c_str(), 1001, 1001), 0);
  }
  std::filesystem::create_symlink("moved", volume);
  ASSERT_EQ(lchown(volume.c_str(), 1002, 1002), 0);
  ASSERT_EQ(chown(storage.Path("").c_str(), 0, GroupMember::kGroup), 0);
  ASSERT_EQ(chmod(storage.Path("").c_str(), 0770), 0);

  const GroupMember owner(1001);
  ASSERT_EQ(ar.Open(storage, AR_MODE_REWRITE), 0);
  EXPECT_TRUE(Shown(ar) == contents);
  BackUp(ar, {{"new", Noise(500'000, 1)}});
  ASSERT_EQ(ar.Close(), 0);
  ExpectAnotherFileStaysAsItIs(ar, storage, moved);
}

std::string AnothersVolume() {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(1 << 20));
  for (int slice = 0; slice < 8; ++slice) BackUp(ar, {{"another", Noise(300'000, slice)}});
  EXPECT_EQ(ar.Close(), 0);
  return TestSupport::ReadFile(storage.Path(add_index(ar.name, 1)));
}

// Whoever shares a folder with root can move a link of root's there, or link a file that he may
// read.
CO_TEST(ArchiveStrangers, RootWritesNoOtherFileInAFolderThatAGroupShares) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a folder that others may write";
  const struct {
    bool by_link;
    std::string bytes;
  } cases[] = {{true, std::string(2'000'000, 'x')},
               {false, std::string(2'000'000, 'x')},
               {false, ""},
               {false, AnothersVolume()}};
  for (const auto& [by_link, bytes] : cases) {
    SCOPED_TRACE(std::to_string(by_link) + ' ' + std::to_string(bytes.size()));
    const TestStorage storage;
    ASSERT_EQ(chown(storage.Path("").c_str(), 0, GroupMember::kGroup), 0);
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
      EXPECT_EQ(archive_commit(ar), AR_ERR_ACCESS);
      ar.Abandon();
    }
    EXPECT_TRUE(TestSupport::ReadFile(other) == bytes);
  }

  // Nor does it make one, wherever the link leads.
  const TestStorage storage;
  ASSERT_EQ(chmod(storage.Path("").c_str(), 0770), 0);
  std::filesystem::create_symlink("made", storage.Path(TestArchive::kName));
  TestArchive ar;
  EXPECT_EQ(ar.Open(storage, kCreate), AR_ERR_ACCESS);
  EXPECT_FALSE(std::filesystem::exists(storage.Path("made")));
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
