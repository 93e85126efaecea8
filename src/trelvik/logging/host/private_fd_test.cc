#include "trelvik/logging/host/private_fd.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

namespace Logging {
namespace {

TEST(PrivateFd, AChildSurvivesAMarkThatIsNewerThanItsDescriptors) {
  const int fd = dup(0);
  close(fd);
  PrivateFd::Mark(fd);
  const pid_t child = fork();
  if (child == 0) _exit(0);
  PrivateFd::Unmark(fd);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace Logging
