#include "trelvik/logging/host/enumerate_files.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <utime.h>

#include "tests/support/temp_dir.h"

namespace Logging {
namespace {

TEST(EnumerateFiles, FiltersAndTellsSizeAndTime) {
  const TestSupport::TempDir folder;
  for (const char* name : {"a.b.log", "a.log.1", "a.LOG", "alog", "b.log"}) {
    TestSupport::WriteFile(folder / name, "123");
  }
  ASSERT_EQ(mkdir((folder / "a.log").c_str(), 0700), 0);
  const utimbuf times{1, 2};
  ASSERT_EQ(utime((folder / "a.b.log").c_str(), &times), 0);

  std::vector<FoundFile> found;
  EnumerateFiles(folder.Path(), "a", "log", [&](const FoundFile& file) {
    found.push_back(file);
    return true;
  });
  EXPECT_THAT(found, testing::ElementsAre(testing::FieldsAre(folder / "a.b.log", "a.b.log", 3, 2)));

  int calls = 0;
  EnumerateFiles(folder.Path(), {}, {}, [&](const FoundFile&) { return ++calls < 2; });
  EXPECT_EQ(calls, 2);
}

}  // namespace
}  // namespace Logging
