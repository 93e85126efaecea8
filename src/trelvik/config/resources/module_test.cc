#include "trelvik/config/resources/module.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "tests/support/other_user.h"
#include "tests/support/temp_dir.h"
#include "trelvik/config/resources/string_resources.h"
#include "trelvik/config/testing/module_builder.h"
#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file_error.h"

namespace ResourceApi {
namespace {

using namespace TestSupport;

class ResourceModule : public testing::Test {
 protected:
  ModulePtr Open(const std::string& archive) {
    WriteFile(dir_ / "tool.dat", archive);
    return OpenModule(dir_ / "tool");
  }

  static std::string Text(const std::vector<uint8_t>& bytes) {
    return {bytes.begin(), bytes.end()};
  }

  TempDir dir_;
};

TEST_F(ResourceModule, IsNamedAfterItsProgram) {
  EXPECT_EQ(ModuleLocations("/x/tool.exe").front(), "/x/tool.dat");
  EXPECT_EQ(ModuleLocations("dir.old/tool").front(), "dir.old/tool.dat");
  EXPECT_EQ(ModuleLocations(".tool").front(), ".tool.dat");
  EXPECT_EQ(Open(std::string(100, 'x')), nullptr);
}

TEST_F(ResourceModule, NobodySlipsOneInWhileItIsOpened) {
  chmod(dir_.Path().c_str(), 01777);
  const std::string theirs = dir_ / "theirs", wanted = dir_ / "tool.dat";
  WriteFile(theirs, PackModule({{"file", "evil"}}));
  chmod(theirs.c_str(), 0644);
  if (chown(theirs.c_str(), OtherUser::kId, -1) != 0) GTEST_SKIP() << "needs a second user";
  const OtherUser other([&] {
    if (link(theirs.c_str(), wanted.c_str()) != 0 || unlink(wanted.c_str()) != 0) _exit(1);
  });
  for (int opening = 0; opening < 10'000; ++opening) {
    ASSERT_EQ(OpenModule(dir_ / "tool"), nullptr);
  }
}

TEST_F(ResourceModule, LoadsWholeFilesByLocale) {
  const std::string large(200'000, 'x');
  const ModulePtr module =
      Open(PackModule({{"a", "plain"}, {"de/a", "deutsch"}, {"large", large}}));
  EXPECT_EQ(Text(LoadFile(module.get(), "a", "en")), "plain");
  EXPECT_EQ(Text(LoadFile(module.get(), "a", "de")), "deutsch");
  EXPECT_EQ(Text(LoadFile(module.get(), "large")), large);
  EXPECT_EQ(OpenFile(module.get(), "a", "fr"), nullptr);
  EXPECT_EQ(OpenFile(module.get(), "a", ""), nullptr);
  EXPECT_TRUE(LoadFile(module.get(), "missing").empty());
  EXPECT_TRUE(LoadFile(nullptr, "a").empty());
}

TEST_F(ResourceModule, AFileKeepsItsErrorUntilItIsTaken) {
  const FilePtr file = OpenFile(Open(PackModule({{"a", "plain"}})).get(), "a");
  uint64_t size = 0;
  EXPECT_FALSE(RewindFile(file.get()));
  EXPECT_FALSE(GetFileSize(file.get(), size));
  EXPECT_EQ(Common::Error::Deserialize(GetFileError(file.get())).Code(), kFileUnsupported);
  EXPECT_TRUE(GetFileSize(file.get(), size));
  EXPECT_EQ(size, 5);
}

TEST_F(ResourceModule, ServesStringsUpToAFlaw) {
  const ModulePtr module = Open(PackModule(
      {{"s.xml", "<r><other name='a'>no</other><string name='a'> x  y </string><string"}}));
  const XmlPtr xml = OpenXml(module.get(), "s.xml");
  EXPECT_EQ(Common::ViewOrEmpty(GetXmlString(xml.get(), "a")), u"x y");
  EXPECT_EQ(GetXmlString(xml.get(), "a"), GetXmlString(xml.get(), "a"));

  Common::Testing::AssertionWatcher assertions;
  EXPECT_EQ(GetXmlString(xml.get(), "b"), nullptr);
  EXPECT_EQ(assertions.Take().size(), 1);
  EXPECT_EQ(OpenXml(module.get(), "missing.xml"), nullptr);
}

TEST_F(ResourceModule, RefusesAFileWithAWrongChecksum) {
  // The reader stops at the damaged end tag, long before the end of the file.
  const std::string text = "<r><string name='a'>x</string>" + std::string(100'000, ' ') + "</r>";
  const ModulePtr module = Open(Damaged(PackModule({{"s.xml", text}}), "/string>"));
  EXPECT_NE(OpenFile(module.get(), "s.xml"), nullptr);
  EXPECT_TRUE(LoadFile(module.get(), "s.xml").empty());
  EXPECT_EQ(OpenXml(module.get(), "s.xml"), nullptr);
}

}  // namespace
}  // namespace ResourceApi
