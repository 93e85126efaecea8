#include "trelvik/config/registry/registry.h"

#include <gmock/gmock.h>
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "trelvik/config/registry/hives.h"
#include "trelvik/config/testing/registry_fixture.h"
#include "trelvik/file/os_files.h"

namespace Common {
namespace {

using namespace TestSupport;
using namespace std::string_view_literals;
using RegistryHives = RegistryFixture;

TEST_F(RegistryHives, TheEntryPointsFindAnAgentsAccount) {
  setenv(kApplicationSupportVariable, dir_.Path().c_str(), 1);
  std::filesystem::create_directories(dir_ / "Tarvion/Registry");
  WriteFile(dir_ / "Tarvion/Registry/Selvane.config",
            "<registry name='Selvane'><key name='Default'><value name='v' type='TString'/>"
            "<key name='zoe@example.com'/><key name='al@example.com'/></key></registry>");

  std::unique_ptr<RegKey::KeyIterator> accounts;
  constexpr RegRoot kMachine{0x80000002};
  ASSERT_FALSE(
      RegistryBeginEnumSubkeys(kMachine, u"SOFTWARE\\Tarvion\\Selvane\\Default", accounts));
  const Error error = RegistryBeginEnumSubkeys(kMachine, u"SOFTWARE\\Tarvion\\No\\Such", accounts);
  EXPECT_EQ(error.Code(), kRegSubkeyNotFound);
  EXPECT_EQ(error.Head()->GetWString("Key"), u"SOFTWARE\\Tarvion\\No\\Such");
  EXPECT_EQ(RegistryBeginEnumSubkeys(RegRoot{0x80000004}, u"x", accounts).Code(), kRegWrongRoot);
  EXPECT_EQ(NameOf(accounts->GetKey()), "zoe@example.com");
  unsetenv(kApplicationSupportVariable);
}

TEST_F(RegistryHives, EachKeepsItsFilesInItsFolder) {
  const std::tuple<RegRoot, StringView, const char*> cases[] = {
      {RegRoot::kLocalMachine, u"Software\\Tarvion\\X", "system/X.config"},
      {RegRoot::kLocalMachine, u"Software\\Policies\\Tarvion\\X", "system/Policies/X.config"},
      {RegRoot::kClassesRoot, u"X", "system/ClassesRoot/X.config"},
      {RegRoot::kUsers, u"X", "system/Users/X.config"},
      {RegRoot::kCurrentUser, u"X", "user/.hkcu_X.config"},
  };
  for (const auto& [root, path, file] : cases) {
    Create(Hive(root), path);
    EXPECT_THAT(ReadFile(dir_ / file),
                testing::EndsWith("<registry name=\"X\">\r\n</registry>\r\n"));
    EXPECT_EQ(NameOf(Open(Hive(root), path)), "X");
  }
  EXPECT_EQ(Dump(Hive(RegRoot::kLocalMachine)),
            "Software(Tarvion(X() ClassesRoot() Policies() Users()) Policies(Tarvion(X())))");
}

TEST_F(RegistryHives, TheUsersFolderLiesInTheHomeOfThePasswdEntry) {
  const passwd* user = getpwuid(getuid());
  if (user == nullptr) GTEST_SKIP() << "This user has no entry";
  EXPECT_EQ(std::filesystem::path(ConvertToUtf8(Registry::DefaultFolders().User)),
            user->pw_dir + std::string("/Library/Application Support/Tarvion/Registry"));
}

TEST_F(RegistryHives, AFolderThatCannotBeMadeIsAnError) {
  WriteFile(dir_ / "user", "in the way");
  EXPECT_THROW(Hive(RegRoot::kCurrentUser), Error);
}

TEST_F(RegistryHives, TheFixedKeysRefuseChangesAndStayUsable) {
  const Key machine = Hive(RegRoot::kLocalMachine);
  const Key app = Create(machine, u"Software\\Tarvion\\App");
  Key key;
  std::unique_ptr<RegValue> value;
  EXPECT_EQ(machine->CreateSubkey(u"Hardware", key).Code(), kRegNotSupported);
  EXPECT_EQ(machine->CreateValue(u"v", value).Code(), kRegNotSupported);
  EXPECT_EQ(Brand()->CreateValue(u"v", value).Code(), kRegNotSupported);
  EXPECT_EQ(machine->DeleteSubkey(u"Software").Code(), kRegNotSupported);
  EXPECT_NO_THROW(Set(app, u"still", u"alive"));
}

TEST_F(RegistryHives, OnlyInsideAFileMayANameHoldASlashOrAZero) {
  for (const StringView name : {u"../outside"sv, u"a\0b"sv}) {
    Key key;
    EXPECT_EQ(Brand()->CreateSubkey(name, key).Code(), kRegNotSupported);
    Create(App(), name);
    EXPECT_FALSE(App()->OpenSubkey(name, key));
  }
  EXPECT_THAT(Files(), testing::ElementsAre("App.config"));
  EXPECT_FALSE(std::filesystem::exists(dir_ / "outside.config"));
}

}  // namespace
}  // namespace Common
