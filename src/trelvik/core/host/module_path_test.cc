#include "trelvik/core/host/module_path.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

#include "tests/support/command.h"
#include "tests/support/temp_dir.h"
#include "trelvik/core/text/utf8.h"

namespace Common {
namespace {

// The test starts a copy of its own program, in which it only prints.
TEST(ModulePath, IsAbsoluteAndMapsBytesBeyondAscii) {
  if (getenv("TRELVIK_TEST_PRINT_PATH") != nullptr) {
    std::cout << DoGetExeFullPath() << '|' << ConvertToUtf8(GetModulePath()) << '|';
    return;
  }
  const TestSupport::TempDir temp;
  const std::string folder = std::filesystem::canonical(temp.Path());
  std::filesystem::copy_file(TestSupport::ProgramPath("core_test"), folder + "/é");
  const auto result =
      TestSupport::RunCommand("cd " + TestSupport::ShellQuote(folder) +
                              " && TRELVIK_TEST_PRINT_PATH=1 ./é --gtest_filter='ModulePath.*'");
  EXPECT_THAT(result.output, testing::HasSubstr(folder + "/é|" + folder + "/\uF8C3\uF8A9|"));
}

}  // namespace
}  // namespace Common
