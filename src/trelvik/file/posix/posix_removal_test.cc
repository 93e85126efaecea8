#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/unique_fd.h"
#include "tests/support/other_user.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/testing/local_files.h"
#include "trelvik/file/utils.h"

namespace {

using namespace std::chrono_literals;

class PosixRemoval : public LocalFiles {
 protected:
  Common::ErrorCode Remove(Common::StringView name, bool keep_top = false) {
    return CodeOf(RemoveDirRecursive(*dir_->OpenDir(name), keep_top));
  }
  std::string Tree() const { return Shell("find * | LC_ALL=C sort | tr '\\n' ' '"); }
};

TEST_F(PosixRemoval, UnlinksALinkAtTheTopAndFollowsItOnlyToKeepIt) {
  Shell("mkdir target && touch target/file && ln -s target link");
  EXPECT_EQ(Remove(u"link"), kNoError);
  EXPECT_EQ(Tree(), "target target/file ");
  Shell("ln -s target link");
  EXPECT_EQ(Remove(u"link", /*keep_top=*/true), kNoError);
  EXPECT_EQ(Tree(), "link target ");
}

TEST_F(PosixRemoval, NoLinkOfAStrangerInASharedFolderIsFollowed) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  FileError(LINE_TAG, kFileEof);  // loads the texts, which that user may not be able to reach
  Shell("chmod 755 . && mkdir own && touch own/file && chown -R 65534 own && mkdir -m 1777 shared");
  Shell("ln -s ../own shared/trap && chown -h 123 shared/trap && ln -s ../own shared/roots");
  ASSERT_EQ(seteuid(TestSupport::OtherUser::kId), 0);
  const Common::ErrorCode through_trap =
      Remove(dir_->FullPath() + u"shared/trap", /*keep_top=*/true);
  const bool is_there = access((temp_ / "own/file").c_str(), F_OK) == 0;
  const Common::ErrorCode through_roots =
      Remove(dir_->FullPath() + u"shared/roots", /*keep_top=*/true);
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_EQ(through_trap, kFileAccessDenied);
  EXPECT_TRUE(is_there);
  EXPECT_EQ(through_roots, kNoError);
}

TEST_F(PosixRemoval, AFolderThatMayNotBeEnteredGoesIfItIsEmpty) {
  FileError(LINE_TAG, kFileEof);  // loads the texts, which another user may not be able to reach
  Shell("chmod 755 . && mkdir -p full top/empty && touch full/file");
  Shell("chmod 0 full && chmod 444 top/empty");
  const bool is_root = geteuid() == 0;
  if (is_root) {
    Shell("chown 65534 . full full/file top top/empty");
    ASSERT_EQ(seteuid(TestSupport::OtherUser::kId), 0);
  }
  const Common::ErrorCode empty = Remove(u"top");
  const Common::Error full = RemoveDirRecursive(*dir_->OpenDir(u"full"), /*keep_top=*/false);
  const Common::Error kept = RemoveDirRecursive(*dir_->OpenDir(u"full"), /*keep_top=*/true);
  if (is_root) {
    ASSERT_EQ(seteuid(0), 0);
  }
  EXPECT_EQ(empty, kNoError);
  EXPECT_EQ(CodeOf(full), kFileAccessDenied);
  EXPECT_EQ(CodeOf(kept), kFileAccessDenied);
  Shell("chmod 755 full");
  EXPECT_EQ(Tree(), "full full/file ");
}

TEST_F(PosixRemoval, LeavesAMountOfTheSameFileSystemAlone) {
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, "") != 0) {
    GTEST_SKIP() << "needs the right to mount";
  }
  Shell("mkdir -p data top/mounted && touch data/file top/file");
  const std::string mounted = temp_ / "top/mounted";
  ASSERT_EQ(mount((temp_ / "data").c_str(), mounted.c_str(), "", MS_BIND, ""), 0);
  EXPECT_EQ(Remove(u"top"), kFileRemoveError);  // which is no longer empty
  EXPECT_EQ(umount(mounted.c_str()), 0);
  EXPECT_EQ(Tree(), "data data/file top top/mounted ");
}

TEST_F(PosixRemoval, RemovesTreesWiderAndDeeperThanItMayOpenFolders) {
  constexpr int kFolders = 200;
  rlimit descriptors;
  getrlimit(RLIMIT_NOFILE, &descriptors);
  const rlimit few = {50, descriptors.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  mkdir((temp_ / "tree").c_str(), 0700);
  Platform::UniqueFd folder(open((temp_ / "tree").c_str(), O_RDONLY));
  for (int i = 0; i < kFolders; ++i) {
    mkdirat(folder.Get(), ("wide" + std::to_string(i)).c_str(), 0700);
  }
  const std::string name(100, 'd');  // no path reaches down there
  for (int i = 0; i < kFolders; ++i) {
    ASSERT_EQ(mkdirat(folder.Get(), name.c_str(), 0700), 0);
    folder.Reset(openat(folder.Get(), name.c_str(), O_RDONLY));
    Platform::UniqueFd(openat(folder.Get(), "file", O_CREAT | O_WRONLY, 0600));
  }
  EXPECT_EQ(Remove(u"tree"), kNoError);
  setrlimit(RLIMIT_NOFILE, &descriptors);
  EXPECT_EQ(Shell("ls"), "");
}

TEST_F(PosixRemoval, WhatComesAndGoesMeanwhileIsNoFailure) {
  constexpr int kFiles = 1000;
  for (int round = 0; round < 10; ++round) {
    Shell("mkdir -p busy && cd busy && seq " + std::to_string(kFiles) + " | xargs touch");
    std::atomic<bool> stop = false;
    std::jthread neighbour([&] {
      const std::string file = temp_ / "busy/temporary";
      while (!stop) {
        Platform::UniqueFd(open(file.c_str(), O_CREAT | O_WRONLY, 0600));
        unlink(file.c_str());
      }
    });
    const auto busy = dir_->OpenDir(u"busy");
    for (int listing = 0; listing < 5; ++listing) {
      int found = 0;
      const auto entry = busy->GetIterator();
      for (; !entry->HasError(); entry->Next()) {
        found += entry->FileType() == file_type::regular && entry->FileName() != u"temporary";
      }
      EXPECT_EQ(CodeOf(entry->last_error), kFileEof);
      EXPECT_EQ(found, kFiles);
    }
    EXPECT_EQ(Remove(u"busy", /*keep_top=*/true), kNoError);
    stop = true;
    neighbour.join();
    EXPECT_EQ(Shell("ls busy"), "");
  }
}

TEST_F(PosixRemoval, AnotherUserCannotLeadItOutOfTheTree) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  Shell("chmod 755 . && mkdir precious tree && touch precious/file && chown 65534 tree");
  const std::string tree = temp_ / "tree/", precious = temp_ / "precious";
  const std::string folder = tree + "folder", link = tree + "link";
  const TestSupport::OtherUser other([&] {
    mkdir(folder.c_str(), 0700);
    mkdir((folder + "/below").c_str(), 0700);
    symlink(precious.c_str(), link.c_str());
    for (int i = 0; i < 100; ++i) {
      renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
      // What is moved out while it is being emptied has another parent.
      rename((folder + "/below").c_str(), (tree + "moved").c_str());
    }
  });
  const auto end = std::chrono::steady_clock::now() + 1s;
  while (std::chrono::steady_clock::now() < end) Remove(u"tree", /*keep_top=*/true);
  EXPECT_EQ(Shell("ls precious"), "file\n");
}

TEST_F(PosixRemoval, RootFollowsNoLinkOnItsWayWhereAnotherUserMayWrite) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  Shell("mkdir -p target/top && touch target/top/file && ln -s target link");
  Shell("install -d -o 65534 his && ln -s ../target his/link");
  EXPECT_EQ(Remove(u"his/link/top"), kFileAccessDenied);
  EXPECT_EQ(Tree(), "his his/link link target target/top target/top/file ");
  EXPECT_EQ(Remove(u"link/top"), kNoError);
  EXPECT_EQ(Tree(), "his his/link link target ");
}

}  // namespace
