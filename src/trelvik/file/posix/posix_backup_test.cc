#include "trelvik/file/posix/posix_backup.h"

#include <fcntl.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <future>
#include <stdexcept>
#include <thread>

#include "platform/unique_fd.h"
#include "tests/support/access_list.h"
#include "tests/support/lease.h"
#include "tests/support/other_user.h"
#include "trelvik/file/backup/backup_writer.h"
#include "trelvik/file/testing/chunk_fixture.h"
#include "trelvik/file/utils.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::Key;

class PosixBackup : public ChunkFixture {
 protected:
  std::unique_ptr<file_identifier> Entry(Common::StringView name) {
    return dir_->GetIterator(name)->GetIdentifier();
  }

  std::vector<Chunk> ChunksOf(Common::StringView name, uint32_t flags = 0) {
    ChunkRecorder sink;
    EXPECT_FALSE(Backup(*dir_, Entry(name).get(), {&sink, nullptr, flags}));
    return sink.Chunks;
  }

  // Gives an entry the BSD flag 1; false on a file system without flags.
  bool Flag(const std::string& name) const {
    return std::system(("chattr +d " + temp_ / name + " 2>/dev/null").c_str()) == 0;
  }

  // Copies a tree through the stream. A folder's turn comes after its entries', which its mode may
  // shut out.
  static void CopyEntries(rio_dir& from, rio_dir& to) {
    to.CreateDir(u".", nullptr);
    for (const auto entry = from.GetIterator(); !entry->HasError(); entry->Next()) {
      if (entry->FileType() == file_type::directory) {
        CopyEntries(*from.OpenDir(entry.get()), *to.OpenDir(entry->FileName()));
      }
      ChunkRecorder sink;
      EXPECT_EQ(CodeOf(Backup(from, entry->GetIdentifier().get(), {&sink}).Cause()), kNoError);
      EXPECT_EQ(CodeOf(Restore(to, entry->FileName(), sink.Chunks).Cause()), kNoError);
    }
  }

  // All that a restore brings back, as other programs see it.
  std::string Describe(const std::string& tree) const {
    return Shell("cd " + tree + R"( && export LC_ALL=C && each() { sort -z | xargs -0 "$@"; } &&
        find . -mindepth 1 -print0 | each stat -c '%N %A %u:%g %t:%T' &&
        find . ! -type d ! -type l -print0 | each stat -c '%n %s %y' &&
        find . -type f -print0 | each getfattr -d -m - -e hex |
            awk '/^#/ { file = $0 } /=/ { print file, $0 }' | sort)");
  }

  void ExpectTreeSurvives() {
    CopyEntries(*dir_->OpenDir(u"from"), *dir_->OpenDir(u"to"));
    EXPECT_EQ(Describe("to"), Describe("from"));
    Shell("cd from && find . -type f -print0 | xargs -0 -I{} cmp {} ../to/{}");
  }
};

// Owner read-only, and user 12345 may read too.
constexpr char kAccessList[] =
    "0x0200000001000400ffffffff020004003930000004000000ffffffff10000400ffffffff20000000ffffffff";

TEST_F(PosixBackup, AnOrdinaryUsersTreeComesBackTheSame) {
  BecomeOrdinaryUser();
  Shell("list="s + kAccessList + R"sh(
      set -e
      mkdir -p from/Ελληνικά/日本語 from/closed
      cd from
      seq 100000 > Ελληνικά/日本語/файл😀
      touch empty closed/inside "$(printf 'new\nline')"
      seq 5000 | head -c 16384 > step
      ln step hard
      printf a > holes; truncate -s 3M holes; printf z >> holes; truncate -s 4M holes
      ln -s ../nowhere/ქართული dangling
      ln -s closed to-folder
      mkfifo fifo
      python3 -c 'import socket; socket.socket(socket.AF_UNIX).bind("socket")'

      setfattr -n system.posix_acl_access -v $list empty
      chmod u+w empty; setfattr -n user.empty empty; chmod u-w empty
      setfattr -n user.näme -v 0x00ff00 step
      setfattr -n user.com.apple.FinderInfo -v f step
      setfattr -n user.com.apple.ResourceFork -v $(seq -s, 500) holes
      setfattr -n user.com.apple.system.Security -v plain holes

      find . ! -type l -exec touch -d '1931-02-03 04:05:06.789' {} +
      touch -d '2030-01-01 00:00:00.001' holes
      chmod 6751 step; chmod 400 holes; chmod 602 fifo; chmod 1500 closed)sh");
  ExpectTreeSurvives();
}

TEST_F(PosixBackup, RootAlsoGetsOwnersDevicesAndCapabilitiesBack) {
  Shell("mkdir from && cd from && echo > program && ln -s program link");
  if (std::system(("mknod " + temp_ / "from/device b 300 70000 2>/dev/null").c_str()) != 0) {
    GTEST_SKIP() << "needs the right to make devices";
  }
  Shell(R"(cd from && chown -h 123:456 * && chmod 4755 program && touch -d @1000 program device &&
      setfattr -n security.capability -v 0x0100000200200000000000000000000000000000 program)");
  ExpectTreeSurvives();
}

TEST_F(PosixBackup, WritesTheDocumentedChunks) {
  Shell(R"(printf data > file && mkdir folder && ln -s é link && mkfifo fifo && touch -d @0 fifo &&
      setfattr -n user.com.apple.ResourceFork -v fork file && setfattr -n user.a -v b folder &&
      touch -h -d @-1.5 file link)");
  const Chunk fork{7, Attribute("com.apple.ResourceFork", "fork")};
  const Chunk none{7, ""};
  EXPECT_THAT(ChunksOf(u"file"),
              ElementsAre(Dos(0), Chunk{4, "data"}, Times(-1500), Identity(0, 0100644), fork));
  EXPECT_THAT(ChunksOf(u"link"),
              ElementsAre(Dos(0), Times(-1500), Identity(5, 0120777, "\1\0\xE9\0\0\0"s), none));
  EXPECT_THAT(ChunksOf(u"fifo"), ElementsAre(Dos(0), Identity(3, 010644), none));
  EXPECT_THAT(ChunksOf(u"file", 4), ElementsAre(Key(1), Key(5), Key(6), fork));
  EXPECT_THAT(ChunksOf(u"file", 8), ElementsAre(Key(4), fork));

  ChunkRecorder sink;
  std::vector<Chunk> expected = {Dos(0x10), Identity(128, 040755), {7, Attribute("user.a", "b")}};
  if (Flag("folder")) expected.emplace_back(10, Number(1, 4));
  EXPECT_FALSE(Backup(*dir_->OpenDir(u"folder"), nullptr, {&sink}));
  EXPECT_EQ(sink.Chunks, expected);
}

TEST_F(PosixBackup, NoFailureOfTheSinkIsLost) {
  using Fault = ChunkRecorder::Fault;
  Shell("printf data > file && setfattr -n user.a -v b file");
  std::vector<int> types = {1, 4, 5, 6, 7};
  if (Flag("file")) types.push_back(10);
  for (const int type : types) {
    for (const Fault fault : {Fault::kOpen, Fault::kNoBuffer, Fault::kCommit}) {
      ChunkRecorder sink;
      sink.FaultyType = type;
      sink.Failure = fault;
      const Common::Error error = Backup(*dir_, Entry(u"file").get(), {&sink});
      EXPECT_EQ(CodeOf(type < 7 ? error.Cause() : error),
                fault == Fault::kNoBuffer ? kFileOutOfMemory : kFileNetworkError)
          << type;
      EXPECT_FALSE(sink.HasError());
    }
  }
  EXPECT_EQ(CodeOf(Backup(*dir_, nullptr, {}).Cause()), kFileWriteError);
}

TEST_F(PosixBackup, TheCommonChunksOfAnyFolderTakeOneCall) {
  Shell("echo data > file && chmod 640 file && touch -d @5 file && chmod 750 .");
  const auto chunks_of = [&](const file_identifier* entry, uint32_t flags) {
    ChunkRecorder sink;
    i_dir& dir = *dir_;
    EXPECT_FALSE(BackupHelpers::CommonBackupFile(dir, entry, {&sink, nullptr, flags}));
    return sink.Chunks;
  };
  const auto file = Entry(u"file");
  EXPECT_THAT(chunks_of(file.get(), 0),
              ElementsAre(Dos(0), Chunk{4, "data\n"}, Times(5000), Identity(0, 0100640)));
  EXPECT_THAT(chunks_of(file.get(), 4), ElementsAre(Dos(0), Times(5000), Identity(0, 0100640)));
  EXPECT_THAT(chunks_of(nullptr, 0), ElementsAre(Dos(0x10), Identity(0x80, 040750)));

  Shell("rm file");
  ChunkRecorder sink;
  EXPECT_EQ(BackupHelpers::CommonBackupFile(*dir_, file.get(), {&sink}).Code(), kFileNotFound);
  const Common::Error failure = BackupHelpers::CommonBackupFile(*dir_, nullptr, {});
  EXPECT_EQ(failure.Code(), kFileBackupError);
  EXPECT_EQ(failure.Cause().Code(), kFileWriteError);
}

TEST_F(PosixBackup, WhatCannotBeReadIsAFailure) {
  BecomeOrdinaryUser();
  Shell("touch file && setfattr -n user.a -v b file && chmod 0 file");
  ChunkRecorder sink;
  EXPECT_EQ(CodeOf(Backup(*dir_, Entry(u"file").get(), {&sink})), kFileAccessDenied);
  const Common::Error error = Backup(*dir_, Entry(u"file").get(), {&sink, nullptr, 4});
  ASSERT_EQ(CodeOf(error), kFileAccessDenied);
  EXPECT_EQ(error.Head()->GetAString("path2"), "user.a");

  const auto unreadable = dir_->OpenI(u".", lock_mode::byte_ranges);  // a folder has no data
  const auto entry = dir_->GetIterator(u"file");
  EXPECT_EQ(CodeOf(BackupHelpers::CommonBackupFile(unreadable.get(), entry.get(), {&sink})),
            kFileReadError);

  ASSERT_EQ(symlink("no text: \xFF", (temp_ / "link").c_str()), 0);
  EXPECT_EQ(ErrnoOf(Backup(*dir_, Entry(u"link").get(), {&sink})), EILSEQ);
}

TEST_F(PosixBackup, ALeaseHoldsItAndARestoreUpForAMomentOnly) {
  Shell("printf data > file");
  const auto backup = [&] {
    ChunkRecorder sink;
    return Backup(*dir_, Entry(u"file").get(), {&sink});
  };
  const auto restore = [&] { return Restore(*dir_, u"file", {{4, "data"}}); };
  for (const std::function<Common::Error()>& work : {std::function(backup), {restore}}) {
    for (const auto& [held, number] :
         {std::pair{std::chrono::milliseconds(100), 0}, {std::chrono::seconds(10), EWOULDBLOCK}}) {
      const Platform::UniqueFd leased(open((temp_ / "file").c_str(), O_RDWR));
      TestSupport::KeepOpenersWaiting(leased.Get(), true);
      std::promise<void> ended;
      std::thread holder([&, held = held] {
        ended.get_future().wait_for(held);
        TestSupport::KeepOpenersWaiting(leased.Get(), false);
      });
      EXPECT_EQ(ErrnoOf(work()), number);
      ended.set_value();
      holder.join();
    }
  }
}

TEST_F(PosixBackup, AttributesThatChangeMeanwhileLeaveSoundRecords) {
  struct Meddler : ScriptedCallback {
    bool IsCanceled() override { return Meddle(), false; }
    std::function<void()> Meddle;
  } callback;
  Shell("touch file && setfattr -n user.com.apple.ResourceFork -v fork file");
  Shell("setfattr -n user.gone-before-its-turn-has-come -v x file");
  callback.Meddle = [&] {
    Shell("setfattr -n user.com.apple.ResourceFork -v much-longer file");
    Shell("setfattr -x user.gone-before-its-turn-has-come file 2>/dev/null; true");
  };
  ChunkRecorder sink;
  EXPECT_FALSE(Backup(*dir_, Entry(u"file").get(), {&sink, &callback, 4 | 8}));
  const std::string fork = Attribute("com.apple.ResourceFork", "fork");
  // The order of the list is the file system's.
  EXPECT_THAT(sink.Chunks.at(0).second,
              testing::AnyOf(fork, Attribute("user.gone-before-its-turn-has-come", "x") + fork));
}

TEST_F(PosixBackup, ReportsProgressAndCanBeCancelled) {
  Shell("truncate -s 40000 file");
  ScriptedCallback callback;
  ChunkRecorder sink;
  EXPECT_FALSE(Backup(*dir_, Entry(u"file").get(), {&sink, &callback}));
  EXPECT_THAT(callback.Progress, ElementsAre(16384, 32768, 40000));

  callback.CancelAfterSteps = 4;
  const Common::Error error = Backup(*dir_, Entry(u"file").get(), {&sink, &callback});
  ASSERT_EQ(CodeOf(error), kFileBackupError);
  EXPECT_EQ(CodeOf(error.Cause()), kFileCanceled);
  EXPECT_EQ(error.Head()->GetWString("path"), dir_->FullPath());
  EXPECT_EQ(error.Head()->GetWString("name"), u"file");
  EXPECT_EQ(sink.Chunks.back().second.size(), 16384u);
}

TEST_F(PosixBackup, ANameThatIsNoTextIsAFailureButCanBeRemoved) {
  Shell(R"sh(touch "$(printf 'caf\350')" && mkdir "$(printf 'caf\351')")sh");
  for (const auto entry = dir_->GetIterator(); !entry->HasError(); entry->Next()) {
    ChunkRecorder sink;
    EXPECT_EQ(ErrnoOf(Backup(*dir_, entry->GetIdentifier().get(), {&sink})), EILSEQ);
  }
  EXPECT_FALSE(RemoveDirRecursive(*dir_, /*keep_top=*/true));
  EXPECT_EQ(Shell("ls"), "");
}

TEST_F(PosixBackup, AnEntryComesBackWithItsOwnAccessListsAndNoOthers) {
  using TestSupport::SetList;
  Shell("mkdir folder bare-folder to && mkfifo node bare-node && touch bare-file to/bare-file && " +
        SetList("access", "folder node to/bare-file") + " && " + SetList("default", "folder to"));
  for (const std::string name : {"folder", "node", "bare-folder", "bare-node", "bare-file"}) {
    const Common::String text = Common::Widen(name);
    EXPECT_FALSE(Restore(*dir_->OpenDir(u"to"), text, ChunksOf(text)));
    const std::string rights = "stat -c %a " + name + " && getfattr -dm acl -e hex " + name;
    EXPECT_EQ(Shell("cd to && " + rights), Shell(rights));
  }
}

TEST_F(PosixBackup, TheHostsFlagsComeBack) {
  Shell("mkdir folder && touch file");
  if (!Flag("file")) {
    GTEST_SKIP() << "needs a file system with flags";
  }
  // Only root gets the other two.
  Shell("chattr +d folder; chattr +i file 2>/dev/null; chattr +a folder 2>/dev/null; true");
  for (const std::string name : {"file", "folder"}) {
    EXPECT_FALSE(Restore(*dir_, u"copy-" + Common::Widen(name), ChunksOf(Common::Widen(name))));
    const auto flags = [&](const std::string& of) {
      return Shell("lsattr -d " + of + " | cut -d' ' -f1");
    };
    EXPECT_EQ(flags("copy-" + name), flags(name));
    for (const std::string& each : {name, "copy-" + name}) {
      EXPECT_FALSE(SetMacFlags(*dir_, Common::Widen(each), 0));
      EXPECT_THAT(flags(each), testing::Not(testing::ContainsRegex("[iad]")));
    }
  }
}

TEST_F(PosixBackup, AFileEndsWhereItEndedWhenItWasOpened) {
  // An archive in the folder that is backed up grows by what is read from it.
  struct Archive : ScriptedCallback {
    bool IsCanceled() override { return Grow(), false; }
    std::function<void()> Grow;
  } callback;
  callback.Grow = [&] {
    Shell("seq 9999 >> file");
    if (std::filesystem::file_size(temp_ / "file") > 1'000'000) throw std::runtime_error("Endless");
  };
  for (const size_t size : {0, 16384, 40000}) {
    Shell("truncate -s 0 file && truncate -s " + std::to_string(size) + " file");
    ChunkRecorder sink;
    EXPECT_FALSE(Backup(*dir_, Entry(u"file").get(), {&sink, &callback, 8}));
    EXPECT_EQ(sink.Chunks.at(0).second.size(), size);
  }

  ChunkRecorder sink;
  const auto proc = dir_->OpenDir(u"/proc");
  const auto version = proc->GetIterator(u"version")->GetIdentifier();
  EXPECT_FALSE(Backup(*proc, version.get(), {&sink, nullptr, 8}));
  EXPECT_EQ(sink.Chunks.at(0).second, Shell("cat /proc/version"));
}

TEST_F(PosixBackup, AnotherUserCannotPutAPrivateFileOrAPipeInTheEntrysPlace) {
  Shell("chmod 755 . && mkdir his && printf secret > private && chmod 600 private");
  Shell("chown 65534 his 2>/dev/null; true");
  const std::string entry = temp_ / "his/entry", link = temp_ / "his/link";
  const std::string pipe = temp_ / "his/pipe", target = temp_ / "private";
  const TestSupport::OtherUser other([&] {
    Platform::UniqueFd(open(entry.c_str(), O_CREAT | O_WRONLY | O_NONBLOCK, 0644));
    symlink(target.c_str(), link.c_str());
    mkfifo(pipe.c_str(), 0644);
    renameat2(AT_FDCWD, entry.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    renameat2(AT_FDCWD, entry.c_str(), AT_FDCWD, pipe.c_str(), RENAME_EXCHANGE);
  });
  if (!other) GTEST_SKIP() << "needs a second user";

  const the_identifier identifier(u"entry", "entry");
  const auto his = dir_->OpenDir(u"his");
  const auto start = std::chrono::steady_clock::now();
  int files = 0;
  // On a busy machine he may leave the entry in one state for more than a second.
  while (std::chrono::steady_clock::now() < start + std::chrono::seconds(files == 0 ? 60 : 1)) {
    ChunkRecorder sink;
    if (Backup(*his, &identifier, {&sink})) continue;
    for (const auto& [type, payload] : sink.Chunks) {
      files += type == 4;
      ASSERT_NE(payload, "secret");
    }
  }
  EXPECT_GT(files, 0);
}

}  // namespace
