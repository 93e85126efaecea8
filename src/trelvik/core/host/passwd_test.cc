#include "trelvik/core/host/passwd.h"

#include <gtest/gtest.h>

#include "tests/support/command.h"

namespace LinuxEx {
namespace {

TEST(Passwd, AgreesWithGetentAndEmptiesTheEntryOfAStranger) {
  PasswdEntry entry;
  for (const bool force : {false, false, true}) {
    ASSERT_TRUE(GetPasswdEntry(0, entry, force));
    EXPECT_EQ(entry.UserName + ':' + entry.HomeDirectory + ':' + entry.Shell + '\n',
              TestSupport::RunCommand("getent passwd 0 | cut -d: -f1,6,7").output);
    EXPECT_FALSE(GetPasswdEntry(3'999'999'999, entry, force));
    EXPECT_EQ(entry.HomeDirectory, "");
  }
}

}  // namespace
}  // namespace LinuxEx
