#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "platform/unique_fd.h"
#include "trelvik/core/non_copyable.h"

namespace LinuxEx {

// Starts another program as a child. The child sees only the pipes asked for with RemapProcessFd,
// and /dev/null on those of 0, 1 and 2 that are not among them. A launcher belongs to one thread.
class Process : Common::NonCopyable {
 public:
  // A child that nobody has waited for is an assertion, and is waited for here.
  ~Process();

  // The first one is the program, searched in PATH unless it holds a '/'.
  void SetArgs(std::vector<std::string> arguments) { arguments_ = std::move(arguments); }

  // NAME=value sets a variable for the child, a bare NAME removes it; the last word counts.
  void SetEnviron(const std::string& entry);
  // Whether the child starts from our environment, as by default, or from an empty one.
  void SetInheritEnviron(bool inherit) { inherit_environment_ = inherit; }

  // Asks for a pipe on the child's `fd`, unless one was asked for already. `*new_fd` is -1 until
  // the launch, and then our end, which the caller closes.
  void RemapProcessFd(int fd, int* new_fd, bool child_writes);

  // With false the launcher may go while the child runs; WaitProcess collects it later.
  void SetWaitOnFinish(bool wait) { wait_on_finish_ = wait; }

  // The child's id; -1 without arguments and, with errno set, when the system gives no pipe or
  // process. A program that cannot be run ends with status 127.
  int CreateNoWait();

  // WaitProcess for the running child; afterwards there is none.
  int Wait();

 private:
  struct RemapRule {
    int* new_fd;
    bool child_writes;
    Platform::UniqueFd parent_end;
    Platform::UniqueFd child_end;
  };

  bool MakePipes();
  bool ArrangeChildDescriptors() const;

  std::vector<std::string> arguments_;
  std::vector<std::string> environment_;
  bool inherit_environment_ = true;
  std::map<int, RemapRule> rules_;
  int pid_ = -1;
  bool wait_on_finish_ = true;
};

// The child's exit status; -1 when a signal ended it, when waiting failed, and for no id (-1).
int WaitProcess(int pid);

}  // namespace LinuxEx
