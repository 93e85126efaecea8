#include "libplinth/file_lock.h"

#include <gmock/gmock.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

static bool pretend_smb = false;

// Takes the place of the C library's, for the library under test too.
extern "C" TRELVIK_EXPORT int fstatfs(int fd, struct statfs* status) noexcept {
  const auto result = static_cast<int>(syscall(SYS_fstatfs, fd, status));
  if (pretend_smb) status->f_type = SMB2_SUPER_MAGIC;
  return result;
}

static std::atomic<int> slow_descriptor = -1;

// The same. Closing `slow_descriptor` waits until that is changed.
extern "C" TRELVIK_EXPORT int close(int fd) {
  while (fd == slow_descriptor) usleep(1000);
  return static_cast<int>(syscall(SYS_close, fd));
}

namespace {

using LinuxEx::kOpenExclusiveLock;
using LinuxEx::kOpenSharedLock;
using TestSupport::ReadFile;

struct flock Range(short type, int64_t start, int64_t length) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = start, .l_len = length};
}

int ErrnoOf(int result) { return result < 0 ? errno : 0; }

// 0 or the errno.
int Lock(int fd, short type, int64_t start, int64_t length, int command = F_SETLK) {
  const struct flock lock = Range(type, start, length);
  return ErrnoOf(LinuxExRangeLock(fd, command, &lock));
}

void AwaitSleep(pid_t thread) {
  const std::string status = "/proc/" + std::to_string(thread) + "/status";
  while (ReadFile(status).find("S (sleeping)") == std::string::npos) std::this_thread::yield();
}

size_t OpenDescriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

// A thread in a waiting request. It is asleep in there when the constructor returns.
class Waiter {
 public:
  Waiter(int fd, short type, int64_t start, int64_t length)
      : thread_([=, this] {
          id_ = gettid();
          result_ = Lock(fd, type, start, length, F_SETLKW);
        }) {
    while (id_ == 0) std::this_thread::yield();
    AwaitSleep(id_);
  }

  bool Waits() const { return result_ < 0; }
  pthread_t Handle() { return thread_.native_handle(); }
  int Result() {
    thread_.join();
    return result_;
  }

 private:
  std::atomic<pid_t> id_ = 0;
  std::atomic<int> result_ = -1;
  std::jthread thread_;
};

void PlainLock(int fd, int64_t byte, int command = F_SETLK) {
  const struct flock lock = Range(F_WRLCK, byte, 1);
  fcntl(fd, command, &lock);
}

// A process that knows nothing of the library. It holds what `take` took until it is destroyed.
class OtherProcess {
 public:
  // Then it waits for `wanted_byte`, if that is given.
  OtherProcess(const std::string& path, const std::function<void(int fd)>& take,
               int64_t wanted_byte = -1) {
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    pid_ = fork();
    if (pid_ == 0) {
      const int fd = open(path.c_str(), O_RDWR);
      take(fd);
      close(ready[1]);
      if (wanted_byte >= 0) PlainLock(fd, wanted_byte, F_SETLKW);
      while (true) pause();
    }
    close(ready[1]);
    char nothing;
    EXPECT_EQ(read(ready[0], &nothing, 1), 0);
    close(ready[0]);
    AwaitSleep(pid_);
  }
  ~OtherProcess() {
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }

 private:
  pid_t pid_;
};

class FileLock : public testing::Test {
 protected:
  FileLock() { TestSupport::WriteFile(path_, "content"); }
  ~FileLock() override {
    for (const int fd : opened_) LinuxExClose(fd);
    pretend_smb = false;
  }

  int Open(int flags = O_RDWR) {
    return opened_.emplace_back(LinuxExOpen(path_.c_str(), flags, 0644));
  }

  // The first 16 bytes as another process finds them with `fcntl`: r shared, w exclusive, . free.
  std::string LockedBytes() const {
    const std::string report = dir_ / "report";
    const int out = open(report.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    const pid_t pid = fork();
    if (pid == 0) {
      const int fd = open(path_.c_str(), O_RDWR);
      for (int byte = 0; byte < 16; ++byte) {
        struct flock lock = Range(F_WRLCK, byte, 1);
        fcntl(fd, F_GETLK, &lock);
        const char mark = lock.l_type == F_UNLCK ? '.' : lock.l_type == F_RDLCK ? 'r' : 'w';
        if (write(out, &mark, 1) != 1) break;
      }
      _exit(0);
    }
    waitpid(pid, nullptr, 0);
    close(out);
    return ReadFile(report);
  }

  bool OthersCanFlock(const std::string& option) const {
    return TestSupport::RunCommand("flock -n " + option + " " + path_ + " true").status == 0;
  }

  const TestSupport::TempDir dir_;
  const std::string path_ = dir_ / "file";
  std::vector<int> opened_;
};

TEST_F(FileLock, RefusesMalformedRequests) {
  const int fd = Open();
  struct flock relative = Range(F_WRLCK, 0, 1);
  relative.l_whence = SEEK_CUR;
  EXPECT_EQ(ErrnoOf(LinuxExRangeLock(fd, F_SETLK, &relative)), ENOTSUP);
  EXPECT_EQ(ErrnoOf(LinuxExRangeLock(fd, F_SETLK, nullptr)), EFAULT);
  EXPECT_EQ(Lock(fd, F_WRLCK, 0, 1, F_GETLK), ENOTSUP);
  EXPECT_EQ(Lock(fd, F_WRLCK, -1, 1), EINVAL);
  EXPECT_EQ(Lock(fd, F_WRLCK, 5, -1), EINVAL);
  EXPECT_EQ(Lock(fd, F_WRLCK, INT64_MAX, 0), EINVAL);
  EXPECT_EQ(Lock(fd, F_WRLCK, 5, INT64_MAX), EOVERFLOW);

  const int stranger = open(path_.c_str(), O_RDWR);
  EXPECT_EQ(Lock(stranger, F_WRLCK, 0, 1), EBADF);
  EXPECT_EQ(ErrnoOf(LinuxExClose(stranger)), EBADF);
  EXPECT_EQ(close(stranger), 0);
  EXPECT_EQ(ErrnoOf(LinuxExOpen((dir_ / "missing").c_str(), O_RDONLY, 0)), ENOENT);
}

TEST_F(FileLock, DescriptorsOfOneFileExcludeEachOther) {
  const int first = Open();
  ASSERT_EQ(link(path_.c_str(), (dir_ / "link").c_str()), 0);
  const int second = opened_.emplace_back(LinuxExOpen((dir_ / "link").c_str(), O_RDWR, 0));

  ASSERT_EQ(Lock(first, F_RDLCK, 0, 12), 0);
  ASSERT_EQ(Lock(second, F_RDLCK, 2, 2), 0);
  // The region that reaches in here is not the last one that starts before.
  EXPECT_EQ(Lock(second, F_WRLCK, 8, 1), EAGAIN);
  EXPECT_EQ(Lock(first, F_WRLCK, 8, 1), EAGAIN);
  EXPECT_EQ(Lock(second, F_WRLCK, 12, 0), 0);
  EXPECT_EQ(Lock(first, F_RDLCK, int64_t{1} << 60, 1), EAGAIN);
  EXPECT_EQ(Lock(first, F_UNLCK, 0, 5), EINVAL);
  EXPECT_EQ(Lock(second, F_UNLCK, 0, 12), EINVAL);
  EXPECT_EQ(LockedBytes(), "rrrrrrrrrrrrwwww");
}

TEST_F(FileLock, ALeavingHolderFreesExactlyItsOwnBytes) {
  const int first = Open();
  const int second = Open();
  ASSERT_EQ(Lock(first, F_RDLCK, 0, 0), 0);
  ASSERT_EQ(Lock(first, F_RDLCK, 0, 0), 0);
  ASSERT_EQ(Lock(second, F_RDLCK, 2, 6), 0);
  ASSERT_EQ(Lock(second, F_RDLCK, 3, 1), 0);
  ASSERT_EQ(Lock(second, F_RDLCK, 10, 2), 0);

  EXPECT_EQ(Lock(first, F_UNLCK, 0, 0), 0);
  EXPECT_EQ(LockedBytes(), "rrrrrrrrrrrrrrrr");
  EXPECT_EQ(Lock(first, F_UNLCK, 0, 0), 0);
  EXPECT_EQ(LockedBytes(), "..rrrrrr..rr....");

  // Closing ends a lock however often it was taken.
  ASSERT_EQ(Lock(first, F_RDLCK, 5, 6), 0);
  ASSERT_EQ(Lock(first, F_RDLCK, 5, 6), 0);
  EXPECT_EQ(LinuxExClose(first), 0);
  EXPECT_EQ(LockedBytes(), "..rrrrrr..rr....");
  EXPECT_EQ(Lock(second, F_WRLCK, 8, 2), 0);
}

TEST_F(FileLock, ShareLocksHoldAgainstOtherProcessesAndComeBeforeTruncation) {
  const int reader = Open(O_RDONLY | kOpenSharedLock);
  EXPECT_TRUE(OthersCanFlock("-s"));
  EXPECT_FALSE(OthersCanFlock("-x"));
  EXPECT_EQ(ErrnoOf(Open(O_RDWR | O_TRUNC | kOpenExclusiveLock)), EWOULDBLOCK);
  LinuxExClose(reader);
  {
    const OtherProcess other(path_, [](int fd) { flock(fd, LOCK_SH); });
    EXPECT_EQ(ErrnoOf(Open(O_RDWR | O_TRUNC | kOpenExclusiveLock)), EWOULDBLOCK);
  }
  EXPECT_EQ(ReadFile(path_), "content");
  EXPECT_GE(Open(O_RDWR | O_TRUNC | kOpenExclusiveLock), 0);
  EXPECT_EQ(ReadFile(path_), "");
}

TEST_F(FileLock, ARangeLockSurvivesRefusedOpensWhichDoNotPileUp) {
  const size_t before = OpenDescriptors();
  const int holder = Open(O_RDWR | kOpenSharedLock);
  ASSERT_EQ(Lock(holder, F_WRLCK, 1, 3), 0);
  for (int round = 0; round < 10; ++round) {
    EXPECT_EQ(ErrnoOf(Open(O_RDWR | O_CREAT | O_TRUNC | kOpenExclusiveLock)), EWOULDBLOCK);
    EXPECT_EQ(ErrnoOf(Open(O_RDWR | O_NOFOLLOW | kOpenExclusiveLock)), EWOULDBLOCK);
  }
  const std::string link = path_ + ".link";
  ASSERT_EQ(symlink(path_.c_str(), link.c_str()), 0);
  EXPECT_EQ(ErrnoOf(LinuxExOpen(link.c_str(), O_RDWR | O_NOFOLLOW, 0)), ELOOP);
  EXPECT_EQ(LockedBytes(), ".www............");
  EXPECT_EQ(OpenDescriptors(), before + 2);

  LinuxExClose(holder);
  EXPECT_EQ(OpenDescriptors(), before);
  EXPECT_EQ(ReadFile(path_), "content");
}

TEST_F(FileLock, AParkedDescriptorComesBackAsIfItWereNew) {
  ASSERT_EQ(Lock(Open(), F_WRLCK, 0, 1), 0);
  const int parked = Open(O_WRONLY | O_APPEND | O_CLOEXEC | kOpenExclusiveLock);
  ASSERT_EQ(write(parked, "!", 1), 1);
  LinuxExClose(parked);
  EXPECT_TRUE(OthersCanFlock("-x"));
  EXPECT_NE(Open(O_RDONLY), parked);
  EXPECT_EQ(ErrnoOf(Open(O_WRONLY | O_CREAT | O_EXCL)), EEXIST);

  ASSERT_EQ(Open(O_WRONLY), parked);
  EXPECT_EQ(fcntl(parked, F_GETFD), 0);
  ASSERT_EQ(write(parked, "C", 1), 1);
  LinuxExClose(parked);
  EXPECT_EQ(fcntl(parked, F_GETFD), FD_CLOEXEC);
  EXPECT_EQ(TestSupport::RunCommand("cat " + path_).output, "Content!");

  ASSERT_EQ(Open(O_WRONLY | O_TRUNC | kOpenExclusiveLock), parked);
  EXPECT_EQ(std::filesystem::file_size(path_), 0u);
  EXPECT_EQ(LockedBytes(), "w...............");
}

TEST_F(FileLock, ParkedDescriptorsDoNotPileUpWhateverTheirFlags) {
  ASSERT_EQ(Lock(Open(), F_WRLCK, 0, 1), 0);
  const int flags[] = {O_RDWR, O_SYNC, O_DSYNC, O_NOCTTY, O_NOATIME, O_DIRECT};
  const auto open_each = [&] {
    for (const int flag : flags) {
      const int fd = LinuxExOpen(path_.c_str(), O_RDWR | flag, 0);
      EXPECT_EQ(fcntl(fd, F_GETFL) & O_SYNC, flag & O_SYNC);
      LinuxExClose(fd);
    }
  };
  open_each();
  const size_t before = OpenDescriptors();
  open_each();
  EXPECT_EQ(OpenDescriptors(), before);
}

TEST_F(FileLock, AParkedDescriptorOpensNothingThatOpenRefuses) {
  if (getuid() != 0) GTEST_SKIP() << "needs a second user";
  chmod(dir_.Path().c_str(), 0755);
  chmod(path_.c_str(), 0644);
  ASSERT_EQ(Lock(Open(), F_WRLCK, 0, 1), 0);
  for (const int flags : {O_RDONLY, O_WRONLY, O_RDWR}) LinuxExClose(Open(flags));
  const size_t before = OpenDescriptors();
  ASSERT_EQ(seteuid(65534), 0);
  const int reader = LinuxExOpen(path_.c_str(), O_RDONLY, 0);
  const int writer = ErrnoOf(LinuxExOpen(path_.c_str(), O_WRONLY, 0));
  const int both = ErrnoOf(LinuxExOpen(path_.c_str(), O_RDWR, 0));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_GE(reader, 0);
  EXPECT_EQ(writer, EACCES);
  EXPECT_EQ(both, EACCES);
  LinuxExClose(reader);
  EXPECT_EQ(OpenDescriptors(), before);
}

TEST_F(FileLock, ASlowCloseHoldsUpOnlyItsOwnFile) {
  const std::string other = dir_ / "other";
  TestSupport::WriteFile(other, "");
  const int slow = Open();
  slow_descriptor = slow;
  const auto closing = std::async(std::launch::async, [&] { LinuxExClose(slow); });
  usleep(50'000);
  auto locking =
      std::async(std::launch::async, [&] { return Lock(Open(), F_WRLCK, 0, 1, F_SETLKW); });
  usleep(50'000);
  const auto elsewhere =
      std::async(std::launch::async, [&] { LinuxExClose(LinuxExOpen(other.c_str(), O_RDWR, 0)); });
  EXPECT_EQ(elsewhere.wait_for(std::chrono::seconds(2)), std::future_status::ready);

  slow_descriptor = -1;
  EXPECT_EQ(locking.get(), 0);
  closing.wait();
  // Whoever locks the file meanwhile does not lose the lock to that close.
  EXPECT_EQ(LockedBytes(), "w...............");
}

TEST_F(FileLock, AChildOfForkTakesNothingFromItsParent) {
  const int whole = Open(O_RDWR | kOpenExclusiveLock);
  const int range = Open();
  ASSERT_EQ(Lock(range, F_WRLCK, 0, 1), 0);
  const int parked = Open(O_WRONLY);
  LinuxExClose(parked);
  int turn[2];
  ASSERT_EQ(pipe(turn), 0);

  // Another thread is at work on a file while the child begins.
  const std::string other = dir_ / "other";
  const int slow = LinuxExOpen(other.c_str(), O_RDWR | O_CREAT, 0644);
  slow_descriptor = slow;
  std::thread closing([&] { LinuxExClose(slow); });
  usleep(50'000);
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    slow_descriptor = -1;
    char nothing;
    const bool started = read(turn[0], &nothing, 1) == 1;
    // It shares the parked one with the parent, which has taken it out again.
    const int fresh = LinuxExOpen(path_.c_str(), O_WRONLY, 0);
    const bool right = started && LinuxExOpen(other.c_str(), O_RDWR, 0) >= 0 && fresh != parked &&
                       Lock(fresh, F_WRLCK, 0, 1) == EAGAIN && Lock(fresh, F_WRLCK, 1, 1) == 0 &&
                       LinuxExClose(whole) == 0;
    _exit(right ? 0 : 1);
  }
  slow_descriptor = -1;
  closing.join();
  ASSERT_EQ(Open(O_WRONLY), parked);
  lseek(parked, 5, SEEK_SET);
  ASSERT_EQ(write(turn[1], "", 1), 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(lseek(parked, 0, SEEK_CUR), 5);
  EXPECT_FALSE(OthersCanFlock("-s"));
  EXPECT_EQ(LockedBytes(), "w...............");
}

TEST_F(FileLock, ClosingEndsAShareLockThatAChildHasInherited) {
  const int whole = Open(O_RDWR | kOpenExclusiveLock);
  const OtherProcess child(path_, [](int) {});
  LinuxExClose(whole);
  EXPECT_GE(Open(O_RDWR | kOpenExclusiveLock), 0);
}

TEST_F(FileLock, AReleaseGrantsAllWaitersThatFitInTheirOrder) {
  const int holder = Open();
  const int readers[] = {Open(), Open()};
  ASSERT_EQ(Lock(holder, F_WRLCK, 0, 4), 0);
  Waiter first_reader(readers[0], F_RDLCK, 0, 2);
  Waiter writer(Open(), F_WRLCK, 1, 2);
  Waiter second_reader(readers[1], F_RDLCK, 1, 3);

  LinuxExClose(holder);
  EXPECT_EQ(first_reader.Result(), 0);
  EXPECT_EQ(second_reader.Result(), 0);
  EXPECT_EQ(Lock(readers[0], F_UNLCK, 0, 2), 0);
  EXPECT_EQ(LockedBytes(), ".rrr............");
  EXPECT_TRUE(writer.Waits());
  EXPECT_EQ(Lock(readers[1], F_UNLCK, 1, 3), 0);
  EXPECT_EQ(writer.Result(), 0);
  EXPECT_EQ(LockedBytes(), ".ww.............");
}

TEST_F(FileLock, WaitsForAnotherProcessThroughSignals) {
  struct sigaction interrupt {};
  interrupt.sa_handler = [](int) {};
  sigaction(SIGUSR1, &interrupt, nullptr);
  const int fd = Open();
  auto other = std::make_unique<OtherProcess>(path_, [](int own) { PlainLock(own, 2); });
  EXPECT_EQ(Lock(fd, F_RDLCK, 0, 4), EAGAIN);

  Waiter waiter(fd, F_RDLCK, 0, 4);
  pthread_kill(waiter.Handle(), SIGUSR1);
  // The same request again is not granted just because the first one is under way.
  EXPECT_EQ(Lock(fd, F_RDLCK, 0, 4), EAGAIN);
  EXPECT_EQ(LockedBytes(), "..w.............");
  other.reset();
  EXPECT_EQ(waiter.Result(), 0);
  EXPECT_EQ(LockedBytes(), "rrrr............");
}

TEST_F(FileLock, AFailedWaitFreesWhatWasKeptForIt) {
  const int fd = Open();
  ASSERT_EQ(Lock(fd, F_RDLCK, 0, 6), 0);
  ASSERT_EQ(Lock(fd, F_WRLCK, 15, 1), 0);
  auto blocker = std::make_unique<OtherProcess>(path_, [](int own) { PlainLock(own, 8); });
  Waiter waiter(Open(), F_RDLCK, 4, 8);
  ASSERT_EQ(Lock(fd, F_UNLCK, 0, 6), 0);
  EXPECT_EQ(LockedBytes(), "....rr..w......w");

  // Once the blocker is gone, the waiter meets a process that is waiting for us.
  const OtherProcess rival(
      path_, [](int own) { PlainLock(own, 10); }, 15);
  blocker.reset();
  EXPECT_EQ(waiter.Result(), EDEADLK);
  EXPECT_EQ(LockedBytes(), "..........w....w");
}

TEST_F(FileLock, ThreadsThatOpenLockAndCloseLoseNoUpdate) {
  constexpr int kThreads = 4, kRounds = 200;
  const auto append_bytes = [&] {
    for (int round = 0; round < kRounds; ++round) {
      const int fd = LinuxExOpen(path_.c_str(), O_RDWR, 0);
      EXPECT_EQ(Lock(fd, F_WRLCK, 0, 1, F_SETLKW), 0);
      EXPECT_EQ(pwrite(fd, "x", 1, lseek(fd, 0, SEEK_END)), 1);
      LinuxExClose(fd);
    }
  };
  const size_t before = OpenDescriptors();
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) threads.emplace_back(append_bytes);
  }
  EXPECT_EQ(ReadFile(path_), "content" + std::string(kThreads * kRounds, 'x'));
  EXPECT_EQ(OpenDescriptors(), before);
}

TEST_F(FileLock, OnSmbOnlyTheWholeFileCanBeLocked) {
  pretend_smb = true;
  const int fd = Open();
  EXPECT_EQ(Lock(fd, F_WRLCK, 0, 100), ENOTSUP);
  EXPECT_EQ(Lock(fd, F_WRLCK, 0, 100, F_SETLKW), ENOTSUP);
  EXPECT_EQ(Lock(fd, F_WRLCK, 0, 0), 0);
  EXPECT_FALSE(OthersCanFlock("-s"));
  EXPECT_EQ(Lock(fd, F_UNLCK, 0, 0), 0);
  EXPECT_TRUE(OthersCanFlock("-x"));
}

TEST(FileLockTrace, FollowsTheEnvironment) {
  const auto trace = [](const std::string& level) {
    const std::string self = TestSupport::ShellQuote(TestSupport::ProgramPath("plinth_test"));
    return TestSupport::RunCommand("PLINTH_LOG=" + level + " " + self +
                                   " --gtest_filter=*.DescriptorsOf* 2>&1 >/dev/null")
        .output;
  };
  const auto failure = testing::ContainsRegex(
      "[0-9]+:\\[[0-9]+:[0-9]+\\] LockRegion:Line = [0-9]+, Error = 11, name = /[^\n]*/link\n");
  const auto call = testing::HasSubstr("LinuxExClose:called with fd = ");
  EXPECT_EQ(trace(""), "");
  EXPECT_THAT(trace("1"), AllOf(failure, Not(call)));
  EXPECT_THAT(trace("full"), AllOf(failure, call, testing::HasSubstr("LockType F_RDLCK")));
}

TEST(Plinth, ExportsItsThreeFunctionsAndTheErrorType) {
  const std::string library = TestSupport::ProgramPath("../lib/libplinth.so");
  EXPECT_EQ(TestSupport::RunCommand("nm -DCj --defined-only " + TestSupport::ShellQuote(library) +
                                    " | LC_ALL=C sort")
                .output,
            "Common::Error::DummyVirtualMethod()\nLinuxExClose\nLinuxExOpen\nLinuxExRangeLock\n"
            "typeinfo for Common::Error\ntypeinfo name for Common::Error\n"
            "vtable for Common::Error\n");
}

}  // namespace
