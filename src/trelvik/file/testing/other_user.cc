#include "trelvik/file/testing/other_user.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

OtherUser::OtherUser(const std::function<void()>& step) {
  if (geteuid() != 0) return;
  process_ = fork();
  if (process_ != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (setresgid(kId, kId, kId) != 0 || setresuid(kId, kId, kId) != 0) _exit(1);
  while (true) step();
}

OtherUser::~OtherUser() {
  if (process_ <= 0) return;
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}
