#include "trelvik/config/testing/module_builder.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/command.h"
#include "tests/support/temp_dir.h"
#include "trelvik/config/resources/program_resources.h"

namespace TestSupport {

std::string PackModule(const ModuleFiles& files) {
  const TempDir dir;
  for (const auto& [name, content] : files) {
    const std::filesystem::path path = dir / ("files/" + name);
    std::filesystem::create_directories(path.parent_path());
    WriteFile(path, content);
  }
  EXPECT_EQ(RunCommand("cd " + ShellQuote(dir / "files") + " && zip -qr0 ../module.zip .").status,
            0);
  return ReadFile(dir / "module.zip");
}

std::string Damaged(std::string archive, const std::string& content) {
  archive.at(archive.find(content)) ^= 1;
  return archive;
}

std::string OwnMessageFile() {
  const std::vector<uint8_t> bytes = LoadResourceFromData("msp_trelvik_tool.msg");
  return {bytes.begin(), bytes.end()};
}

}  // namespace TestSupport
