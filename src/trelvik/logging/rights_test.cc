// Whoever may use a log may use the files that rotation and compression make, and nobody else.
#include <sys/fsuid.h>
#include <unistd.h>

#include <memory>

#include "tests/support/access_list.h"
#include "tests/support/command.h"
#include "trelvik/logging/log_scope/gz_compressor.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

constexpr uint32_t kSmall = 1;

struct Case {
  const char* Name;
  std::shared_ptr<ChannelConfig> Config;
  size_t Files;
};

class Rights : public LogFilesTest {
 protected:
  template <class Config>
  std::shared_ptr<ChannelConfig> InFile(const char* name) const {
    auto config = std::make_shared<Config>();
    config->File = folder_ / name;
    config->MaxSize = kSmall;
    return config;
  }
  std::shared_ptr<ChannelConfig> InScope(enum LogScopeConfig::Compression compression) const {
    return std::make_shared<LogScopeConfig>(Scope(compression, kSmall));
  }

  std::string Run(const std::string& command) const {
    return TestSupport::RunCommand("cd " + TestSupport::ShellQuote(folder_.Path()) + " && " +
                                   command)
        .output;
  }
};

TEST_F(Rights, StayWithALogThatIsRotatedOrCompressed) {
  const Case cases[] = {
      {"file", InFile<FileConfig>("log"), 2},
      {"a date in the name", InFile<FileConfig>("log-{date}"), 2},
      {"sharedfile", InFile<SharedFileConfig>("log"), 2},
      {"plain scope", InScope(LogScopeConfig::kPlain), 3},
      {"chain", InScope(LogScopeConfig::kChunkedGzip), 3},
      {"compressed later", InScope(LogScopeConfig::kCompressRotated), 3},
  };
  const std::string owner = geteuid() == 0 ? "chown 65533:4 * && " : "";
  for (const std::string& rights : {std::string("true"), TestSupport::SetList("access", "*")}) {
    for (const auto& [name, config, files] : cases) {
      Tune(*config);
      if (Files().empty()) WriteAndFlush("");  // A shared file is made with the first line.
      ASSERT_EQ(Shell(owner + rights + " && chmod 640 *"), 0);
      const std::string list = "getfattr -m - -d -e hex --absolute-names \"$file\" | tail -n +2";
      const std::string all = "for file in *; do stat -c '%u %g %a' \"$file\"; " + list + "; done";
      const std::string expected = Run(all);
      EXPECT_TRUE(Eventually([&] {
        WriteAndFlush("line");
        return Files().size() >= files;
      }));
      Stop();
      GzCompressor::WaitFor(folder_ / "t.1.log.gz");
      std::string found = Run(all);
      for (size_t file = 0; file < Files().size(); ++file) {
        EXPECT_TRUE(found.starts_with(expected)) << name << '\n'
                                                 << found << "in place of\n"
                                                 << expected;
        found.erase(0, expected.size());
      }
      ASSERT_EQ(Shell("rm *"), 0);
    }
  }
}

TEST_F(Rights, StayWhereTheHostRefusesASecondName) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  ASSERT_EQ(Shell("chmod 777 . && touch log && chmod 600 log"), 0);
  Tune(*InFile<FileConfig>("log"));
  setfsuid(65534);  // Not for a file that he may not read (fs.protected_hardlinks).
  Write("line");
  setfsuid(0);
  EXPECT_EQ(Run("stat -c '%n %u %a' *"), "log 65534 600\nlog.bak 0 600\n");
}

TEST_F(Rights, AGroupsSharedFileTakesTheLinesOfAllMembers) {
  if (geteuid() != 0) GTEST_SKIP() << "needs two other users";
  ASSERT_EQ(Shell("chgrp 4 . && chmod 2770 . && touch shared.log && chmod 660 shared.log"), 0);
  // The members may not be let into the build folder.
  ASSERT_EQ(
      Shell("umask 022; mkdir bin && cp \"$WRITER\" \"${WRITER%bin/*}lib/libplinth.so.1\" bin"), 0);
  for (const char* member : {"65532", "65533", "65532"}) {
    const std::string id = member;
    ASSERT_EQ(Shell("umask 022; LD_LIBRARY_PATH=bin setpriv --reuid=" + id + " --regid=" + id +
                    " --groups=4 bin/logging_writer shared " + id + " 10 50"),
              0);
    EXPECT_THAT(Read("shared.log.bak") + Read("shared.log"), testing::HasSubstr(id + " 9\n"));
  }
}

}  // namespace
}  // namespace Logging::Testing
