#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <functional>
#include <future>
#include <thread>

#include "platform/unique_fd.h"
#include "tests/support/access_list.h"
#include "tests/support/command.h"
#include "tests/support/full_disk.h"
#include "trelvik/config/registry/file_accessor.h"
#include "trelvik/config/resources/program_resources.h"
#include "trelvik/config/testing/registry_fixture.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/posix/posix_dir.h"

namespace {
bool links_refused = false;
}  // namespace

// Stands in front of the system's, for a file system without hard links.
extern "C" int link(const char* existing, const char* added) noexcept {
  if (!links_refused) return linkat(AT_FDCWD, existing, AT_FDCWD, added, 0);
  errno = EPERM;
  return -1;
}

namespace Common {
namespace {

using namespace TestSupport;
using testing::ElementsAre;
using RegistryFiles = RegistryFixture;

constexpr uid_t kNobody = 65534;
constexpr char kValueA[] = "<value name='A' type='TString'>0</value>";

// Permissions mean nothing to root, who is therefore somebody else in this scope.
class Unprivileged {
 public:
  explicit Unprivileged(const TempDir& dir) {
    if (getuid() != 0) return;
    RunCommand("chown -R " + std::to_string(kNobody) + ' ' + ShellQuote(dir.Path()));
    EXPECT_EQ(seteuid(kNobody), 0);
  }
  ~Unprivileged() { EXPECT_EQ(seteuid(getuid()), 0); }
};

TEST_F(RegistryFiles, AreRewrittenSortedAndWithoutWhatDoesNotCount) {
  WriteApp(
      "<key name='b' x='1'>text</key><!-- c --><Value name='odd'/><key/>"
      "<value name='z' type='Tdword'>1</value><value name='z' type='Tdword'>2</value>");
  Set(Create(App(), u"a"), u"v", u"<x>");
  EXPECT_EQ(ReadFile(PathOf("App.config")),
            "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\r\n"
            "<registry name=\"App\">\r\n"
            "\t<value name=\"z\" type=\"Tdword\">1</value>\r\n"
            "\t<key name=\"a\">\r\n"
            "\t\t<value name=\"v\" type=\"TString\">\"&lt;x>\"</value>\r\n"
            "\t</key>\r\n"
            "\t<key name=\"b\" />\r\n"
            "</registry>\r\n");
}

TEST_F(RegistryFiles, OfTwoEntriesWithOneNameTheFirstCounts) {
  const std::string twice =
      "<value name='p' type='TString'>1</value><value name='P' type='TString'/>"
      "<key name='k'><value name='v' type='TString'>1</value></key>"
      "<key name='K'/><key name='k'/>";
  WriteApp(twice);
  EXPECT_EQ(Dump(App()), "p=1 k(v=1)");
  Set(App(), u"P", u"2");
  Set(Open(App(), u"K"), u"V", u"2");
  EXPECT_EQ(Dump(App()), "p=2 k(v=2)");

  WriteApp(twice);
  ThrowIfFailed(App()->DeleteValue(u"P"));
  ThrowIfFailed(App()->DeleteSubkey(u"K"));
  EXPECT_EQ(Dump(App()), "");
}

TEST_F(RegistryFiles, TwoWritersAreMerged) {
  using Change = std::function<void(const Key&)>;
  const auto set = [](StringView name, String text) -> Change {
    return [=](const Key& app) { Set(app, name, text); };
  };
  const auto set_in = [](StringView path, StringView name) -> Change {
    return [=](const Key& app) { Set(Create(app, path), name, u"1"); };
  };
  const Change delete_value = [](const Key& app) { ThrowIfFailed(app->DeleteValue(u"A")); };
  const Change delete_key = [](const Key& app) { ThrowIfFailed(app->DeleteSubkey(u"K")); };

  const std::tuple<Change, Change, const char*> cases[] = {
      {set(u"B", u"1"), set(u"C", u"2"), "A=0 B=1 C=2 K()"},
      {set(u"B", u"1"), set(u"B", u"2"), "A=0 B=2 K()"},
      {set(u"A", u"1"), set(u"A", u"2"), "A=2 K()"},
      {set(u"b", u"1"), set(u"B", u"2"), "A=0 B=2 K()"},
      {set(u"A", u"1"), set(u"B", u"2"), "A=1 B=2 K()"},
      {delete_value, set(u"B", u"2"), "B=2 K()"},
      {set(u"A", u"1"), delete_value, "K()"},
      {delete_key, set_in(u"K", u"x"), "A=0"},
      {set_in(u"N", u"x"), set_in(u"N", u"y"), "A=0 K() N(x=1 y=1)"},
  };
  for (const auto& [saved_first, saved_last, expected] : cases) {
    WriteApp(std::string(kValueA) + "<key name='K'/>");
    Key slower = App();
    saved_first(App());
    saved_last(slower);
    slower.reset();
    EXPECT_EQ(Dump(App()), expected);
  }
}

// So many processes, with so many threads each.
class RegistryWriters : public RegistryFixture,
                        public testing::WithParamInterface<std::tuple<uint32_t, uint32_t>> {
 protected:
  static constexpr uint32_t kRounds = 50;

  // Each round of each writer opens the file, adds a value of its own, and lets go.
  [[noreturn]] void WriteAndExit(uint32_t first_writer, uint32_t count) {
    std::vector<std::jthread> threads;
    for (uint32_t writer = first_writer; writer < first_writer + count; ++writer) {
      threads.emplace_back([this, first = writer * kRounds] {
        for (uint32_t n = first; n < first + kRounds; ++n) Set(App(), ToString(n), n);
      });
    }
    threads.clear();
    _exit(TakeFailures().empty() ? EXIT_SUCCESS : EXIT_FAILURE);
  }
};

TEST_P(RegistryWriters, LoseNoValue) {
  const auto [processes, threads] = GetParam();
  std::vector<pid_t> children;
  for (uint32_t process = 0; process < processes; ++process) {
    children.push_back(fork());
    if (children.back() == 0) WriteAndExit(process * threads, threads);
  }
  for (const pid_t child : children) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }

  const Key app = App();
  for (uint32_t n = 0; n < processes * threads * kRounds; ++n) {
    EXPECT_EQ(Get(app, ToString(n)), RegValueData(n));
  }
  EXPECT_EQ(RunCommand("xmllint --noout " + ShellQuote(PathOf("App.config"))).status, 0);
  EXPECT_THAT(Files(), ElementsAre("App.config"));
}

INSTANTIATE_TEST_SUITE_P(, RegistryWriters, testing::Values(std::tuple(8, 1), std::tuple(3, 3)));

TEST_F(RegistryFiles, ASaverKeepsWhatAnotherWroteRightAfterItFoundNoFile) {
  struct OvertakenFolder : posix_dir {
    using posix_dir::posix_dir;
    std::unique_ptr<rio_file> OpenIO(entry_ref entry, lock_mode locks) override {
      std::unique_ptr<rio_file> missing = posix_dir::OpenIO(entry, locks);
      WriteFile(ConvertToUtf8(FullPath()) + "App.config", "theirs");
      return missing;
    }
  };
  Registry::FileAccessor saver(std::make_unique<OvertakenFolder>(PathOf("")), u"App.config");
  std::unique_ptr<rio_file> locked;
  ASSERT_FALSE(saver.OpenIO(locked));
  saver.Abandon(*locked);
  EXPECT_EQ(ReadFile(PathOf("App.config")), "theirs");
}

TEST_F(RegistryFiles, ADeletionIsNotUndoneByASaveUnderWay) {
  WriteApp(kValueA);
  Registry::FileAccessor saver(std::make_unique<posix_dir>(PathOf("")), u"App.config");
  std::unique_ptr<rio_file> locked;
  ASSERT_FALSE(saver.OpenIO(locked));
  WriteFile(PathOf("App.config.tmp"), "<registry name='App'/>");

  auto deletion = std::async(std::launch::async, [&] { return Brand()->DeleteSubkey(u"App"); });
  deletion.wait_for(std::chrono::milliseconds(100));
  EXPECT_FALSE(saver.TmpRename());
  locked.reset();
  EXPECT_FALSE(deletion.get());
  EXPECT_THAT(Files(), testing::IsEmpty());
}

TEST_F(RegistryFiles, WhatAnotherHasDeletedWithItsFileStaysDeleted) {
  WriteApp(kValueA);
  {
    const Key brand = Brand();
    const Key app = Open(brand, u"App");
    ASSERT_FALSE(Brand()->DeleteSubkey(u"App"));
    Set(Create(brand, u"App"), u"B", u"1");
    EXPECT_EQ(Get(app, u"B"), RegValueData(u"1"));
    ASSERT_FALSE(Brand()->DeleteSubkey(u"App"));
  }
  EXPECT_EQ(Dump(Brand()), "App(B=1)");
}

TEST_F(RegistryFiles, ALookChangesNothing) {
  const std::map<std::string, std::string> files = {
      {"Damaged.config", "<registry name='Damaged'><value"},
      {"Empty.config", ""},
      {"Foreign.config", "<settings name='Foreign'><!-- theirs --></settings>"},
      {"Unreadable.config", "<registry name='Unreadable'><key name='k'/></registry>"},
      {"\x01\xFF.config", "no key can have this name"},
      {"notes.txt", "\x89PNG"}};
  for (const auto& [name, content] : files) WriteFile(PathOf(name), content);
  chmod(PathOf("Unreadable.config").c_str(), 0);
  mkfifo(PathOf("pipe").c_str(), 0666);
  std::filesystem::create_symlink("nowhere", PathOf("Dangling.config"));
  const std::vector<std::string> names = Files();
  {
    const Key brand = Brand();
    const Unprivileged scope(dir_);
    EXPECT_EQ(Dump(brand),
              "Damaged() Dangling() Empty() Foreign() Unreadable() notes.txt() pipe()");
  }
  EXPECT_THAT(TakeFailures(EventLevel::Warning),
              ElementsAre(kFileCorrupted, kFileNotFound, kFileAccessDenied, kFileCorrupted,
                          kFileUnsupported));
  chmod(PathOf("Unreadable.config").c_str(), 0600);
  for (const auto& [name, content] : files) EXPECT_EQ(ReadFile(PathOf(name)), content);
  EXPECT_EQ(Files(), names);
}

TEST_F(RegistryFiles, DamagedAndForeignBytesAreKeptBeforeAChange) {
  const std::pair<std::string, std::string> cases[] = {{"<registry name='App'><val", ".damaged"},
                                                       {"BXML\1\1", ".damaged.2"},
                                                       {"<other name='App'/>", ".damaged.3"}};
  for (const auto& [bytes, suffix] : cases) {
    WriteFile(PathOf("App.config"), bytes);
    links_refused = suffix == ".damaged.3";
    Set(App(), u"B", u"1");
    EXPECT_EQ(Dump(App()), "B=1");
  }
  links_refused = false;
  for (const auto& [bytes, suffix] : cases)
    EXPECT_EQ(ReadFile(PathOf("App.config" + suffix)), bytes);
}

TEST_F(RegistryFiles, DamageSinceLoadingDeletesNothing) {
  for (const std::string bytes : {"garbage", "<html/>"}) {
    WriteApp(kValueA);
    Key app = App();
    Set(app, u"B", u"1");
    WriteFile(PathOf("App.config"), bytes);
    app.reset();
    EXPECT_EQ(Dump(App()), "A=0 B=1");
    EXPECT_EQ(ReadFile(PathOf("App.config.damaged")), bytes);
    std::filesystem::remove(PathOf("App.config.damaged"));
  }
}

TEST_F(RegistryFiles, AFailedSaveIsReportedAndLeavesTheFile) {
  WriteApp(kValueA);
  const std::string path = PathOf("App.config");
  const std::string before = ReadFile(path);
  {
    const TestSupport::FullDisk disk(200);
    Set(App(), u"B", String(1000, u'x'));
  }
  EXPECT_THAT(TakeFailures(), ElementsAre(kFileDiskFull));
  EXPECT_THAT(Files(), ElementsAre("App.config"));
  {
    const Unprivileged scope(dir_);
    const Key app = App();
    Set(app, u"B", u"1");
    chmod(path.c_str(), 0400);
  }
  EXPECT_THAT(TakeFailures(), ElementsAre(kFileAccessDenied));

  chmod(path.c_str(), 0600);
  const int others = open((path + ".tmp").c_str(), O_CREAT | O_RDWR, 0600);
  flock(others, LOCK_EX);
  Set(App(), u"B", u"1");
  close(others);
  EXPECT_THAT(TakeFailures(), ElementsAre(kFileLockError));
  EXPECT_THAT(Files(), ElementsAre("App.config", "App.config.tmp"));
  EXPECT_EQ(ReadFile(path), before);
}

TEST_F(RegistryFiles, AKeyWhoseFileCannotBeWrittenIsNotCreated) {
  Error error;
  {
    const TestSupport::FullDisk disk(10);
    Key key;
    error = Brand()->CreateSubkey(u"App", key);
  }
  EXPECT_EQ(error.Code(), kFileDiskFull);
  EXPECT_THAT(Files(), testing::IsEmpty());
}

TEST_F(RegistryFiles, ASaveDoesNotFollowALinkInThePlaceOfItsTemporaryFile) {
  WriteApp("");
  WriteFile(PathOf("victim"), "precious");
  ASSERT_EQ(symlink("victim", PathOf("App.config.tmp").c_str()), 0);
  Set(App(), u"B", u"1");
  EXPECT_THAT(TakeFailures(), ElementsAre(kFileCreateError));
  EXPECT_EQ(ReadFile(PathOf("victim")), "precious");
}

TEST_F(RegistryFiles, KeepTheirAccessListAndInheritNone) {
  const std::string file = ShellQuote(PathOf("App.config"));
  const auto rights = [&] {
    return RunCommand("stat -c %a " + file + "; getfattr --absolute-names -dm acl -e hex " + file)
        .output;
  };
  WriteApp("");
  for (const std::string& change :
       {SetList("default", ShellQuote(PathOf(""))), SetList("access", file)}) {
    ASSERT_EQ(RunCommand(change).status, 0);
    const std::string before = rights();
    Set(App(), u"B", ToString(change.size()));
    EXPECT_EQ(rights(), before);
  }
}

TEST_F(RegistryFiles, ASaveWaitsForTheTemporaryFileOfADyingSaver) {
  WriteApp("");
  const int dying = creat(PathOf("App.config.tmp").c_str(), 0600);
  ASSERT_EQ(flock(dying, LOCK_EX), 0);
  const std::jthread host([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    close(dying);
  });
  Set(App(), u"B", u"1");
  EXPECT_EQ(Dump(App()), "B=1");
}

// REGISTRY_KILLS in the environment asks for another number of kills.
TEST_F(RegistryFiles, NoChangeIsLostWhenWhoeverHoldsTheLockIsKilled) {
  constexpr uint32_t kMostChanges = 100000;
  struct Shared {
    std::atomic<uint32_t> Next;
    std::atomic<bool> Returned[kMostChanges];
  };
  auto& shared = *static_cast<Shared*>(
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const auto start_writer = [&] {
    const pid_t writer = fork();
    if (writer != 0) return writer;
    for (uint32_t n; (n = shared.Next++) < kMostChanges; shared.Returned[n] = true) {
      Set(App(), ToString(n), n);
    }
    _exit(0);
  };
  const auto end_writer = [](pid_t writer) {
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
  };
  WriteApp("");
  std::vector<pid_t> writers(8);
  std::ranges::generate(writers, start_writer);
  for (int kills = std::stoi(getenv("REGISTRY_KILLS") ? getenv("REGISTRY_KILLS") : "40");
       kills > 0;) {
    struct flock holder = {.l_type = F_RDLCK, .l_len = 1};
    const Platform::UniqueFd file(open(PathOf("App.config").c_str(), O_RDONLY));
    std::this_thread::sleep_for(std::chrono::milliseconds(1 + kills % 7));
    fcntl(file.Get(), F_GETLK, &holder);
    if (const auto victim = std::ranges::find(writers, holder.l_pid); victim != writers.end()) {
      end_writer(*victim);
      *victim = start_writer();
      --kills;
    }
  }
  std::ranges::for_each(writers, end_writer);

  const Key app = App();
  for (uint32_t n = 0; n < shared.Next; ++n) {
    if (!shared.Returned[n]) continue;
    EXPECT_EQ(Get(app, ToString(n)), RegValueData(n));
  }
}

TEST_F(RegistryFiles, KeepTheirModeAndOwner) {
  const std::string path = PathOf("App.config");
  const uid_t owner = getuid() == 0 ? kNobody : getuid();
  WriteApp("");
  ASSERT_EQ(chown(path.c_str(), owner, -1), 0);
  for (const mode_t mode : {0600, 0666}) {
    chmod(path.c_str(), mode);
    WriteFile(path + ".tmp", std::string(1000, '?'));
    Set(App(), u"B", u"1");
    struct stat status = {};
    stat(path.c_str(), &status);
    EXPECT_EQ(status.st_mode & ALLPERMS, mode);
    EXPECT_EQ(status.st_uid, owner);
    EXPECT_EQ(Dump(App()), "B=1");
  }
}

TEST_F(RegistryFiles, KeepTheirGroupWhenAMemberOfItSaves) {
  if (getuid() != 0) GTEST_SKIP() << "needs a second user";
  constexpr gid_t kGroup = 456;
  const std::string path = PathOf("App.config");
  WriteApp("");
  RunCommand("chown -R " + std::to_string(kNobody) + ' ' + ShellQuote(dir_.Path()));
  ASSERT_EQ(chown(path.c_str(), 0, kGroup), 0);
  ASSERT_EQ(chmod(path.c_str(), 0660), 0);
  EnsureMessageFileLoaded();  // The member may not be let into the program's folder.
  ASSERT_EQ(setgroups(1, &kGroup), 0);
  ASSERT_EQ(seteuid(kNobody), 0);
  Set(App(), u"B", u"1");
  ASSERT_EQ(seteuid(0), 0);
  struct stat status = {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(std::tuple(status.st_uid, status.st_gid, status.st_mode & ALLPERMS),
            std::tuple(kNobody, kGroup, 0660U));
  EXPECT_EQ(Dump(App()), "B=1");
}

}  // namespace
}  // namespace Common
