#include "trelvik/file/os_path.h"

#include <cstdlib>
#include <filesystem>

#include "tests/support/command.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/testing/local_files.h"

namespace {

std::string Query(uint32_t directory) try {
  return Common::ConvertToUtf8(
      FileUtils::QueryDirectoryFullPathByID(FileUtils::DirectoryIdentifier{directory}));
} catch (const Common::Error& error) {
  return testing::PrintToString(error.Code());
}

TEST(OsPath, Joins) {
  EXPECT_EQ(FileUtils::JoinPathOS(u"", u"b"), u"/b");
  EXPECT_EQ(FileUtils::JoinPath(u"/a"), u"/a");
  EXPECT_EQ(FileUtils::JoinPath(u"/a/", u"b", Common::String(u"c")), u"/a/b/c");
}

TEST(OsPath, FindsTheWellKnownDirectories) {
  setenv("HOME", "/home/zoë/", 1);
  unsetenv(kApplicationSupportVariable);
  const std::filesystem::path program = std::filesystem::canonical("/proc/self/exe");
  EXPECT_EQ(Query(0), program.parent_path());
  EXPECT_EQ(Query(1), (std::filesystem::current_path() / "").native());
  EXPECT_EQ(Query(2), "/tmp/");
  EXPECT_EQ(Query(3), "/Library/Application Support/");
  EXPECT_EQ(Query(4), "/Library/Application Support/Tarvion");
  EXPECT_EQ(Query(5), program.parent_path());
  EXPECT_EQ(Query(6), "/home/zoë/");
  EXPECT_EQ(Query(7), "/home/zoë/Tarvion");
  EXPECT_EQ(Query(8), "FileUtils::kUnknownDirectory");

  setenv("HOME", "relative", 1);
  EXPECT_EQ(Query(6), "kFileOpenError");
  setenv(kApplicationSupportVariable, "/elsewhere", 1);
  EXPECT_EQ(Query(4), "/elsewhere/Tarvion");
}

// The program's first error needs a text, and that is loaded through the file layer.
TEST(OsPath, AProgramInAFolderWithAnyNameFindsItselfAndItsTexts) {
  const TestSupport::TempDir temp;
  const std::string program = TestSupport::ShellQuote(TestSupport::ProgramPath("file_test"));
  const auto result = TestSupport::RunCommand(
      "cd " + TestSupport::ShellQuote(temp.Path()) + " && mkdir Ünï日本 && cp " + program + " " +
      program + ".dat Ünï日本 && Ünï日本/file_test --gtest_filter='*.FindsTheWell*:*.MapsErrno*'");
  EXPECT_EQ(result.status, 0) << result.output;
}

}  // namespace
