#include <fcntl.h>
#include <grp.h>
#include <sys/fsuid.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>

#include "platform/unique_fd.h"
#include "tests/support/access_list.h"
#include "tests/support/other_user.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/testing/chunk_fixture.h"
#include "trelvik/file/testing/nameless_files.h"

namespace {

using namespace std::string_literals;

const Chunk kData{4, "data"};
constexpr uint32_t kUnknown = 0xFFFFFFFF;
constexpr uid_t kOther = TestSupport::OtherUser::kId, kThird = 123;

// Backup and restore where other users may write.
class PosixOtherUsers : public ChunkFixture {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
    FileError(LINE_TAG, kFileEof);  // loads the texts, which that user may not be able to reach
    Shell("chmod 755 .");
  }

  // What `work` gives when `user` does it.
  template <class Work>
  static auto As(uid_t user, Work work) {
    EXPECT_EQ(seteuid(user), 0);
    auto result = work();
    EXPECT_EQ(seteuid(0), 0);
    return result;
  }

  static std::vector<Chunk> ChunksOf(rio_dir& dir, Common::StringView name) {
    ChunkRecorder sink;
    EXPECT_FALSE(Backup(dir, dir.GetIterator(name)->GetIdentifier().get(), {&sink}));
    return sink.Chunks;
  }

  // Restores "from" into "to" as programs do it: folders first, then what is in them, then all
  // folders again in the order of their names.
  void RestoreTree() const {
    std::vector<Common::String> folders, others;
    const std::filesystem::path top = temp_ / "from";
    for (const auto& entry : std::filesystem::recursive_directory_iterator(top)) {
      const std::string name = entry.path().lexically_relative(top);
      (entry.is_directory() ? folders : others).push_back(Common::Widen(name));
    }
    std::sort(folders.begin(), folders.end());
    const auto from = dir_->OpenDir(u"from"), to = dir_->OpenDir(u"to");
    for (const Common::String& name : folders) to->CreateDir(name, nullptr);
    others.insert(others.end(), folders.begin(), folders.end());
    for (const Common::String& name : others) {
      Common::StringView entry = name;
      const auto folder = from->OpenDirOfFile(entry);
      ScriptedCallback strict;
      EXPECT_FALSE(Restore(*to, name, ChunksOf(*folder, entry), &strict))
          << ConvertFileNameToAscii(name);
    }
  }

  std::string Describe(const std::string& tree) const {
    return Shell("cd " + tree + " && export LC_ALL=C && find . -mindepth 1 | sort | " +
                 "xargs -I{} sh -c 'stat -c \"%n %A %u:%g\" {}; getfattr -dm acl -e hex {}'");
  }
};

TEST_F(PosixOtherUsers, RootRestoresHomesAndMendsThem) {
  Shell(
      "mkdir from to && cd from && install -d -o 65534 -g 65534 alice alice/mail && "
      "install -d -m 700 -o 65534 -g 65534 alice/.ssh && "
      "install -m 600 -o 65534 -g 65534 /dev/null alice/.ssh/id && "
      "install -d -m 2770 -g 456 team && install -d -m 2755 -o 123 -g 456 team/plans && "
      "install -d -m 750 team/roots && install -d -m 1777 tmp && install -d -o 65534 tmp/his && " +
      TestSupport::SetList("access", "team team/roots") + " && " +
      TestSupport::SetList("default", "team"));
  const std::string expected = Describe("from");
  for (const char* damage : {
           "true",  // yet: the first restore finds an empty folder
           "chmod -R 777 to",
           "chown -R 123:123 to/alice to/team",
           "chown -R 0:0 to && chmod -R 700 to",  // as a restore leaves it that was killed
           "setfattr -x system.posix_acl_access to/team/roots",
       }) {
    Shell(damage);
    RestoreTree();
    EXPECT_EQ(Describe("to"), expected) << damage;
  }
}

TEST_F(PosixOtherUsers, InAFolderLikeTmpOnlyWhatNobodyElseHasPutThereIsTaken) {
  struct Case {
    const char* holder;
    uid_t restores, in_place, named;
    Common::ErrorCode code;
  };
  const Case cases[] = {
      {"mkdir -m 1777", 0, kOther, 0, kFileAlreadyExists},
      {"mkdir -m 1777", 0, kOther, kUnknown, kFileAlreadyExists},
      {"mkdir -m 1777", kThird, kOther, kThird, kFileAlreadyExists},
      {"mkdir -m 1777", 0, kOther, kOther, kNoError},
      {"mkdir -m 1777", kThird, kThird, kOther, kNoError},
      {"install -d -m 1777 -o 65534", 0, kOther, 0, kNoError},
      {"mkdir -m 777", 0, kOther, kThird, kNoError},
      {"install -d -o 65534", 0, kThird, kUnknown, kNoError},
  };
  for (const Case& each : cases) {
    const std::string user = std::to_string(each.in_place);
    Shell(std::string(each.holder) + " holder && install -d -m 700 -o " + user + " holder/entry");
    const std::vector<Chunk> folder = {Dos(0x10), Identity(128, 0755, "", each.named)};
    const Common::Error error =
        As(each.restores, [&] { return Restore(*dir_, u"holder/entry", folder); });
    EXPECT_EQ(CodeOf(error.Cause()), each.code) << &each - cases;
    EXPECT_EQ(Shell("stat --printf %a holder/entry; rm -r holder"),
              each.code == kNoError ? "755" : "700")
        << &each - cases;
  }
}

TEST_F(PosixOtherUsers, RootGoesOnWithWhatItMadeOnAShareWhereThatGetsAnotherOwner) {
  Shell("mkdir -m 1777 share && install -d -m 700 -o 123 share/third");
  const std::vector<Chunk> folder = {Dos(0x10), Identity(128, 0700)};
  std::thread([&] {
    setfsuid(kOther);
    dir_->CreateDir(u"share/.ssh", nullptr);
    EXPECT_FALSE(Restore(*dir_, u"share/.ssh", folder));
    EXPECT_EQ(CodeOf(Restore(*dir_, u"share/third", folder).Cause()), kFileAlreadyExists);
    for (const uint32_t mode : {0600, 0400}) {
      EXPECT_FALSE(Restore(*dir_, u"share/file", {kData, Identity(0, mode)}));
      EXPECT_FALSE(Restore(*dir_, u"share/file", {kData}));
      EXPECT_EQ(Shell("stat --printf %a share/file"), mode == 0600 ? "600" : "400");
    }
  }).join();
  EXPECT_EQ(Shell("cd share && stat -c '%n %u %a' $(ls -A)"),
            ".ssh 65534 700\nfile 65534 400\nthird 123 700\n");
}

TEST_F(PosixOtherUsers, AFolderThatMayBeReadButNotSearchedShowsItsNames) {
  Shell("mkdir folder && touch folder/file && chmod 444 folder");
  const auto folder = dir_->OpenDir(u"folder");
  const auto entry = As(kOther, [&] { return folder->GetIterator(); });
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->FileName(), u"file");
}

TEST_F(PosixOtherUsers, ALinkCountsWhereNobodyElseCanHaveLaidIt) {
  struct Case {
    const char* link;
    uid_t owner, user;
    bool is_named;  // by the caller, and not found in a tree
    bool counts;
  };
  constexpr Case cases[] = {
      {"roots/link", 0, 0, false, true},
      {"roots/link", kOther, 0, false, true},
      {"his/link", kOther, 0, false, false},
      {"his/link", 0, 0, false, false},
      {"his/link", kOther, 0, true, true},
      {"his/link", kOther, kOther, false, true},
      {"group/link", kOther, kOther, false, true},
      {"group/link", kThird, kOther, false, false},
      {"shared/link", kThird, kOther, true, false},
      {"shared/link", 0, kOther, true, true},
  };
  Shell(
      "mkdir roots && install -d -o 65534 his target && install -d -m 777 group && "
      "install -d -m 1777 shared && printf data > target/entry");
  for (const auto& [link, owner, user, is_named, counts] : cases) {
    Shell("ln -s ../target "s + link + " && chown -h " + std::to_string(owner) + ' ' + link);
    const Common::String name = Common::Widen(link);
    const auto folder =
        is_named ? OpenOSFiles()->OpenDir(dir_->FullPath() + name) : dir_->OpenDir(name);
    const the_identifier entry(u"entry", "entry");
    ChunkRecorder sink;
    const auto backup = As(user, [&] { return Backup(*folder, &entry, {&sink}); });
    const auto restore = As(user, [&] { return Restore(*folder, u"new", {kData}); });
    // The folder itself is in the archive too.
    const auto itself = As(user, [&] {
      const std::vector<Chunk> chunks = {Dos(0x10), Identity(128, 0751, "", kOther)};
      return is_named ? Restore(*folder, u".", chunks) : Restore(*dir_, name, chunks);
    });
    for (const Common::Error& error : {backup, restore, itself}) {
      const Common::Error refusal = error.Find(kFileAccessDenied);
      EXPECT_EQ(!error, counts) << link << owner << user << is_named;
      EXPECT_TRUE(counts || (refusal && refusal.Head()->GetAString("path") == temp_ / link))
          << link;
    }
    EXPECT_EQ(Shell("stat -c %a target; ls target; chmod 755 target; rm -f target/new "s + link),
              counts ? "751\nentry\nnew\n" : "755\nentry\n");
  }
}

// Root restores into a folder of another user, who does what he can to gain by it.
class PosixRestoreBesideAnotherUser : public PosixOtherUsers {
 protected:
  void SetUp() override {
    PosixOtherUsers::SetUp();
    if (IsSkipped()) return;
    Shell(
        "mkdir his root-only && printf secret > root-only/entry && chmod 600 root-only/entry && "
        "chown 65534 his");
  }

  // His step: "his/folder" is his own by turns, and a link to root's.
  void SwapFolder() const {
    const std::string folder = temp_ / "his/folder", link = temp_ / "his/link";
    mkdir(folder.c_str(), 0700);
    symlink((temp_ / "root-only").c_str(), link.c_str());
    renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
  }

  // Restores for a while, with nameless files and without, and returns how often that succeeded.
  static int RestoreBeside(const std::function<void()>& step, rio_dir& dir, Common::StringView name,
                           const std::vector<Chunk>& chunks) {
    const TestSupport::OtherUser other(step);
    if (!other) return 0;
    int successes = 0;
    const auto restore = [&] {
      const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
      while (std::chrono::steady_clock::now() < end) successes += !Restore(dir, name, chunks);
    };
    restore();
    std::thread([&] {
      ForbidNamelessFiles();
      restore();
    }).join();
    return successes;
  }
};

TEST_F(PosixRestoreBesideAnotherUser, HisFileInASharedFolderCatchesNothing) {
  Shell("mkdir -m 1777 shared && touch shared/entry && chmod 666 shared/entry");
  Shell("chown 123 shared/entry");
  const auto error = As(kOther, [&] { return Restore(*dir_, u"shared/entry", {kData}); });
  EXPECT_EQ(CodeOf(error.Cause()), kFileAccessDenied);
  EXPECT_EQ(Shell("cat shared/entry"), "");
  // Root can replace it, and does not give him the new one.
  EXPECT_FALSE(Restore(*dir_, u"shared/entry", {kData}));
  EXPECT_EQ(Shell("stat -c '%u %a' shared/entry; cat shared/entry"), "0 644\ndata");
}

TEST_F(PosixRestoreBesideAnotherUser, NoFolderThatHeSwapsLeadsToAnother) {
  const std::vector<Chunk> gift = {kData, Identity(0, 0666, "", kOther)};
  const auto swap = [this] { SwapFolder(); };
  EXPECT_GT(RestoreBeside(swap, *dir_, u"his/folder/entry", gift), 0);
  EXPECT_GT(RestoreBeside(swap, *dir_->OpenDir(u"his/folder"), u"entry", gift), 0);
  EXPECT_EQ(Shell("cd root-only && ls -A && stat -c '%a %u' entry && cat entry"),
            "entry\n600 0\nsecret");
}

TEST_F(PosixRestoreBesideAnotherUser, NothingIsMadeOrRemovedWhereAFolderThatHeSwapsLeads) {
  Shell("mkdir root-only/empty");
  {
    const TestSupport::OtherUser other([this] { SwapFolder(); });
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
    while (std::chrono::steady_clock::now() < end) {
      dir_->CreateDir(u"his/folder/new", nullptr);
      dir_->RemoveDir(u"his/folder/empty");
      dir_->Remove(u"his/folder/entry");
    }
  }
  EXPECT_EQ(Shell("ls root-only && find his -name new | wc -l"), "empty\nentry\n1\n");
}

TEST_F(PosixRestoreBesideAnotherUser, HeNeitherReadsAPrivateFileNorGetsAProgramOfRoot) {
  const std::string his = temp_ / "his", entry = his + "/entry", own = his + "/own";
  const auto step = [&] {
    // An entry of his own, which he keeps open, and which may take the place of what is restored.
    const Platform::UniqueFd kept(open(own.c_str(), O_RDWR | O_CREAT, 0755));
    rename(own.c_str(), entry.c_str());
    for (const auto& each : std::filesystem::directory_iterator(his)) {
      const Platform::UniqueFd opened(open(each.path().c_str(), O_RDONLY | O_NONBLOCK));
      struct stat status;
      char content[4];
      for (const int held : {opened.Get(), kept.Get()}) {
        const bool reads =
            pread(held, content, 4, 0) == 4 && std::string_view(content, 4) == "data";
        const bool is_roots = held == kept.Get() && fstat(held, &status) == 0 && status.st_uid == 0;
        if (reads || is_roots) mkdir((his + "/gained").c_str(), 0700);
      }
    }
  };
  EXPECT_GT(RestoreBeside(step, *dir_, u"his/entry", {kData, Identity(0, 04700)}), 0);
  EXPECT_EQ(Shell("ls his | grep gained; true"), "");
}

TEST_F(PosixRestoreBesideAnotherUser, HisOwnProgramKeepsItsRightsOnlyWithItsContent) {
  const std::string his = temp_ / "his", entry = his + "/entry";
  const TestSupport::OtherUser other([&] {
    for (const auto& each : std::filesystem::directory_iterator(his)) {
      const Platform::UniqueFd program(open(each.path().c_str(), O_WRONLY));
      if (program) write(program.Get(), "evil", 4);
    }
  });
  const std::vector<Chunk> program = {kData, Identity(0, 02755, "", kOther)};
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(700);
  while (std::chrono::steady_clock::now() < end) {
    EXPECT_FALSE(Restore(*dir_, u"his/entry", program));
    struct stat status;
    const bool is_evil = TestSupport::ReadFile(entry) == "evil";
    ASSERT_EQ(stat(entry.c_str(), &status), 0);
    ASSERT_FALSE(is_evil && (status.st_mode & S_ISGID) != 0);
  }
}

}  // namespace
