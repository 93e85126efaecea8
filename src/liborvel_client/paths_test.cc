#include "liborvel_client/paths.h"

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/testing/identities.h"
#include "liborvel_client/v1/names.h"

namespace {

enum kind { kOrdinary, kWeb, kOldWeb, kZeph, kToken };

void make(kind account, test_client& client) {
  if (account == kToken) return orvel_client_set_jwt(client, "token");
  ASSERT_EQ(client.load(test_identity(account == kOrdinary ? "1#a" : "Web access client")), 0);
  client->zeph_peer = account == kZeph;
  client->caps.dirlistex = account == kWeb;
}

CO_TEST(Paths, OfFilesBecomeTheGatewaysNames) {
  const struct {
    kind account;
    const char* path;
    const char* suffix_and_name;
  } kCases[] = {
      {kOrdinary, "/dir/f\tile", "dir|f\tile"},
      {kOrdinary, "/file"},
      {kOrdinary, "/a/b/c"},
      {kOrdinary, "/../f"},
      {kOrdinary, "/a/"},
      {kOrdinary, "/a/b::c"},
      {kOrdinary, "/a/b\x01"},
      {kOrdinary, "a/b"},
      {kOrdinary, ""},
      {kWeb, "/12/x/y", "|12::x::y"},
      {kWeb, "/a/b"},
      {kOldWeb, "/012/x/y", "|012::y::x"},
      {kOldWeb, "/0/x/y", "|0::x::y"},
      {kOldWeb, "/ab/x/y", "|ab::x::y"},
      {kZeph, "/12/x/y/z", "|12::x::y::z"},
      {kZeph, "/a"},
      {kToken, "/a/b/c/d", "|/a/b/c/d"},
      {kToken, "/a//b"},
      {kToken, "/a\\b"},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.path);
    test_client client;
    make(each.account, client);
    EXPECT_EQ(orvel_file_path_is_valid(client, each.path), each.suffix_and_name != nullptr);
    v1_file_name name;
    if (orvel_split_path(*client, each.path, name) != 0) continue;
    EXPECT_STREQ((name.suffix + "|" + name.name).c_str(), each.suffix_and_name);
  }
}

CO_TEST(Paths, OfDirectoriesAreAsDeepAsTheAccount) {
  const struct {
    kind account;
    const char* path;
    bool valid;
  } kCases[] = {
      {kOrdinary, "/", true},   {kOrdinary, "/a", true}, {kOrdinary, "/a/b"},
      {kOrdinary, "a"},         {kWeb, "/a/b", true},    {kWeb, "/a/b/c"},
      {kToken, "/a/b/c", true}, {kToken, "/a/./b"},      {kToken, "/.."},
  };
  for (const auto& each : kCases) {
    test_client client;
    make(each.account, client);
    EXPECT_EQ(orvel_dir_path_is_valid(client, each.path), each.valid) << each.path;
  }
}

TEST(Paths, ListedNamesSplitAtTheFirstSeparator) {
  for (const char* name : {"a", "::a", "a::"})
    EXPECT_FALSE(split_orvel_name(v1_naming_scheme::kDirectoryFirst, name)) << name;
  EXPECT_EQ(split_orvel_name(v1_naming_scheme::kDirectoryFirst, "a::b::c").value().name, "b::c");
  EXPECT_EQ(split_orvel_name(v1_naming_scheme::kFileFirst, "a::b::c").value().name, "a");
}

}  // namespace
