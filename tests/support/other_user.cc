#include "tests/support/other_user.h"

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

namespace TestSupport {

OtherUser::OtherUser(const std::function<void()>& step) {
  if (geteuid() != 0) return;
  process_ = fork();
  if (process_ != 0) return;
  if (setresgid(kId, kId, kId) != 0 || setresuid(kId, kId, kId) != 0) _exit(1);
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // now, since a change of the user undoes it
  while (true) step();
}

OtherUser::~OtherUser() {
  if (process_ <= 0) return;
  kill(process_, SIGKILL);
  int status = 0;
  waitpid(process_, &status, 0);
  EXPECT_EQ(WTERMSIG(status), SIGKILL) << "He has not done his step to the end.";
}

}  // namespace TestSupport
