#include "trelvik/core/process/process.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>

#include "platform/descriptors.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/host/checked_close.h"
#include "trelvik/core/process/child_image.h"

namespace LinuxEx {
namespace {

constexpr int kCannotRun = 127;
constexpr int kFirstOrdinaryFd = STDERR_FILENO + 1;

// The descriptor under a number from `lowest` on, or none. The old number is closed either way.
Platform::UniqueFd MoveUp(int fd, int lowest) {
  const Platform::UniqueFd old(fd);
  return Platform::UniqueFd(fcntl(old.Get(), F_DUPFD_CLOEXEC, lowest));
}

void UnblockSignals() {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_UNBLOCK, &all, nullptr);
}

}  // namespace

Process::~Process() {
  if (!wait_on_finish_ || pid_ == -1) return;
  SAFE_ASSERT(!"Wait() method is not called");
  Wait();
}

void Process::SetEnviron(const std::string& entry) { SetEnvironmentEntry(environment_, entry); }

void Process::RemapProcessFd(int fd, int* new_fd, bool child_writes) {
  if (new_fd == nullptr) return SAFE_ASSERT_FAILED("NewFd");
  *new_fd = -1;
  if (fd < 0) return SAFE_ASSERT_FAILED("Fd >= 0");
  rules_.try_emplace(fd, RemapRule{new_fd, child_writes});
}

int Process::CreateNoWait() {
  if (pid_ != -1) {
    SAFE_ASSERT(!"process already running");
    return pid_;
  }
  if (arguments_.empty()) {
    SAFE_ASSERT(!"both cmdline and args is set or empty");
    return -1;
  }
  ForceResolveStdFunctions();
  const ChildImage image(arguments_, environment_, inherit_environment_);
  if (MakePipes()) pid_ = fork();
  if (pid_ == 0) {
    if (ArrangeChildDescriptors()) {
      UnblockSignals();
      image.Execute();
    }
    _exit(kCannotRun);
  }
  for (auto& [fd, rule] : rules_) {
    rule.child_end.Reset();
    if (pid_ == -1) rule.parent_end.Reset();
    *rule.new_fd = rule.parent_end.Release();
  }
  return pid_;
}

int Process::Wait() { return WaitProcess(std::exchange(pid_, -1)); }

bool Process::MakePipes() {
  if (rules_.empty()) return true;
  // An end with a number that the child is to get would be overwritten before its turn.
  const int highest = std::clamp(rules_.rbegin()->first, STDERR_FILENO, INT_MAX - 1);
  for (auto& [fd, rule] : rules_) {
    int ends[2];
    if (!Platform::MakePrivatePipe(ends)) return false;
    rule.parent_end = MoveUp(ends[rule.child_writes ? 0 : 1], highest + 1);
    rule.child_end = MoveUp(ends[rule.child_writes ? 1 : 0], highest + 1);
    if (!rule.parent_end || !rule.child_end) return false;
  }
  return true;
}

// Runs between fork and exec: no allocation, no locks.
bool Process::ArrangeChildDescriptors() const {
  for (const auto& [fd, rule] : rules_) {
    if (dup2(rule.child_end.Get(), fd) == -1) return false;
  }
  int null_device = -1;
  for (int fd = 0; fd < kFirstOrdinaryFd; ++fd) {
    if (rules_.contains(fd)) continue;
    if (null_device == -1) null_device = open("/dev/null", O_RDWR);
    if (null_device == -1 || dup2(null_device, fd) == -1) return false;
  }

  DisableErrorsOnCloseCheck();
  int first = kFirstOrdinaryFd;
  for (const auto& [fd, rule] : rules_) {
    if (fd > first) Platform::CloseDescriptors(first, fd - 1);
    first = std::max(first, fd + 1);
  }
  Platform::CloseDescriptors(first, INT_MAX);
  return true;
}

int WaitProcess(int pid) {
  // To waitpid these mean "any child", and it would collect somebody else's.
  if (pid <= 0) return -1;
  int status = 0;
  int result;
  do {
    result = waitpid(pid, &status, 0);
  } while (result == -1 && errno == EINTR);
  return result == pid && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace LinuxEx
