#include "libkiv_io/format.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Account = StorageTest;
IN_BOTH_VERSIONS(AccountInBoth, StorageTest);

TEST_F(Account, ListsTheSameOnEveryKindOfGateway) {
  const struct {
    const char* gateway;
    const char* common_name;
  } kCases[] = {
      {"", "1#alice"},
      {R"("flat_listing": true)", "1#alice"},
      {R"("capabilities": {"dirlistex": false})", "1#alice"},
      {R"("capabilities": {"dirlistex": false})", "legacy"},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(testing::Message() << each.gateway << each.common_name);
    StartWithFiles(each.gateway, each.common_name);
    EXPECT_THAT(List("/"), ElementsAre("1", "2"));
    EXPECT_THAT(List("/1"), ElementsAre("a", "b"));
    EXPECT_THAT(List("/missing"), IsEmpty());

    orvel_dirlist list;
    ASSERT_EQ(remote_orvel_dirlist_start(client_, "/", 0, &list), 2);
    EXPECT_EQ(list.info.type, orvel_file_type::kDirectory);
    ASSERT_EQ(remote_orvel_dirlist_2ndlevel_start(client_, "2", 0, &list), 1);
    EXPECT_EQ(list.info.type, orvel_file_type::kRegular);
    EXPECT_EQ(remote_orvel_dirlist_iter_get_size(&list), 3);
    EXPECT_NEAR(remote_orvel_dirlist_iter_get_mtime(&list) / 1e9, time(nullptr), 600);
    EXPECT_EQ(remote_orvel_dirlist_next(&list), 0);
    remote_orvel_dirlist_release(&list);
  }
}

TEST_P(AccountInBoth, AWebClientSeesAccountsTheirDirectoriesAndTheirFiles) {
  StartWithFiles();
  NewClient({.certificate = R"({"common_name": "Web access client"})"});
  EXPECT_THAT(List("/"), testing::Contains("1#alice"));
  EXPECT_THAT(List("/1#alice"), ElementsAre("1", "2"));
  EXPECT_THAT(List("/1#alice/1"), ElementsAre("a", "b"));
  EXPECT_THAT(
      List("/1#alice/1/a"),
      ElementsAre(Failure(version_ == kOrvelProtoV1 ? -KIV_ERR_INVALID : -KIV_ERR_INVALID_PARAMS)));

  orvel_file* file = nullptr;
  ASSERT_EQ(In([&] { return orvel_pull_source_file_open(client_, &file, "1#alice", "/2/c"); }), 0);
  EXPECT_EQ(Read(file, 0, 10), "CCC");
  EXPECT_EQ(Close(file), 0);
}

TEST_P(AccountInBoth, EachKindOfListingStartsWhereItsNameSays) {
  StartWithFiles();
  orvel_dirlist list;
  const auto names = [&](int more) {
    Names found;
    for (; more > 0; more = remote_orvel_dirlist_next(&list))
      found.emplace_back(remote_orvel_dirlist_iter_get_name(&list));
    remote_orvel_dirlist_release(&list);
    return more < 0 ? Names{Failure(more)} : found;
  };
  EXPECT_THAT(names(remote_orvel_dirlist_1stlevel_start(client_, 0, &list)),
              testing::UnorderedElementsAre("1", "2"));
  const char* prefix = version_ == kOrvelProtoV1 ? "2::" : "/2";
  EXPECT_THAT(names(In([&] { return orvel_dirlist_ll_start(client_, prefix, 0, &list); })),
              ElementsAre(testing::EndsWith("c")));
  NewClient({.certificate = R"({"common_name": "Web access client"})"});
  EXPECT_THAT(names(remote_orvel_dirlist_web_start(client_, "/1#alice/2", 0, &list)),
              ElementsAre("c"));
  EXPECT_THAT(names(remote_orvel_dirlist_web_start(client_, "/a/b/c", 0, &list)),
              ElementsAre(testing::StartsWith("failure")));
}

TEST_F(Account, ADamagedListingIsAnErrorAndABrokenOneIsFetchedAgain) {
  StartWithFiles();
  ASSERT_EQ(Connect(), 0);
  service_->SetFaults(R"([{"request": "dirlist", "nth": 1, "after_bytes": 50}])");
  EXPECT_THAT(List("/1"), ElementsAre("a", "b"));
  service_->SetFaults(R"([{"request": "dirlist", "answer": {"invoke_id": 0}}])");
  EXPECT_THAT(List("/1"), ElementsAre(Failure(-KIV_ERR_PROTOCOL)));
  EXPECT_THAT(List("1"), ElementsAre(Failure(-KIV_ERR_INVALID_PARAMS)));
}

TEST_P(AccountInBoth, AListingThatNeverEndsIsAnError) {
  Start(R"({"faults": [{"request": "dirlist", "endless": true}]})");
  const int result = In([&] {
    orvel_dirlist list;
    int more = orvel_dirlist_start(client_, "/1", 0, &list);
    while (more > 0) more = orvel_dirlist_next(&list);
    return more;
  });
  EXPECT_EQ(result, -KIV_ERR_PROTOCOL);
  EXPECT_THAT(ClientLog(), testing::HasSubstr("the listing is too long"));
}

TEST_P(AccountInBoth, TellsItsSpaceAndAboutItsFiles) {
  StartWithFiles();
  orvel_space_usage usage;
  ASSERT_EQ(remote_orvel_get_space_usage(client_, &usage), 0);
  EXPECT_EQ(usage.data_hard_limit, 2048 * kMiB);
  EXPECT_EQ(usage.data_soft_limit, 1024 * kMiB);
  EXPECT_EQ(usage.data_current, 6);

  uint64_t used = 0;
  const char* home = version_ == kOrvelProtoV1 ? "/" : "/1#alice";
  EXPECT_EQ(In([&] { return orvel_get_space_usage_in_dir(client_, home, &used); }), 0);
  EXPECT_EQ(used, 6);

  orvel_file_info info;
  EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, "/1/b", &info); }), 0);
  EXPECT_EQ(info.size, 2);
  EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, "/1/x", &info); }),
            -KIV_ERR_NOT_FOUND);
  service_->SetFaults(version_ == kOrvelProtoV1
                          ? R"([{"request": "stat", "answer": {"type": 3, "mtime_us": 5}}])"
                          : R"([{"request": "stat", "answer": {"flags": 8, "mtime_ns": 5000}}])");
  EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, "/1/b", &info); }), 0);
  EXPECT_TRUE(info.deleted && info.type == orvel_file_type::kRegular && info.mtime_ns == 5000);

  NewClient({.token = service_->Account("token")});
  EXPECT_EQ(remote_orvel_get_space_usage(client_, &usage), -KIV_ERR_INVALID_PARAMS);
}

TEST_F(Account, TakesAStateOfUpToOneMebibyte) {
  StartWithFiles();
  std::string state;
  for (const size_t size : {kMiB, kMiB + 1}) {
    Json::Value arguments = TestSupport::ParseJson(R"({"faults": [{"request": "file_state"}]})");
    arguments["faults"][0]["answer"]["state"] = std::string(size, 's');
    service_->Call("set_faults", arguments);
    EXPECT_EQ(In([&] { return orvel_file_get_state(client_, "/1/a", &state); }),
              size == kMiB ? 0 : -KIV_ERR_PROTOCOL);
    EXPECT_EQ(state.size(), kMiB);
  }
}

TEST_F(Account, AMissingFileCountsAsDeletedOnlyAfterAnUnansweredAttempt) {
  StartWithFiles();
  EXPECT_EQ(Delete("/1/a"), 0);
  service_->Tell("drop_connections");  // One that was closed while idle makes no such attempt.
  EXPECT_EQ(Delete("/1/a"), -KIV_ERR_NOT_FOUND);
  service_->SetFaults(R"([{"request": "unlink", "nth": 1, "code": "0x00980074"}])");
  EXPECT_EQ(Delete("/1/a"), -KIV_ERR_NOT_FOUND);
  service_->SetFaults(R"([{"request": "unlink", "nth": 1, "after_bytes": 0}])");
  EXPECT_EQ(Delete("/1/b"), 0);
  EXPECT_THAT(List("/1"), IsEmpty());
}

TEST_P(AccountInBoth, APlainThreadOpensReadsAndDeletes) {
  StartWithFiles();
  orvel_file* file = nullptr;
  char text[4] = "";
  ASSERT_EQ(remote_orvel_file_open(client_, &file, "/2/c", kOrvelOpenRead), 0);
  EXPECT_EQ(remote_orvel_file_pread(file, 1, 3, text), 2);
  EXPECT_STREQ(text, "CC");
  EXPECT_EQ(remote_orvel_file_close(file), 0);
  EXPECT_EQ(remote_orvel_file_close(nullptr), 0);

  orvel_dirlist list;
  ASSERT_GT(remote_orvel_dirlist_start(client_, "/2", kOrvelDirlistWithInfo, &list), 0);
  orvel_file_info info;
  EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, "/2/c", &info); }), 0);
  EXPECT_EQ(remote_orvel_dirlist_iter_get_ondisk_size(&list), info.ondisk_size);
  remote_orvel_dirlist_release(&list);
  EXPECT_EQ(remote_orvel_file_delete(client_, "/2/c"), 0);
  EXPECT_EQ(TryOpen("/2/c", kOrvelOpenRead), -KIV_ERR_NOT_FOUND);
}

TEST_P(AccountInBoth, TheLogTellsOfDeletingAFileThatTheClientHoldsOpen) {
  StartWithFiles();
  orvel_file* first = Open("/1/a", kOrvelOpenRead);
  Open("/1/a", kOrvelOpenRead);
  ASSERT_EQ(Close(first), 0);
  ASSERT_EQ(Close(Open("/1/b", kOrvelOpenRead)), 0);
  EXPECT_EQ(Delete("/1/b"), 0);
  In([&] { return orvel_file_delete(client_, "/1/a"); }, /*deadline_ms=*/100);
  EXPECT_THAT(ClientLog(), testing::HasSubstr("'/1/a', which this client holds open"));
  EXPECT_THAT(ClientLog(), testing::Not(testing::HasSubstr("'/1/b', which")));
}

TEST_P(AccountInBoth, ARenameThatDidNothingIsNoSuccess) {
  StartWithFiles();
  ASSERT_EQ(Connect(), 0);
  service_->SetFaults(kiv_format(R"([{"request": "rename", "nth": 1, "do": "%s"}])",
                                 version_ == kOrvelProtoV1 ? "drop" : "forget"));
  EXPECT_EQ(Rename("/1/missing", "/1/b"), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(Stored("/1/b"), "BB");
}

TEST_P(AccountInBoth, AListingHasNoNamesThatLeadOutOfAFolder) {
  StartWithFiles(R"("page_entries": 1)");
  orvel_dirlist list;
  for (const char* name : {"", ".", "..", "../../etc/passwd"}) {
    SCOPED_TRACE(name);
    service_->SetFaults(
        kiv_format(R"([{"request": "dirlist", "nth": 1, "answer": {"name": "%s"}}])", name));
    // Under version 2 the second page is another request.
    EXPECT_EQ(List("/1"), version_ == kOrvelProtoV1 ? Names() : Names{"b"});
    service_->SetFaults(kiv_format(R"([{"request": "dirlist", "answer": {"name": "%s"}}])", name));
    const char* prefix = version_ == kOrvelProtoV1 ? "1::" : "/1";
    EXPECT_GT(In([&] { return orvel_dirlist_ll_start(client_, prefix, 0, &list); }), 0);
    EXPECT_EQ(list.name, name);
  }
}

TEST_F(Account, RenamesAlikeWithAndWithoutTheGatewaysHelp) {
  for (const char* posix : {"true", "false"}) {
    SCOPED_TRACE(posix);
    StartWithFiles(kiv_format(R"("capabilities": {"posix_rename": %s})", posix));
    EXPECT_EQ(Rename("/1/a", "/1/a"), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(Rename("/1/missing", "/1/b"), -KIV_ERR_NOT_FOUND);
    EXPECT_EQ(Stored("/1/b"), "BB");
    EXPECT_EQ(Rename("/1/a", "/2/free"), 0);

    service_->SetFaults(R"([{"request": "rename", "nth": 1, "after_bytes": 0}])");
    EXPECT_EQ(Rename("/2/free", "/1/b"), 0);
    EXPECT_EQ(Stored("/1/b"), "A");
    service_->SetFaults(R"([{"request": "rename", "nth": 1, "do": "drop"}])");
    EXPECT_EQ(Rename("/1/missing", "/1/new"), -KIV_ERR_NOT_FOUND);
  }
}

}  // namespace
