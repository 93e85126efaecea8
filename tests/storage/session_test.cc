// What the message session of version 2 promises, whatever the links do.

#include "libkiv_io/format.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Sessions : public Version2Test {
 protected:
  int Stat(uint32_t deadline_ms = kPatienceMs) {
    orvel_file_info info;
    const int result =
        In([&] { return orvel_file_get_info_path(client_, "/1/b", &info); }, deadline_ms);
    EXPECT_EQ(info.size, result == 0 ? 2 : 0);
    return result;
  }
  bool HasLogged(const std::string& text) {
    return Eventually([&] { return ClientLog().find(text) != std::string::npos; });
  }
};

TEST_F(Sessions, ARenameRunsOnceAndGetsItsRealAnswerWhereverTheLinkIsCut) {
  const char* const kFaults[] = {R"("after_bytes": 0)", R"("ack": "lost")", R"("do": "reset")"};
  for (const char* fault : kFaults) {
    SCOPED_TRACE(fault);
    StartWithFiles();
    service_->SetFaults(kiv_format(R"([{"request": "rename", "nth": 1, %s}])", fault));
    EXPECT_EQ(Rename("/1/a", "/1/new"), 0);
    EXPECT_EQ(Stored("/1/new"), "A");
    int runs = 0;
    for (const Json::Value& record : service_->Log("rename")) runs += record.isMember("code");
    EXPECT_EQ(runs, 1);
    // Asked before, whether the source is there; afterwards no second opinion was needed.
    EXPECT_EQ(Count("get_file_stat"), 1);
    EXPECT_EQ(Count("connections"), 2);
    EXPECT_EQ(Count("sessions"), 1);
  }
}

TEST_F(Sessions, ARequestThatIsGivenUpLeavesNoGapInTheNumbers) {
  StartWithFiles();
  service_->SetFaults(R"([{"request": "stat", "nth": 1, "do": "silence"}])");
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(Stat(300), -KIV_ERR_SESSION_LOST);
  ASSERT_TRUE(service_->WaitFor("gateway.get_file_stat"));
  service_->Tell("drop_connections");
  EXPECT_EQ(Stat(), 0);
  EXPECT_EQ(Count("nops"), 1);
  EXPECT_EQ(Count("sessions"), 1);  // The caller's deadline is not the session's business.
}

TEST_F(Sessions, ARequestThatOutlivesItsOwnTimeResetsTheSession) {
  for (const char* request : {"stat", "pwrite"}) {
    SCOPED_TRACE(request);
    StartWithFiles();
    orvel_file* file = Open("/1/new");
    service_->SetFaults(kiv_format(R"([{"request": "%s", "nth": 1, "do": "silence"}])", request));
    In([&] { Session().settings.ereq_ttl_ms = 1500; });
    EXPECT_EQ(Stat(), 0);
    EXPECT_EQ(Append(file, "data"), 0);
    ASSERT_TRUE(HasLogged("request sent, but timed out; resetting the session"));
    EXPECT_EQ(Sync(file), 0);
    EXPECT_EQ(Stored("/1/new"), "data");
    EXPECT_GE(Count("sessions"), 2);
  }
}

TEST_F(Sessions, AHandshakeFromBeforeAResetDoesNotBringTheOldSessionBack) {
  StartWithFiles();
  ASSERT_THAT(List("/"), ElementsAre("1", "2"));
  service_->SetFaults(R"([{"request": "handshake", "nth": 1, "hold": true}])");
  service_->Tell("drop_connections");
  ASSERT_TRUE(service_->WaitFor("held"));
  In([&] { msr_session_reset(Session()); });
  service_->Release();
  // There its number would count as a duplicate, and it would never be answered.
  EXPECT_EQ(Stat(20'000), 0);
  EXPECT_EQ(Count("sessions"), 2);
}

TEST_F(Sessions, ARequestOfTheGatewayIsRefusedAndHoldsUpNoReset) {
  StartWithFiles();
  service_->SetFaults(R"([{"request": "stat", "ask": true}])");
  EXPECT_EQ(Stat(), 0);
  ASSERT_TRUE(service_->WaitFor("gateway.set_error"));
  EXPECT_EQ(service_->Log("set_error")[0]["error"], -KIV_ERR_NOT_SUPPORTED);

  // Now the refusal has to wait for room.
  service_->SetFaults(R"([{"request": "stat", "nth": 1, "ask": true, "hold": true}])");
  In([&] {
    const kiv_co_ref caller = spawn([&] {
      orvel_file_info info;
      EXPECT_EQ(orvel_file_get_info_path(client_, "/1/b", &info), 0);
    });
    kiv_co_schedule();
    Session().settings.nr_ereqs_unsent_limit = 0;
    while (kiv_co_fifocond_empty(Session().ereq_cond)) kiv_co_sleep(5);
    msr_session_reset(Session());
    Session().settings = {};
    kiv_co_join(caller);
  });
  EXPECT_EQ(Count("set_error"), 1);
}

TEST_F(Sessions, AGatewayThatDropsEveryLinkIsNotCalledWithoutAPause) {
  Start(R"({"faults": [{"request": "stat", "do": "drop"}]})");
  EXPECT_LT(Stat(1500), 0);
  EXPECT_LE(Count("connections"), 7);
}

TEST_F(Sessions, ALinkOnWhichNothingArrivesIsReplaced) {
  StartWithFiles();
  In([&] { Session().settings.frame_deadline_ms = 400; });
  service_->SetFaults(R"([{"request": "stat", "nth": 1, "do": "silence"}])");
  EXPECT_EQ(Stat(), 0);
  EXPECT_GE(Count("connections"), 2);
  EXPECT_EQ(Count("sessions"), 1);
}

TEST_F(Sessions, ABrokenFrameCostsALinkAndABrokenAnswerItsRequest) {
  // The start of a reply to the session's first request, or to one that it never had.
  const std::string first(80, '0');
  const std::string unknown = "00000000000000ff" + std::string(64, '0');
  constexpr int kProtocol = -KIV_ERR_PROTOCOL;
  const struct {
    std::string fault;
    int result;
    const char* log;
  } kCases[] = {
      {R"("do": "garble")", 0, "magic mismatched"},
      {R"("raw": "5356")", 0, "failed to read a frame"},
      {R"("frame": {"magic": 1398162177})", 0, "magic mismatched: 0x53564301"},
      {R"("frame": {"flags": 4})", 0, "unsupported flags 0x4"},
      {R"("frame": {"lseq": 2147483649})", 0, "overflow lseq"},
      {R"("frame": {"size": 4195329})", 0, "is too long"},
      {R"("frame": {"flags": 1, "align_offset": 170})", 0, "out-of-bounds align_offset"},
      {R"("frame": {"magic": 1398162252, "seq": 1})", 0, "has non-zero seq"},
      {R"("frame": {"magic": 1398162252})", 0, "invalid service fn_id 2"},
      {R"("frame": {"magic": 1398162252, "fn_id": 0})", 0, "mismatched size of a hb"},
      {R"("frame": {"seq": 128})", 0, "deadlocked: readers made no progress"},
      // These use up the answer's number, so that the true one is a duplicate.
      {R"("frame": {"fn_id": 9})", 0, "invalid service fn_id 9"},
      {R"("frame": {"fn_id": 3})", 0, "malformed set_error packet"},
      {R"("frame": {"flags": 1, "align_offset": 39})", 0, "set_response is too short: 39"},
      {R"("payload": "00")", 0, "set_response is too short: 1"},
      {R"("payload": ")" + unknown + R"(")", 0, ""},
      {R"("payload": ")" + first + R"(")", kProtocol, "p_resp() failed"},
      {R"("code": -8, "payload": ")" + first + R"(fffffff8000141")", -KIV_ERR_NOT_FOUND,
       "malformed set_error"},
      {R"("code": -8, "payload": ")" + first + R"(00000000000100")", kProtocol, ""},
      {R"("code": -8, "payload": ")" + first + R"(80000000000100")", kProtocol, ""},
      {R"("code": -8, "payload": ")" + first + R"(fffffffa0004410a4200")", -KIV_ERR_IO, "(A?B)"},
      {R"("code": 5)", kProtocol, ""},
      {R"("body": ")" + std::string(size_t{2} * 153, '0') + R"(")", kProtocol, "p_resp() failed"},
  };
  StartWithFiles();
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.fault);
    NewClient();
    In([&] {
      Session().settings.deadlock_wd_ms = 300;
      Session().settings.ereq_ttl_ms = 2500;
    });
    const size_t log_before = ClientLog().size();
    service_->SetFaults(R"([{"request": "stat", "nth": 1, )" + each.fault + "}]");
    EXPECT_EQ(Stat(), each.result);
    EXPECT_THAT(ClientLog().substr(log_before), HasSubstr(each.log));
    EXPECT_EQ(Stat(), 0);
  }
}

using Paths = Version2Test;

TEST_F(Paths, AMissingFileIsDeletedButRenamedOnlyByAnAttemptThatWentUnanswered) {
  StartWithFiles();
  EXPECT_EQ(Delete("/1/missing"), 0);
  EXPECT_EQ(Rename("/1/missing", "/1/b"), -KIV_ERR_NOT_FOUND);
  service_->SetFaults(R"([{"request": "rename", "nth": 1, "code": -9}])");
  EXPECT_EQ(Rename("/1/missing", "/1/b"), -KIV_ERR_NOT_FOUND);

  service_->SetFaults(R"([{"request": "rename", "nth": 1, "do": "forget", "after_bytes": 0}])");
  EXPECT_EQ(Rename("/1/a", "/1/b"), 0);
  EXPECT_EQ(Stored("/1/b"), "A");
  service_->SetFaults(R"([{"request": "rename", "nth": 1, "do": "forget"}])");
  EXPECT_EQ(Rename("/2/c", "/1/new"), 0);
  EXPECT_EQ(Stored("/1/new"), "CCC");
  EXPECT_EQ(Count("sessions"), 3);
}

TEST_F(Paths, WhatTheWireCannotCarryOrWouldLeaveTheAccountIsNotSent) {
  StartWithFiles();
  for (const std::string& path :
       {std::string("2/a"), std::string("/1/a\0b", 6), "/1/" + std::string(32767, 'x')}) {
    orvel_file_info info;
    EXPECT_EQ(TryOpen(path, kCreate), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(Delete(path), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(Rename(path, "/1/a"), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, path, &info); }),
              -KIV_ERR_INVALID_PARAMS);
  }
  for (const char* path : {"/1//a", "/1/..", "/1/a:b"})
    EXPECT_EQ(Delete(path), -KIV_ERR_INVALID_PARAMS);
  EXPECT_THAT(List("/1/a"), ElementsAre(Failure(-KIV_ERR_INVALID_PARAMS)));
  EXPECT_EQ(remote_orvel_sysinfo(client_, std::string(5 * kMiB, 'x')), -KIV_ERR_INVALID_PARAMS);
  EXPECT_THAT(service_->Requests(), ElementsAre("handshake"));
  EXPECT_EQ(Rename("/1/a", "/1/a:b/" + std::string(32767, 'x')), -KIV_ERR_INVALID_PARAMS);
}

TEST_F(Paths, AListingComesPageByPageAlsoAcrossALostSession) {
  StartWithFiles(R"("page_entries": 1)");
  EXPECT_THAT(List("/"), ElementsAre("1", "2"));
  EXPECT_THAT(List("/missing"), testing::IsEmpty());

  orvel_dirlist list;
  ASSERT_EQ(remote_orvel_dirlist_2ndlevel_start(client_, "1", kOrvelDirlistWithInfo, &list), 1);
  LoseSession();
  ASSERT_EQ(remote_orvel_dirlist_next(&list), 1);
  EXPECT_EQ(list.name, "b");
  EXPECT_EQ(list.info.type, orvel_file_type::kRegular);
  EXPECT_EQ(list.info.size, 2);
  EXPECT_NEAR(list.info.mtime_ns / 1e9, time(nullptr), 600);
  EXPECT_EQ(remote_orvel_dirlist_next(&list), 0);
  remote_orvel_dirlist_release(&list);

  const struct {
    const char* fault;
    int error;
  } kCases[] = {{R"("answer": {"cont": "0"})", -KIV_ERR_PROTOCOL},
                {R"("body": "01000000024100")", -KIV_ERR_PROTOCOL},
                {R"("body": "020000")", -KIV_ERR_NOT_SUPPORTED},
                {R"("nth": 2, "code": -8)", -KIV_ERR_NOT_FOUND}};
  for (const auto& each : kCases) {
    service_->SetFaults(kiv_format(R"([{"request": "dirlist", %s}])", each.fault));
    EXPECT_THAT(List("/1"), ElementsAre(Failure(each.error))) << each.fault;
  }
}

TEST_F(Paths, TellAFilesStateAndADirectorysSpace) {
  StartWithFiles();
  std::string state;
  EXPECT_EQ(In([&] { return orvel_file_get_state(client_, "/1#alice/1/b", &state); }), 0);
  EXPECT_THAT(state, HasSubstr("2 bytes"));
  EXPECT_EQ(In([&] { return orvel_file_get_state(client_, "1/b", &state); }), -KIV_ERR_INVALID);
  uint64_t used = 0;
  EXPECT_EQ(In([&] { return orvel_get_space_usage_in_dir(client_, "/1#alice", &used); }), 0);
  EXPECT_EQ(used, 6);

  service_->SetFaults(R"([{"request": "space_usage", "code": -8},
      {"request": "stat", "answer": {"flags": 1, "lso": 1000, "pull1": 200, "pull2": 50}}])");
  orvel_file_info info;
  EXPECT_EQ(In([&] { return orvel_file_get_info_path(client_, "/1/b", &info); }), 0);
  EXPECT_EQ(info.ondisk_size, 850);
  orvel_space_usage usage{.data_current = 1};
  EXPECT_EQ(remote_orvel_get_space_usage(client_, &usage), 0);
  EXPECT_EQ(usage.data_current, 0);
}

}  // namespace
