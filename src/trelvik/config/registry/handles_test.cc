#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "trelvik/config/testing/registry_fixture.h"
#include "trelvik/core/text/numbers.h"

namespace Common {
namespace {

using namespace TestSupport;
using RegistryKeys = RegistryFixture;

TEST_F(RegistryKeys, NamesMatchInAnyCaseAndKeepTheirOwn) {
  const Key brand = Brand();
  const Key first = Create(brand, u"App\\Straße\\Deep\\");
  const Key second = Create(brand, u"APP\\STRASSE\\deep");
  Set(first, u"Name", u"1");
  Set(second, u"NAME", u"2");
  Create(second, u"name");
  EXPECT_EQ(NameOf(Open(brand, u"app\\strasse")), "Straße");
  EXPECT_EQ(Dump(brand), "App(Straße(Deep(Name=2 name())))");
}

TEST_F(RegistryKeys, ValuesOfEveryKindSurviveTheFile) {
  const RegValueData values[] = {
      u" two\r\n\"lines\" ", std::vector<String>{u"a", u" b"}, uint32_t{0},
      uint64_t{0},  // differs from the one before in its type alone
      uint64_t{1} << 40,     std::vector<uint8_t>(),           TypedBinaryValue{1, {0, 255}}};
  for (const RegValueData& data : values) {
    Set(App(), u"v", data);
    std::unique_ptr<RegValue> existing;
    ASSERT_FALSE(App()->CreateValue(u"V", existing));
    EXPECT_EQ(Get(App(), u"v"), data);
  }
}

TEST_F(RegistryKeys, ValuesAreNotReachedThroughPaths) {
  const Key app = App();
  Set(Create(app, u"a"), u"b", u"below");
  std::unique_ptr<RegValue> value;
  ASSERT_FALSE(app->CreateValue(u"a\\b", value));
  const Error error = app->OpenValue(u"a\\b", value);
  EXPECT_EQ(error.Code(), kRegValueNotFound);
  EXPECT_EQ(error.Head()->GetWString("Value"), u"a\\b");
  EXPECT_EQ(NameOf(value), "a\\b");
  EXPECT_EQ(Dump(app), "a\\b= a(b=below)");
}

TEST_F(RegistryKeys, ADeletionReachesEveryHandleBelowIt) {
  for (const auto& [path, left] : {std::pair(u"App\\a", "App()"), {u"App", ""}}) {
    const Key brand = Brand();
    const Key below = Create(brand, u"App\\a\\b");
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(below->CreateValue(u"v", value));
    const auto values = below->GetValues();
    ASSERT_FALSE(brand->DeleteSubkeyForced(path, 7));

    RegValueData data;
    Key key;
    EXPECT_EQ(value->GetValue(data).Code(), kRegFailedToReadValue);
    EXPECT_EQ(value->SetValue(data).Code(), kRegFailedToReadValue);
    EXPECT_EQ(below->CreateSubkey(u"c", key).Code(), kRegAccessToDeletedItem);
    EXPECT_EQ(below->DeleteValue(u"v").Code(), kRegValueNotFound);
    EXPECT_EQ(below->GetSubkeys(), nullptr);
    values->Next();
    EXPECT_FALSE(values->Valid() || values->GetValue());
    EXPECT_EQ(NameOf(below) + NameOf(value), "bv");
    EXPECT_EQ(Dump(brand), left);
  }
  EXPECT_THAT(Files(), testing::IsEmpty());
}

TEST_F(RegistryKeys, ADeletedKeyCanBeMadeAnewBesideItsOldHandle) {
  const Key brand = Brand();
  Key old = Create(brand, u"App");
  Set(old, u"old", u"1");
  ASSERT_FALSE(brand->DeleteSubkey(u"App"));
  Set(Create(brand, u"App"), u"new", u"2");
  old.reset();
  EXPECT_EQ(Dump(App()), "new=2");
}

TEST_F(RegistryKeys, ARefusedDeletionDeletesNothing) {
  std::filesystem::create_directory(PathOf("Folder"));
  const Key brand = Brand();
  const Key folder = Open(brand, u"Folder");
  EXPECT_TRUE(brand->DeleteSubkey(u"Folder"));
  EXPECT_NE(folder->GetSubkeys(), nullptr);
}

TEST_F(RegistryKeys, IteratorsSurviveChangesBesideThem) {
  for (const Key& parent : {Hive(RegRoot::kUsers), App()}) {
    for (const auto name : {u"a", u"b", u"c", u"d", u"e"}) Create(parent, name);
    const auto keys = parent->GetSubkeys();
    keys->Next();
    for (const auto name : {u"a", u"b", u"d"}) ASSERT_FALSE(parent->DeleteSubkey(name));
    for (int i = 0; i < 20; ++i) Create(parent, u"new" + ToString(i));

    EXPECT_EQ(keys->GetKey(), nullptr);
    keys->Next();
    EXPECT_EQ(NameOf(keys->GetKey()), "c");
    keys->Next();
    EXPECT_EQ(NameOf(keys->GetKey()), "e");
  }
}

TEST_F(RegistryKeys, NothingIsCreatedDeeperThanAFileCanHold) {
  String path = u"k";
  for (int depth = 2; depth < 1000; ++depth) path += u"\\k";
  Key too_deep;
  EXPECT_EQ(Create(App(), path)->CreateSubkey(u"k", too_deep).Code(), kRegNotSupported);
  EXPECT_EQ(NameOf(Open(App(), path)), "k");
}

TEST_F(RegistryKeys, ThreadsShareOneRegistry) {
  constexpr uint32_t kThreads = 4, kRounds = 40;
  const Key brand = Brand();
  std::vector<std::jthread> threads;
  for (uint32_t thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (uint32_t round = 0; round < kRounds; ++round) {
        // Whichever thread lets go of the file last, its next user must find this value.
        Set(Create(brand, u"App\\Kept"), ToString(thread), round);
        EXPECT_EQ(Get(Open(brand, u"App\\Kept"), ToString(thread)), RegValueData(round));

        Key doomed;
        std::unique_ptr<RegValue> value;
        ASSERT_FALSE(brand->CreateSubkey(u"App\\Doomed\\Below", doomed));
        if (!doomed->CreateValue(u"v", value)) value->SetValue(round);
        brand->DeleteSubkey(u"App\\Doomed");
      }
    });
  }
  threads.clear();
  EXPECT_EQ(Get(Open(App(), u"Kept"), u"0"), RegValueData(kRounds - 1));
}

}  // namespace
}  // namespace Common
