#include "trelvik/config/resources/program_resources.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "tests/support/command.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_dir.h"
#include "trelvik/config/resources/temporary_directory.h"
#include "trelvik/config/testing/module_builder.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_error.h"

namespace {

namespace fs = std::filesystem;
using namespace TestSupport;
using testing::HasSubstr;
using testing::MatchesRegex;

const std::string kGuid = "[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}";

TEST(ProgramResources, ServeStringsAndStreams) {
  EXPECT_EQ(Common::ViewOrEmpty(LoadStringResource("product")), u"Tarvion Selvane");
  EXPECT_EQ(ZipDataFileOpen(u"missing"), nullptr);

  const std::unique_ptr<si_file> file = ZipDataFileOpen(u"resource.xml");
  EXPECT_EQ(file->Size(), LoadResourceFromData("resource.xml").size());
  char start[6] = {};
  file->Read(start, 5);
  EXPECT_STREQ(start, "<?xml");

  file->Rewind();
  size_t done = 1;
  file->Read(start, 5, done);
  EXPECT_EQ(done, 0);
  EXPECT_EQ(file->last_error.Code(), kFileUnsupported);
}

TEST(TemporaryDirectory, IsUniqueAndEndsWithAllItHolds) {
  const TempDir dir;
  const Common::String parent = Common::ConvertFromUtf8(dir / "new/parent");
  {
    const EnterpriseInstaller::TemporaryDirectory first(parent), second(parent);
    const std::string path = Common::ConvertToUtf8(first.GetPath());
    EXPECT_THAT(path, MatchesRegex(".*/new/parent/" + kGuid + "/"));
    EXPECT_NE(first.GetPath(), second.GetPath());
    fs::create_directory(path + "inner");
    WriteFile(path + "inner/file", "x");
  }
  EXPECT_TRUE(fs::is_empty(dir / "new/parent"));

  WriteFile(dir / "file", "");
  EXPECT_THROW(EnterpriseInstaller::TemporaryDirectory(Common::ConvertFromUtf8(dir / "file")),
               Common::Error);
}

TEST(TemporaryResources, AFullDiskIsNamed) {
  EnterpriseInstaller::TemporaryResources folder;
  Common::Error error;
  try {
    const FullDisk full(0);
    folder.Extract(u"resource.xml");
  } catch (const Common::Error& thrown) {
    error = thrown;
  }
  ASSERT_EQ(error.Code(), kFileDiskFull);
  EXPECT_EQ(error.Head()->GetAString("path"),
            Common::ConvertToUtf8(folder.GetPath()) + "resource.xml");
}

// A fresh process of a program that lies in a folder with a name beyond ASCII.
class InstalledProgram : public testing::Test {
 protected:
  InstalledProgram() {
    fs::create_directories(prefix_ + "/bin");
    fs::create_directories(prefix_ + "/share/probe");
    fs::copy_file(ProgramPath("resource_probe"), program_);
  }

  static std::string Module(ModuleFiles files = {}) {
    files.emplace("msp_trelvik_tool.msg", OwnMessageFile());
    return PackModule(files);
  }

  // Gives the program its module as a part of its own file.
  void Append(const std::string& module) const {
    fs::remove(program_);  // One that has just run may still count as busy.
    WriteFile(program_, ReadFile(ProgramPath("resource_probe")) + module);
    fs::permissions(program_, fs::perms::owner_all);
  }

  CommandResult Run(const std::string& command, const std::string& languages = "en") const {
    return RunCommand("ulimit -c 0; TARVION_LANGUAGE_LIST=" + ShellQuote(languages) + " exec " +
                      ShellQuote(program_) + ' ' + command + " 2>&1");
  }

  TempDir dir_;
  const std::string prefix_ = dir_ / "Prüfung 中";
  const std::string program_ = prefix_ + "/bin/probe";
  const std::string beside_ = program_ + ".dat";
  const std::string shared_ = prefix_ + "/share/probe/probe.dat";
};

TEST_F(InstalledProgram, FindsItsTextsFromInsideTheFirstFileOperation) {
  std::string expected;
  for (int thread = 0; thread < 8; ++thread) expected += "The file does not exist.\n";
  for (const std::string& place : {beside_, shared_}) {
    WriteFile(place, Module());
    EXPECT_EQ(Run("text", "de;fr").output, expected) << place;
    fs::remove(place);
  }
  Append(Module());
  EXPECT_EQ(Run("text").output, expected);
}

TEST_F(InstalledProgram, ReadsAModuleThatSomebodyKeepsLocked) {
  WriteFile(beside_, Module());
  const int reader = open(beside_.c_str(), O_RDONLY | O_CLOEXEC);
  ASSERT_EQ(flock(reader, LOCK_EX), 0);
  EXPECT_THAT(Run("text").output, testing::StartsWith("The file does not exist.\n"));
  close(reader);
}

TEST_F(InstalledProgram, PassesOverAModuleThatAnotherUserMayHaveLaidForIt) {
  Append(Module({{"cert_bundle.pem", "ours"}}));
  WriteFile(beside_, Module({{"cert_bundle.pem", "beside"}}));
  const std::string folder = prefix_ + "/bin";
  for (const mode_t mode : {01777, 0755}) {
    ASSERT_EQ(chmod(folder.c_str(), mode), 0);
    EXPECT_THAT(Run("bundle").output, HasSubstr("=beside\n")) << mode;
  }
  if (chown(beside_.c_str(), 65533, -1) != 0) GTEST_SKIP() << "needs a second user";
  EXPECT_THAT(Run("bundle").output, HasSubstr("=beside\n")) << "as in many containers";
  ASSERT_EQ(chmod(folder.c_str(), 01777), 0);
  EXPECT_THAT(Run("bundle").output, HasSubstr("=ours\n"));

  fs::remove(program_);
  fs::copy_file(ProgramPath("resource_probe"), program_);
  EXPECT_THAT(Run("text").output, HasSubstr("probe.dat (another user may have written it)\n"));
}

TEST_F(InstalledProgram, SaysWhereItLookedBeforeItGivesUp) {
  const std::string modules[] = {"", PackModule({{"other", "x"}}),
                                 Module({{"msp_trelvik_tool.msg", "too short"}}),
                                 Damaged(Module(), std::string("T\0a\0r\0v", 7))};
  for (const std::string& module : modules) {
    if (!module.empty()) WriteFile(beside_, module);
    const CommandResult run = Run("text");
    EXPECT_EQ(run.status, 128 + SIGABRT);
    EXPECT_THAT(run.output, HasSubstr("Prüfung 中/bin/probe.dat\n"));
    EXPECT_THAT(run.output, HasSubstr("Prüfung 中/share/probe/probe.dat\n"));
  }
}

TEST_F(InstalledProgram, ExtractsTheBundleOfItsLanguageForTheLengthOfItsRun) {
  WriteFile(beside_, Module({{"cert_bundle.pem", "plain"}, {"zh/cert_bundle.pem", "chinese"}}));
  for (const auto& [languages, content] :
       {std::pair("fr;zh-HK;en", "chinese"), {"en;zh", "plain"}}) {
    const std::string output = Run("bundle", languages).output;
    EXPECT_THAT(output, MatchesRegex("/tmp/" + kGuid +
                                     "/cert_bundle.pem\ncert_bundle.pem=" + content + "\n"));
    EXPECT_FALSE(fs::exists(output.substr(0, output.rfind('/'))));
  }
}

TEST_F(InstalledProgram, RefusesAMissingOrDamagedBundleAndLeavesNothing) {
  WriteFile(beside_, Module());
  EXPECT_EQ(Run("bundle").output, "EnterpriseInstaller::kInternalError");

  // The temporary folder is everybody's, so a copy is told by its content.
  const std::string bundle = "first byte damaged, copied for " + dir_.Path();
  WriteFile(beside_, Damaged(Module({{"cert_bundle.pem", bundle}}), bundle));
  EXPECT_EQ(Run("bundle").output, "kFileCorrupted");
  EXPECT_EQ(RunCommand("grep -lsF " + ShellQuote(dir_.Path()) + " /tmp/*/cert_bundle.pem").output,
            "");
}

TEST_F(InstalledProgram, ExtractsTheCertificatesThatItsStringsName) {
  const auto install = [&](const std::string& count) {
    const std::string strings = "<r><string name='number_of_certificates'>" + count +
                                "</string><string name='certificate_1_name'>a.crt</string></r>";
    WriteFile(beside_, Module({{"resource.xml", strings}, {"a.crt", "A"}}));
  };
  install("1");
  EXPECT_THAT(Run("separate").output, MatchesRegex("/tmp/" + kGuid + "/\na.crt=A\n"));
  install("none");
  EXPECT_THAT(Run("separate").output, MatchesRegex("/tmp/" + kGuid + "/\n"));
  install("2");
  EXPECT_THAT(Run("separate").output, testing::EndsWith("EnterpriseInstaller::kInternalError"));
}

}  // namespace
