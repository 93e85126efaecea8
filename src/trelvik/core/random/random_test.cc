#include "trelvik/core/random/random.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "trelvik/core/random/guid.h"
#include "trelvik/core/testing/assertion_watcher.h"

namespace {

// Makes a system call fail on the calling thread, for good.
bool Forbid(unsigned call) {
  sock_filter filter[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(filter), filter};
  return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

void ExpectWholeBuffersAreFilled() {
  for (const bool strong : {false, true}) {
    std::vector<uint8_t> bytes(1 << 16);
    EXPECT_TRUE(Randomize(bytes.data(), bytes.size(), strong));
    EXPECT_LT(std::count(bytes.begin(), bytes.end(), 0), 512) << "256 are expected";
  }
}

TEST(Randomize, FillsTheWholeBuffer) { ExpectWholeBuffersAreFilled(); }

TEST(Randomize, FallsBackToTheDeviceAndThenFails) {
  Common::Testing::AssertionWatcher assertions;
  std::jthread([&assertions] {
    if (!Forbid(SYS_getrandom)) GTEST_SKIP() << "no seccomp";
    ExpectWholeBuffersAreFilled();
    EXPECT_TRUE(assertions.Take().empty());

    ASSERT_TRUE(Forbid(SYS_openat));
    Common::Guid guid;
    EXPECT_FALSE(CreateGuid(guid));
    EXPECT_EQ(assertions.Take().size(), 1);
  }).join();
}

}  // namespace
