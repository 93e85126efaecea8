#include <fcntl.h>
#include <grp.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/unique_fd.h"
#include "tests/support/access_list.h"
#include "tests/support/other_user.h"
#include "trelvik/file/backup/restore_processor.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/testing/chunk_fixture.h"
#include "trelvik/file/testing/nameless_files.h"

namespace {

using namespace std::string_literals;

const Chunk kData{4, "data"};
constexpr uint32_t kUnknown = 0xFFFFFFFF;

std::string Stream(uint32_t id, const std::string& bytes, const std::string& name = "") {
  return Number(id, 4) + Number(0, 4) + Number(bytes.size(), 8) + Number(name.size(), 4) + name +
         bytes;
}

std::string Sparse(int64_t offset, const std::string& bytes) {
  return Stream(9, Number(offset, 8) + bytes);
}

Chunk WithSize(Chunk identity, uint32_t size) {
  identity.second.replace(0, 4, Number(size, 4));
  return identity;
}

class PosixRestore : public ChunkFixture {
 protected:
  // The code of the reason, 0 for success.
  Common::ErrorCode Run(std::vector<Chunk> chunks, backup_callback* callback = nullptr,
                        uint32_t flags = 0) {
    const Common::Error error = Restore(*dir_, u"entry", std::move(chunks), callback, flags);
    EXPECT_THAT(CodeOf(error), testing::AnyOf(kNoError, kFileRestoreError));
    return CodeOf(error.Cause());
  }

  // As for a folder about which nothing but its interfaces is known.
  static Common::ErrorCode RestoreByInterfaces(ro_dir& dir, std::vector<Chunk> chunks,
                                               Common::StringView name = u"entry") {
    ChunkPlayer source(std::move(chunks));
    RestoreHelpers::DirEntryBuilder entry(dir, name);
    return CodeOf(RestoreHelpers::CommonRestoreChunkProcessor(entry).DoRestore({&source}));
  }

  // Describes the entry and clears the way for the next one.
  std::string Outcome(const std::string& format = "%A") const {
    return Shell("stat --printf '" + format + "' entry 2>/dev/null; rm -rf entry");
  }
};

TEST_F(PosixRestore, TheFirstChunkThatTellsATypeMakesTheEntry) {
  const std::pair<std::vector<Chunk>, const char*> cases[] = {
      {{}, "-rw-r--r--"},
      {{Dos(0x10), kData, {7, Attribute("no.such.space", "skipped")}}, "drwxr-xr-x"},
      {{Dos(0x10), Identity(155, 040700)}, "drwx------"},
      {{kData, {3, ""}, {8, "?"}, {9, "?"}, {0, "?"}, {200, "?"}, {10, Number(0x8000, 4)}},
       "-rw-r--r--"},
      {{Identity(6, 0600)}, "-rw-------"},
      {{WithSize(Identity(0, 0600), 19)}, "-rw-r--r--"},
      {{Identity(0, kUnknown)}, "-rw-r--r--"},
      {{Identity(3, kUnknown)}, "prw-------"},
      {{Identity(4, kUnknown)}, "srw-------"},
  };
  for (const auto& [chunks, expected] : cases) {
    EXPECT_EQ(Run(chunks), kNoError) << expected;
    EXPECT_EQ(Outcome(), expected);
  }
}

TEST_F(PosixRestore, AFailureLeavesNothingButAFolder) {
  const std::string huge_attribute = Number(2, 2) + Number(65537, 8) + "a\0"s;
  const std::string huge_fork = Number(23, 2) + Number(~0ull, 8) + "com.apple.ResourceFork\0"s;
  const std::tuple<const char*, std::vector<Chunk>, Common::ErrorCode> cases[] = {
      {"unrepresentable", {{3, ""}}, kFileUnsupported},
      {"unknown type", {Identity(7, 0600)}, kFileCorrupted},
      {"second type", {kData, Identity(3, 0600)}, kFileCorrupted},
      {"device without numbers", {Identity(2, 0600)}, kFileCorrupted},
      {"link without end", {Identity(5, 0777, "\1\0a\0\0"s)}, kFileCorrupted},
      {"huge identity", {kData, WithSize(Identity(0, 0600), 131095)}, kFileCorrupted},
      {"longest identity, cut", {kData, WithSize(Identity(0, 0600), 131094)}, kFileEof},
      {"huge attribute, cut", {kData, {7, huge_attribute}}, kFileEof},
      {"huge fork, cut", {kData, {7, huge_fork}}, kFileEof},
      {"short sparse block", {{2, Stream(9, "1234567")}}, kFileCorrupted},
      {"backwards", {{2, Sparse(5, "a") + Stream(1, "b")}}, kFileCorrupted},
      {"beyond all sizes", {{2, Sparse(INT64_MAX, "a")}}, kFileCorrupted},
      {"broken source", {kData, {ChunkPlayer::kBroken, ""}}, kFileNetworkError},
  };
  for (const auto& [what, chunks, code] : cases) {
    EXPECT_EQ(Run(chunks), code) << what;
    EXPECT_EQ(Outcome(), "") << what;
  }
  EXPECT_EQ(Run({Dos(0x10), Identity(0, 0600)}), kFileCorrupted);
  EXPECT_EQ(Outcome("%F"), "directory");
}

TEST_F(PosixRestore, APayloadOfKnownLengthCutAnywhereIsTheEndOfFile) {
  for (const auto& [type, payload] : std::vector<Chunk>{
           Dos(0),
           Times(1),
           Identity(0, 0600, "tail"),
           {10, Number(1, 4)},
           {7, Attribute("user.a", "value")},
           {7, Attribute("com.apple.ResourceFork", "fork")},
           {7, Attribute("com.apple.system.Security", "list")},
           {2, Sparse(9, "block")},
           {2, Stream(4, "other", "name")},
       }) {
    // A chunk of records may hold none.
    for (size_t length = type == 2 || type == 7 ? 1 : 0; length < payload.size(); ++length) {
      EXPECT_EQ(Run({kData, {type, payload.substr(0, length)}}), kFileEof) << type << ' ' << length;
      EXPECT_FALSE(dir_->GetIterator(u"entry"));
    }
    EXPECT_EQ(Run({kData, {type, payload}}), kNoError) << type;
    Outcome();
  }
}

TEST_F(PosixRestore, UsesWhatExistsOnlyWhenItIsOfTheSameKind) {
  Shell("echo older and longer > entry");
  EXPECT_EQ(Run({Dos(0x10), Identity(128, 0700)}), kFileAlreadyExists);
  EXPECT_EQ(Run({Identity(3, 0600)}), kFileAlreadyExists);
  EXPECT_EQ(Shell("stat -c %A entry; cat entry"), "-rw-r--r--\nolder and longer\n");
  EXPECT_EQ(Run({kData}), kNoError);
  EXPECT_EQ(Outcome("%s"), "4");

  Shell("mkfifo entry");
  EXPECT_EQ(Run({kData}), kFileCreateError);
  EXPECT_EQ(Outcome("%F"), "fifo");

  Shell("mkdir entry");
  EXPECT_EQ(Run({Dos(0x10), Identity(128, 0700)}), kNoError);
  EXPECT_EQ(Outcome(), "drwx------");
}

TEST_F(PosixRestore, DataThatDoesNotReachTheDiskIsAFailure) {
  struct DeviceDir : posix_dir {
    using posix_dir::posix_dir;
    std::unique_ptr<ro_file> CreateO(Common::StringView, lock_mode,
                                     const file_access_internals*) override {
      return OpenO(Device, lock_mode::byte_ranges);
    }
    Common::StringView Device;
  } dir(temp_.Path());
  dir.Device = u"/dev/full";
  EXPECT_EQ(RestoreByInterfaces(dir, {kData}), kFileDiskFull);
  dir.Device = u"/dev/null";  // takes every write, but cannot be flushed
  EXPECT_EQ(RestoreByInterfaces(dir, {kData}), kFileWriteError);
}

TEST_F(PosixRestore, NeverWritesThroughALink) {
  Shell("printf precious > other");
  for (const std::string target : {"other", "missing"}) {
    Shell("ln -s " + target + " entry");
    EXPECT_EQ(Run({kData, Identity(0, 0600)}), kFileCreateError);
    EXPECT_EQ(Outcome("%F"), "symbolic link");
  }
  EXPECT_EQ(Shell("ls; cat other"), "other\nprecious");
}

TEST_F(PosixRestore, AFileIsPrivateUntilItsPermissionsAreKnown) {
  struct Onlooker : ScriptedCallback {
    void ReportProgress(uint64_t) override { Look(); }
    std::function<void()> Look;
  } callback;
  std::string seen;
  callback.Look = [&] { seen += Shell("stat -c %a .restore-*"); };
  std::thread([&] {
    ForbidNamelessFiles();
    EXPECT_EQ(Run({kData, Identity(0, 0640)}, &callback), kNoError);
    EXPECT_EQ(Run({kData}, &callback), kNoError);
  }).join();
  EXPECT_EQ(seen, "600\n600\n");
  EXPECT_EQ(Outcome("%a"), "640");
}

TEST_F(PosixRestore, AProcessThatIsKilledLeavesNothingBehind) {
  const Platform::UniqueFd nameless(open(temp_.Path().c_str(), O_RDWR | O_TMPFILE, 0600));
  if (!nameless) GTEST_SKIP() << "needs a file system that has files without names";
  Shell("printf older > entry");
  const pid_t process = fork();
  if (process == 0) {
    struct Killer : ScriptedCallback {
      void ReportProgress(uint64_t) override { raise(SIGKILL); }
    } callback;
    Restore(*dir_, u"entry", {kData}, &callback);
    _exit(0);
  }
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_EQ(WTERMSIG(status), SIGKILL);
  EXPECT_EQ(Shell("ls -A; cat entry"), "entry\nolder");
}

TEST_F(PosixRestore, AFolderThatOnlyTakesNewEntriesTakesThem) {
  if (Shell("mkdir log && chattr +a log 2>/dev/null; lsattr -d log 2>&1 | cut -c6") != "a\n") {
    GTEST_SKIP() << "needs the right to make a folder append-only";
  }
  EXPECT_FALSE(Restore(*dir_, u"log/entry", {kData, Identity(0, 0600)}));
  EXPECT_FALSE(Restore(*dir_, u"log/usual", {kData}));
  EXPECT_EQ(Shell("chattr -a log; ls -A log"), "entry\nusual\n");
}

TEST_F(PosixRestore, ARunningProgramIsReplaced) {
  Shell("cp /bin/sleep entry");
  const std::string program = temp_ / "entry";
  std::string name = "sleep", duration = "60";
  char* const arguments[] = {name.data(), duration.data(), nullptr};
  pid_t process = 0;
  ASSERT_EQ(posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environ), 0);
  EXPECT_EQ(Run({kData, Identity(0, 0755)}), kNoError);
  EXPECT_EQ(Outcome("%a %s"), "755 4");
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

TEST_F(PosixRestore, TheCallerDecidesAboutARefusedOwner) {
  BecomeOrdinaryUser();
  const std::vector<Chunk> foreign = {kData, Times(5000), Identity(0, 06700, "", /*owner=*/0)};
  EXPECT_EQ(Run(foreign), kNoError);
  EXPECT_EQ(Outcome("%A %s %Y"), "-rwx------ 4 5");

  ScriptedCallback callback;
  callback.Answer = security_answer::ignore;
  EXPECT_EQ(Run(foreign, &callback), kNoError);
  EXPECT_EQ(Outcome(), "-rwx------");
  EXPECT_EQ(CodeOf(callback.Question), kFileSecurityWriteError);
  EXPECT_EQ(ErrnoOf(callback.Question), EPERM);
  EXPECT_EQ(callback.Path, dir_->FullPath() + u"entry");

  for (const int answer : {0, 3}) {
    callback.Answer = security_answer{answer};
    EXPECT_EQ(Run(foreign, &callback), kFileAccessDenied);
    EXPECT_EQ(Outcome(), "");
  }
}

TEST_F(PosixRestore, ARefusedTimeDoesNotSkipThePermissions) {
  struct TimelessDir : posix_dir {
    using posix_dir::posix_dir;
    void IOCTL(ioctl_argument&) override { last_error = FileError(LINE_TAG, kFileWriteError); }
  } dir(temp_.Path());
  EXPECT_EQ(RestoreByInterfaces(dir, {Times(5000), Identity(3, 0666)}), kNoError);
  EXPECT_EQ(Outcome(), "prw-rw-rw-");
}

TEST_F(PosixRestore, FillsInMissingTimesOrLeavesThemAlone) {
  EXPECT_EQ(Run({Times(0, 7000)}), kNoError);
  EXPECT_EQ(Outcome("%X %Y"), "7 7");
  EXPECT_EQ(Run({Times(7000), {5, "not read"}}, nullptr, restore_file_params::kWithoutTimes),
            kNoError);
  EXPECT_NE(Outcome("%Y"), "7");
}

TEST_F(PosixRestore, KeepsTheAttributesOfMacOsInTheUsersNameSpace) {
  EXPECT_EQ(Run({kData,
                 {7, Attribute("com.apple.system.Security", "list") +
                         Attribute("com.apple.ResourceFork", "fork") +
                         Attribute("com.apple.quarantine", "q")}}),
            kNoError);
  EXPECT_EQ(
      Shell("getfattr -d entry"),
      "# file: entry\nuser.com.apple.ResourceFork=\"fork\"\nuser.com.apple.quarantine=\"q\"\n\n");
}

TEST_F(PosixRestore, LaysWindowsStreamsOutWithHoles) {
  ScriptedCallback callback;
  EXPECT_EQ(Run({{2, Stream(1, "head") + Stream(1, "skipped", "name") + Stream(3, "skipped") +
                         Sparse(6, "") + Sparse(8, "tail") + Sparse(15, "")}},
                &callback),
            kNoError);
  EXPECT_EQ(Shell("cat entry"), "head\0\0\0\0tail\0\0\0"s);
  EXPECT_THAT(callback.Progress, testing::ElementsAre(4, 4));
}

TEST_F(PosixRestore, ReportsEachStepAndCanBeCancelled) {
  const Chunk large{4, std::string(40000, 'x')};
  ScriptedCallback callback;
  EXPECT_EQ(Run({large}, &callback), kNoError);
  EXPECT_THAT(callback.Progress, testing::ElementsAre(16384, 16384, 7232));
  Outcome();

  callback.CancelAfterSteps = 4;
  EXPECT_EQ(Run({large}, &callback), kFileCanceled);
  EXPECT_EQ(Outcome(), "");
}

TEST_F(PosixRestore, ARefusedListOrCapabilityIsLikeARefusedOwnerAndOpensNothing) {
  // The host takes no list without an entry for the owner. This one lets the group read.
  const std::string list = Number(2, 4) + Number(4, 2) + Number(4, 2) + Number(kUnknown, 4);
  const std::string capability = Number(0x02000001, 4) + Number(0x2000, 8) + Number(0, 8);
  BecomeOrdinaryUser();
  for (const auto& [attribute, mode] :
       {std::pair{Attribute("system.posix_acl_access", list), "740"},
        {Attribute("security.capability", capability), "770"}}) {
    const std::vector<Chunk> chunks = {kData, Identity(0, 0770), {7, attribute}};
    EXPECT_EQ(Run(chunks), kNoError);
    EXPECT_EQ(Outcome("%a"), mode);
    ScriptedCallback strict;
    EXPECT_NE(Run(chunks, &strict), kNoError);
    EXPECT_EQ(Outcome(), "");
  }
}

TEST_F(PosixRestore, AFailureLosesNothingOfTheOldFile) {
  const std::string describe = "ls -A && stat -c '%a %u %Y %i' entry && cat entry";
  Shell("printf precious > entry && chmod 640 entry && touch -d @5 entry");
  const std::string before = Shell(describe);
  ScriptedCallback strict, cancelled;
  cancelled.CancelAfterSteps = 1;
  const std::vector<Chunk> refused = {
      kData, {7, Attribute("no.such.space", "x")}, {10, "\2\0\0\0"s}};
  EXPECT_EQ(Run({kData, {ChunkPlayer::kBroken, ""}}), kFileNetworkError);
  EXPECT_EQ(Run({kData, Identity(3, 0600)}), kFileCorrupted);
  EXPECT_EQ(Run({kData}, &cancelled), kFileCanceled);
  EXPECT_EQ(Run(refused, &strict), kFileUnsupported);
  strict.Answer = security_answer{3};
  EXPECT_EQ(Run(refused, &strict), kFileUnsupported);
  EXPECT_EQ(Shell(describe), before);
}

TEST_F(PosixRestore, WhoHasTheOldFileOpenSeesNothingOfTheNew) {
  Shell("printf older > entry && ln entry other");
  const auto reader = dir_->OpenI(u"entry", lock_mode::byte_ranges);
  EXPECT_EQ(Run({kData, Identity(0, 0600)}), kNoError);
  EXPECT_EQ(ReadToEnd(*reader), "older");
  EXPECT_EQ(Shell("cat entry other"), "dataolder");

  const auto holder = dir_->OpenI(u"entry", lock_mode::whole_file);
  EXPECT_EQ(Run({kData}), kFileLockError);
  EXPECT_EQ(Shell("ls -A"), "entry\nother\n");
}

TEST_F(PosixRestore, ErrorsNameTheEntryAndNotWhatItIsCalledMeanwhile) {
  Shell("mkdir entry");
  const Common::Error reason = Restore(*dir_, u"entry", {kData}).Find(kFileOpenError);
  EXPECT_EQ(reason.Head()->GetAString("path"), temp_ / "entry");
  const Common::Error missing = Restore(*dir_, u"no/entry", {kData}).Find(kFileNotFound);
  EXPECT_EQ(missing.Head()->GetAString("path"), temp_ / "no/entry");
  ScriptedCallback callback;
  Restore(*dir_, u"file", {kData, {7, Attribute("no.such.space", "x")}}, &callback);
  EXPECT_EQ(callback.Question.Find(kFileUnsupported).Head()->GetAString("path1"), temp_ / "file");
}

TEST_F(PosixRestore, WithoutProcTheErrorNamesWhatIsMissing) {
  FileError(LINE_TAG, kFileEof);  // loads the texts, which are found through /proc
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, "") != 0 ||
      mount("none", "/proc", "tmpfs", 0, "") != 0) {
    GTEST_SKIP() << "needs the right to mount";
  }
  const Common::Error missing = Restore(*dir_, u"entry", {kData}).Find(kFileNotFound);
  EXPECT_EQ(umount("/proc"), 0);
  EXPECT_THAT(std::string(*missing.Head()->GetAString("path")), testing::StartsWith("/proc/"));
}

TEST_F(PosixRestore, OnesOwnReadOnlyFileIsReplaced) {
  BecomeOrdinaryUser();
  for (const std::string mode : {"400", "000"}) {
    Shell("printf older > entry && chmod " + mode + " entry");
    EXPECT_EQ(Run({kData, Identity(0, 0640)}), kNoError);
    EXPECT_EQ(Outcome("%a %s"), "640 4");
  }
}

TEST_F(PosixRestore, WhereTheFolderAllowsNoNewFileTheOldOneIsOverwritten) {
  BecomeOrdinaryUser();
  Shell("mkdir folder && cd folder && printf older > entry && chmod 640 entry && chmod 555 .");
  const std::string inode = Shell("stat -c %i folder/entry");
  EXPECT_FALSE(Restore(*dir_, u"folder/entry", {kData}));
  EXPECT_EQ(Shell("cat folder/entry; stat -c %a folder/entry"), "data640\n");
  EXPECT_EQ(Shell("stat -c %i folder/entry"), inode);
  EXPECT_EQ(CodeOf(Restore(*dir_, u"folder/new", {kData}).Cause()), kFileAccessDenied);
  Shell("chmod 400 folder/entry");
  EXPECT_EQ(CodeOf(Restore(*dir_, u"folder/entry", {kData}).Cause()), kFileAccessDenied);
}

TEST_F(PosixRestore, AnEntryStaysInItsGroupWhereItsOwnerIsRefused) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  constexpr gid_t kGroup = 456, kOther = TestSupport::OtherUser::kId;
  FileError(LINE_TAG, kFileEof);  // loads the texts, which that user may not be able to reach
  Shell("chmod 755 . && mkdir folder && chown 65534 folder");
  Chunk colleagues = Identity(0, 0660, "", /*owner=*/123);
  colleagues.second.replace(12, 4, Number(kGroup, 4));
  Chunk folder = Identity(128, 02770, "", /*owner=*/123);
  folder.second.replace(12, 4, Number(kGroup, 4));
  const std::tuple<const char*, std::vector<Chunk>, const char*> cases[] = {
      {"printf older > entry && chown 0:456 entry && chmod 660 entry", {kData}, "660 data"},
      {"printf older > entry && chown 0:456 entry && chmod 660 entry",
       {kData, Identity(0, 0660, "", /*owner=*/0)},
       "660 data"},
      {"true", {kData, colleagues}, "660 data"},
      {"true", {folder}, "2770 "},  // so that its new files are the group's too
  };
  for (const auto& [before, chunks, outcome] : cases) {
    Shell("cd folder && "s + before);
    ASSERT_EQ(setgroups(1, &kGroup), 0);
    ASSERT_EQ(setegid(kOther) | seteuid(kOther), 0);
    const Common::Error error = Restore(*dir_, u"folder/entry", chunks);
    ASSERT_EQ(seteuid(0) | setegid(0), 0);
    EXPECT_FALSE(error);
    EXPECT_EQ(Shell("cd folder && stat --printf '%u:%g %a ' entry && "
                    "find entry -type f -exec cat {} + && rm -r entry"),
              "65534:456 "s + outcome);
  }
}

// Somebody makes a folder of that name while the data is being written.
TEST_F(PosixRestore, AFileThatCannotGetItsNameIsAFailure) {
  struct Rival : ScriptedCallback {
    void ReportProgress(uint64_t) override {
      std::filesystem::remove(entry);
      std::filesystem::create_directory(entry);
    }
    std::string entry;
  } rival;
  rival.entry = temp_ / "entry";
  for (const char* before : {"", "older"}) {
    if (*before != '\0') Shell("printf older > entry");
    EXPECT_NE(Run({kData}, &rival), kNoError) << before;
    EXPECT_EQ(Outcome("%F"), "directory") << before;
    EXPECT_EQ(Shell("ls -A"), "");
  }
}

TEST_F(PosixRestore, AFileKeepsWhatTheStreamSaysNothingAbout) {
  Shell("printf older > entry && chmod 6750 entry && " + TestSupport::SetList("access", "entry"));
  if (geteuid() == 0) Shell("chown 123:456 entry");
  Shell("setfattr -n user.kept -v x entry; chattr +d entry 2>/dev/null; true");
  const std::string describe =
      "stat -c %u:%g entry; getfattr -d entry; lsattr entry 2>/dev/null | cut -d' ' -f1";
  const std::string before = Shell(describe);
  EXPECT_EQ(Run({kData, {7, Attribute("user.a", "b")}}), kNoError);
  Shell("setfattr -x user.a entry");
  EXPECT_EQ(Shell(describe), before);
  // The list gave the group nothing.
  EXPECT_EQ(Outcome("%a %s"), "700 4");
}

TEST_F(PosixRestore, AnAttributeThatCannotBeKeptIsLeftOut) {
  const std::string huge = Attribute("user.huge", std::string(65537, 'x'));
  for (const auto& [attribute, code] :
       {std::pair{Attribute("no.such.space", "x"), kFileUnsupported}, {huge, kFileWriteError}}) {
    const std::vector<Chunk> chunks = {kData, {7, attribute + Attribute("user.a", "b")}};
    EXPECT_EQ(Run(chunks), kNoError);
    EXPECT_EQ(Shell("cat entry; getfattr -d entry"), "data# file: entry\nuser.a=\"b\"\n\n");
    Outcome();
    ScriptedCallback strict;
    EXPECT_EQ(Run(chunks, &strict), code);
    EXPECT_EQ(Outcome(), "");
  }
}

// An archive may name anything.
TEST_F(PosixRestore, NothingIsRestoredOutsideTheFolder) {
  Shell("mkdir -m 700 outside && mkdir -p inside/folder");
  const auto inside = dir_->OpenDir(u"inside");
  const Common::String absolute = dir_->FullPath() + u"outside/entry";
  for (const Common::StringView name :
       {Common::StringView(u"../outside/entry"), Common::StringView(absolute),
        Common::StringView(u"folder/../../outside/entry"), Common::StringView(u"./../outside")}) {
    EXPECT_EQ(CodeOf(Restore(*inside, name, {kData}).Cause()), kFileAccessDenied);
    EXPECT_EQ(CodeOf(Restore(*inside, name, {Dos(0x10), Identity(128, 0777)}).Cause()),
              kFileAccessDenied);
    EXPECT_EQ(RestoreByInterfaces(*inside, {kData}, name), kFileAccessDenied);
    EXPECT_EQ(RestoreByInterfaces(*inside, {Dos(0x10), Identity(128, 0777)}, name),
              kFileAccessDenied);
  }
  EXPECT_EQ(Shell("ls outside; stat -c %a outside"), "700\n");
  for (const Common::StringView name : {u"folder/entry", u"folder/../entry", u"..entry"}) {
    EXPECT_FALSE(Restore(*inside, name, {kData}));
  }
  EXPECT_FALSE(Restore(*inside, u".", {Dos(0x10), Identity(128, 0750)}));
  EXPECT_EQ(Shell("cat inside/entry inside/..entry inside/folder/entry; stat -c %a inside"),
            "datadatadata750\n");
}

TEST_F(PosixRestore, NobodyWhomTheBackupDoesNotNameLendsHisRights) {
  for (const auto& [owner, group, mode] : {std::tuple{kUnknown, getegid(), "2755"},
                                           {geteuid(), kUnknown, "4755"},
                                           {geteuid(), getegid(), "6755"}}) {
    Chunk identity = Identity(0, 06755, "", owner);
    identity.second.replace(12, 4, Number(group, 4));
    EXPECT_EQ(Run({kData, identity}), kNoError);
    EXPECT_EQ(Outcome("%a"), mode);
  }
}

}  // namespace
