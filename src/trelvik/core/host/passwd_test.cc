#include "trelvik/core/host/passwd.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pwd.h>

#include <cerrno>

#include "tests/support/command.h"

namespace {
int system_lookups = 0;
size_t size_of_a_record = 0;
}  // namespace

// Stands in front of the system's, to count and to make records look large.
extern "C" int getpwuid_r(uid_t uid, passwd* record, char* buffer, size_t size, passwd** found) {
  *found = nullptr;
  if (size < size_of_a_record) return ERANGE;
  ++system_lookups;
  const auto system = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, "getpwuid_r"));
  return system(uid, record, buffer, size, found);
}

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

TEST(Passwd, RemembersEitherAnswerUnlessForced) {
  PasswdEntry entry;
  for (const uint32_t uid : {0U, 3'999'999'999U}) {
    system_lookups = 0;
    for (const bool force : {true, false, true, false}) GetPasswdEntry(uid, entry, force);
    EXPECT_EQ(system_lookups, 2) << uid;
  }
}

TEST(Passwd, GrowsItsBufferUpToTwoMebibytes) {
  PasswdEntry entry;
  size_of_a_record = (2 << 20) + 1;
  EXPECT_FALSE(GetPasswdEntry(0, entry, true));
  size_of_a_record = 1 << 20;
  EXPECT_TRUE(GetPasswdEntry(0, entry, true));
  size_of_a_record = 0;
}

}  // namespace
}  // namespace LinuxEx
