// Open files under version 2, whose handles and unconfirmed bytes go with the session.

#include <thread>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/format.h"
#include "liborvel_client/proxy_file.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

constexpr size_t kWrite = 256 * kKiB;

class Handles : public Version2Test {
 protected:
  // Writes and syncs 64 MiB while two other files are being read, and compares all of it.
  void WriteBesideReaders(const std::function<void()>& begin_trouble) {
    const std::string data =
        RandomBytes(30 * kMiB) + std::string(2 * kMiB, '\0') + RandomBytes(32 * kMiB, 2);
    const std::string contents[] = {RandomBytes(200'000, 3), RandomBytes(200'000, 4)};
    std::vector<orvel_file*> readers;
    for (const std::string& content : contents) {
      const std::string path = "/1/" + std::to_string(readers.size());
      orvel_file* file = Open(path);
      ASSERT_EQ(Append(file, content), 0);
      ASSERT_EQ(Close(file), 0);
      readers.push_back(Open(path, kOrvelOpenRead));
    }
    remote_orvel_client_set_unconfirmed_queue_size(client_, 4 * kMiB);
    orvel_file* file = Open("/1/large");
    begin_trouble();

    auto writer = Meanwhile([&] {
      const int error = Append(file, data);
      return error ? error : Sync(file);
    });
    // By turns, so that each session gives the handles other numbers.
    for (size_t turn = 0; writer.wait_for(10ms) == std::future_status::timeout; ++turn)
      EXPECT_TRUE(Read(readers[turn % 2], 0, kMiB) == contents[turn % 2]);
    ASSERT_EQ(writer.get(), 0);
    EXPECT_TRUE(Stored("/1/large") == data);
    EXPECT_TRUE(Read(file, 29 * kMiB, 5 * kMiB) == data.substr(29 * kMiB, 5 * kMiB));
  }
};

TEST_F(Handles, NothingIsLostWhenLinksAreCutAndSessionsForgottenAtRandom) {
  const char* const kFaults[] = {
      R"([{"server": "gateway", "request": "connect", "do": "reset", "after_bytes": [20000, 8000000]}])",
      R"([{"server": "gateway", "request": "connect", "do": "forget", "after_bytes": [20000, 12000000]},
          {"request": "claim_write_opened", "keep": [0, 2000000]}])",
  };
  for (const char* faults : kFaults) {
    SCOPED_TRACE(faults);
    Start(R"({"gateway": {"durable_lag": 1000000}})");
    WriteBesideReaders([&] {
      service_->SetFaults(faults);
      service_->Tell("drop_connections");
    });
    EXPECT_GE(Count(faults == kFaults[0] ? "connections" : "sessions"), 5);
  }
}

TEST_F(Handles, NothingIsLostWithBothInjectionsOn) {
  Start(R"({"gateway": {"durable_lag": 1000000}})");
  WriteBesideReaders([&] {
    In([&] {
      Session().injection = {.fault_abort_conns = 5000,
                             .fault_resolve_deadlock = 1000,
                             .fault_session_reset = 40'000,
                             .fault_sock = 1'000'000,
                             .lat_ireq_co = 100'000,
                             .lat_conn = 300'000,
                             .lat_conn_max_ms = 50};
      orvel_client_enable_fault_injection(client_);
      orvel_client_enable_latency_injection(client_);
    });
  });
  for (const char* line : {"(abort connections) fault", "(session_reset) fault", "ireq_co latency"})
    EXPECT_TRUE(ClientLog().find(line) != std::string::npos) << line;
}

TEST_F(Handles, AnAppendIsCutIntoWritesAndZerosTravelWithoutData) {
  StartWithFiles();
  std::string data = RandomBytes(kWrite) + std::string(kWrite, '\0') + "end";
  const iovec pieces[] = {
      {nullptr, 0}, {data.data(), 10}, {&data[10], data.size() - 10}, {nullptr, 0}};
  orvel_file* file = Open("/1/a", kOrvelOpenWrite);
  ASSERT_EQ(remote_orvel_file_append(file, pieces, 4), data.size());
  ASSERT_EQ(Close(file), 0);
  EXPECT_TRUE(Stored("/1/a") == "A" + data);
  EXPECT_THAT(service_->Requests(),
              testing::UnorderedElementsAre("handshake", "open_write", "pwrite", "pwrite_zeroes",
                                            "pwrite", "sync", "close"));
  EXPECT_THAT(ClientLog(), testing::Not(HasSubstr("wtoken")));
}

TEST_F(Handles, AClaimGoesOnWhereTheGatewayStandsAlsoInsideAWrite) {
  Start();
  const std::string data = RandomBytes(3 * kWrite);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data.substr(0, 2 * kWrite)), 0);
  ASSERT_TRUE(service_->WaitFor("gateway.bytes_stored", 2 * kWrite));
  service_->SetFaults(R"([{"request": "claim_write_opened", "nth": 1, "keep": 300000},
                          {"request": "sync", "nth": 1, "do": "forget"},
                          {"request": "pwrite", "nth": 2, "answer": {"last_sync_offset": 300001}},
                          {"request": "sync", "nth": 2, "do": "forget"}])");
  ASSERT_EQ(Sync(file), 0);
  EXPECT_EQ(service_->Log("claim_write_opened")[1]["last_sync_offset"], 300000);
  EXPECT_EQ(service_->Log("pwrite")[2]["offset"], 300000);
  ASSERT_EQ(Append(file, data.substr(2 * kWrite)), 0);
  ASSERT_EQ(Close(file), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
}

TEST_F(Handles, EachAnswerToAWriterIsEitherRecoveredFromOrFinal) {
  const std::string data = RandomBytes(3 * kWrite);
  const std::string claim =
      R"({"request": "sync", "nth": 1, "do": "forget"}, {"request": "claim_write_opened", )";
  constexpr int kProtocol = -KIV_ERR_PROTOCOL;
  const struct {
    std::string faults;
    int result;
  } kCases[] = {
      {R"({"request": "pwrite", "nth": 2, "code": -9})", 0},
      {R"({"request": "pwrite", "nth": 3, "ack_code": -60})", 0},
      {R"({"request": "sync", "nth": 1, "code": -80})", 0},
      {R"({"request": "pwrite", "nth": 2, "code": -300})", -KIV_ERR_QUOTA},
      {R"({"request": "pwrite", "nth": 2, "code": -300, "ack_delay": 0.3}, {"request": "sync", "code": -6})",
       -KIV_ERR_QUOTA},
      {R"({"request": "pwrite", "nth": 1, "answer": {"last_sync_offset": 786436}})", kProtocol},
      {R"({"request": "pwrite", "nth": 1, "body": "00"})", kProtocol},
      {R"({"request": "sync", "code": -6})", -KIV_ERR_IO},
      {R"({"request": "sync", "answer": {"last_sync_offset": 786434}})", kProtocol},
      {R"({"request": "sync", "answer": {"last_sync_offset": 786436}})", kProtocol},
      {claim + R"("nth": 1, "code": -9})", 0},
      {claim + R"("answer": {"rgen": 99}})", 0},
      {claim + R"("code": -21})", -KIV_ERR_WRONG_LOCK_ID},
      {claim + R"("answer": {"last_sync_offset": 2}})", kProtocol},
      {claim + R"("answer": {"last_sync_offset": 786436}})", kProtocol},
      {claim + R"("answer": {"h": 0}})", kProtocol},
      {claim + R"("answer": {"wgen": 0}})", kProtocol},
  };
  Start();
  int number = 0;
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.faults);
    const std::string path = "/1/" + std::to_string(++number);
    orvel_file* file = Open(path);
    ASSERT_EQ(Append(file, "old"), 0);
    ASSERT_EQ(Sync(file), 0);
    service_->SetFaults("[" + each.faults + "]");
    EXPECT_THAT(Append(file, data), testing::AnyOf(0, each.result));
    EXPECT_EQ(Sync(file), each.result);
    service_->SetFaults("[]");
    EXPECT_EQ(Read(file, 0, 3), each.result ? Failure(each.result) : "old");
    EXPECT_EQ(Close(file), each.result);
    EXPECT_TRUE(each.result != 0 || Stored(path) == "old" + data);
  }
}

TEST_F(Handles, AGatewayThatFallsSilentOrDeafKeepsNobodyBeyondTheDeadline) {
  const std::string data = RandomBytes(40 * kMiB);
  for (const char* effect : {"silence", "stop_reading"}) {
    for (const std::string waiter : {"append", "sync", "close"}) {
      SCOPED_TRACE(waiter + " " + effect);
      Start();
      ShortenCloseGrace();
      remote_orvel_client_set_unconfirmed_queue_size(client_, 32 * kMiB);
      orvel_file* file = Open("/1/a");
      service_->SetFaults(kiv_format(R"([{"request": "pwrite", "nth": 1, "do": "%s"}])", effect));
      ASSERT_EQ(Append(file, "first"), 0);
      const Stopwatch watch;
      const int error = waiter == "append" ? Append(file, data, 400)
                        : waiter == "sync" ? Sync(file, 400)
                                           : Close(file, 400);
      EXPECT_THAT(error, testing::AnyOf(-KIV_ERR_TIMEOUT, -KIV_ERR_SESSION_LOST));
      if (waiter != "close") {
        // At once, although both numbers are of those that pass.
        EXPECT_EQ(Append(file, "more"), error);
        EXPECT_EQ(Sync(file), error);
        EXPECT_EQ(Read(file, 0, 1), Failure(error));
        EXPECT_EQ(Close(file, 200), error);
      }
      EXPECT_THAT(watch.Seconds(), testing::AllOf(testing::Ge(0.39), testing::Lt(7)));
    }
  }
}

TEST_F(Handles, TheDeadlineOfAnAppendThatHasReturnedDoesNotReachItsWrites) {
  Start(R"({"faults": [{"request": "pwrite", "hold": true}]})");
  orvel_file* file = Open("/1/a");
  const kiv_context_ref caller = kiv_context_alloc(nullptr);
  In([&] {
    kiv_co_set_ctx(caller.get());
    const iovec piece = {const_cast<char*>("data"), 4};
    ASSERT_EQ(orvel_file_append(file, &piece, 1), 4);
    kiv_context_cancel(caller.get());
  });
  ASSERT_TRUE(service_->WaitFor("held"));
  service_->Release();
  EXPECT_EQ(Sync(file), 0);
  EXPECT_EQ(Count("claim_write_opened"), 0);
}

TEST_F(Handles, NoneIsSentIntoASessionThatDidNotGiveIt) {
  StartWithFiles();
  orvel_file* first = Open("/1/a", kOrvelOpenRead);
  LoseSession();
  orvel_file* second = Open("/1/b", kOrvelOpenRead);  // With the same number.
  EXPECT_EQ(Close(first), 0);
  EXPECT_EQ(Read(second, 0, 10), "BB");

  // A close that waits for the link which will tell that the session is gone.
  service_->SetFaults(R"([{"request": "handshake", "hold": true}])");
  LoseSession();
  ASSERT_TRUE(service_->WaitFor("held"));
  auto closing = Meanwhile([&] { return Close(second); });
  ASSERT_TRUE(Eventually([&] { return ClientLog().find("close = {") != std::string::npos; }));
  service_->Release();
  EXPECT_EQ(closing.get(), 0);
  EXPECT_THAT(List("/2"), testing::ElementsAre("c"));
  EXPECT_EQ(Count("close"), 0);
}

// The session outlives the caller's deadline, and with it any handle that nobody closes.
TEST_F(Handles, ACallerWhoRunsOutOfTimeLeavesNoFileLocked) {
  const auto hold = [&](const char* request, const char* more = "") {
    service_->SetFaults(kiv_format(R"([{"request": "%s", "hold": true}%s])", request, more));
  };
  const auto open_too_late = [&] {
    ASSERT_EQ(Connect(), 0);
    hold("open_write");
    EXPECT_LT(TryOpen("/1/a", kCreate, 500), 0);
  };
  const std::pair<const char*, std::function<void()>> kCases[] = {
      {"open", open_too_late},
      {"open, and the link breaks",
       [&] {
         open_too_late();
         EXPECT_THAT(List("/2"), testing::ElementsAre("c"));  // It is acknowledged by now.
         service_->Tell("drop_connections");
         EXPECT_THAT(List("/2"), testing::ElementsAre("c"));
       }},
      {"close",
       [&] {
         orvel_file* file = Open("/1/a");
         hold("sync");
         EXPECT_LT(Close(file, 500), 0);
       }},
      {"close, with a full queue and no link",
       [&] {
         orvel_file* file = Open("/1/a");
         hold("handshake");
         service_->Tell("drop_connections");
         ASSERT_TRUE(service_->WaitFor("held"));
         In([&] { Session().settings.nr_ereqs_unsent_limit = 0; });
         EXPECT_LT(Close(file, 100), 0);
         In([&] { Session().settings = {}; });
       }},
      {"claim",
       [&] {
         orvel_file* file = Open("/1/a");
         hold("claim_write_opened", R"(, {"request": "sync", "do": "forget"})");
         EXPECT_LT(Close(file, 1000), 0);
       }},
  };
  for (const auto& [name, give_up] : kCases) {
    SCOPED_TRACE(name);
    StartWithFiles();
    ShortenCloseGrace();
    give_up();
    service_->Release();
    // Or the next writer might take the lock before the request that was given up.
    std::this_thread::sleep_for(200ms);
    service_->SetFaults("[]");
    NewClient();
    EXPECT_EQ(TryOpen("/1/a", kOrvelOpenWrite, 30'000), 0);
  }
}

// The answer to the first open comes too late, and its handle is closed a moment later.
TEST_F(Handles, AnOpenRightAfterACancelledOneIsNotKeptWaiting) {
  StartWithFiles();
  ASSERT_EQ(Connect(), 0);
  service_->SetFaults(R"([{"request": "open_write", "nth": 1, "ack_delay": 0.6}])");
  EXPECT_LT(TryOpen("/1/a", kOrvelOpenWrite, 300), 0);
  const Stopwatch watch;
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenWrite), 0);
  EXPECT_EQ(Count("open_write"), 3);
  EXPECT_LT(watch.Seconds(), 5);
}

TEST_F(Handles, ACloseThatIsRefusedForAMomentLeavesNoFileLocked) {
  for (const int code : {KIV_ERR_GATEWAY, KIV_ERR_UNAVAILABLE, KIV_ERR_RESOURCE_LIMIT}) {
    SCOPED_TRACE(code);
    StartWithFiles();
    orvel_file* file = Open("/1/a", kOrvelOpenWrite);
    service_->SetFaults(kiv_format(R"([{"request": "close", "nth": 1, "code": %d}])", -code));
    EXPECT_EQ(Close(file), 0);
    EXPECT_EQ(Locks("1/a"), "");
  }
  orvel_file* file = Open("/1/a", kOrvelOpenWrite);
  ShortenCloseGrace();
  service_->SetFaults(R"([{"request": "close", "code": -9}])");
  EXPECT_EQ(Close(file), 0);
  service_->SetFaults("[]");
}

// The session is still there when the refusal has passed, and with it the file's lock.
TEST_F(Handles, AreClosedAlsoWhenTheClientIsRefusedForAMoment) {
  Start();
  orvel_file* file = Open("/1/a");
  In([&] { orvel_client_set_zeph_peer_flag(client_); });  // Which soon tries again.
  service_->SetFaults(R"([{"request": "handshake", "code": "0x009800CA"}])");
  service_->Tell("drop_connections");
  EXPECT_EQ(Close(file), -KIV_ERR_AUTH);
  service_->SetFaults("[]");
  EXPECT_TRUE(Eventually([&] { return Locks("1/a").empty(); }));
}

TEST_F(Handles, AClaimThatOnlyAReadHasGivenUpCostsTheWriterNothing) {
  StartWithFiles();
  orvel_file* file = Open("/1/a", kOrvelOpenWrite);
  service_->SetFaults(R"([{"request": "pread", "nth": 1, "do": "forget"},
                          {"request": "claim_write_opened", "hold": true}])");
  ASSERT_EQ(Append(file, "more"), 0);
  const kiv_context_ref reader = kiv_context_alloc(nullptr);
  auto read = Meanwhile([&] {
    return In([&] {
      kiv_co_set_ctx(reader.get());
      char byte = 0;
      return orvel_file_pread(file, 0, 1, &byte);
    });
  });
  ASSERT_TRUE(service_->WaitFor("held"));
  kiv_context_cancel(reader.get());
  EXPECT_EQ(read.get(), -KIV_ERR_CANCELED);
  service_->Release();
  ASSERT_TRUE(Eventually([&] { return service_->Log("claim_write_opened")[0].isMember("end"); }));
  EXPECT_THAT(List("/2"), testing::ElementsAre("c"));
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Stored("/1/a"), "Amore");
}

TEST_F(Handles, AReaderLearnsOnceThatItsFileHasChangedWhileItWasLost) {
  StartWithFiles();
  orvel_file* reader = Open("/1/b", kOrvelOpenRead);
  orvel_file* writer = Open("/1/b", kOrvelOpenWrite);
  LoseSession();
  EXPECT_EQ(Read(reader, 0, 10), "BB");
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockWrite), 0);
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockExclusive), 0);
  EXPECT_EQ(Count("advance_rgen"), 1);
  LoseSession();
  EXPECT_EQ(Read(reader, 0, 10), Failure(-KIV_ERR_LOCKED));
  EXPECT_EQ(Read(reader, 0, 10), "BB");

  service_->SetFaults(R"([{"request": "advance_rgen", "nth": 1, "do": "forget"},
                          {"request": "advance_rgen", "nth": 2, "answer": {"rgen": 99}}])");
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockExclusive), -KIV_ERR_LOCKED);
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockExclusive), -KIV_ERR_PROTOCOL);
}

TEST_F(Handles, AReadGoesInPiecesFourAtATimeAndTakesOnlyWholeAnswers) {
  Start();
  const std::string data =
      RandomBytes(2 * kMiB) + std::string(kMiB, '\0') + RandomBytes(2 * kMiB + 24);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  service_->SetFaults(R"([{"request": "pread", "hold": true}])");
  auto read = Meanwhile([&] { return Read(file, 0, data.size()); });
  ASSERT_TRUE(service_->WaitFor("held", 4));
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(Count("pread"), 4);
  service_->Release();
  EXPECT_TRUE(read.get() == data);

  const struct {
    const char* fault;
    int error;
  } kCases[] = {{R"("nth": 2, "code": -9)", 0},
                {R"("nth": 3, "do": "forget")", 0},
                {R"("nth": 5, "keep": 100)", -KIV_ERR_STALE},
                {R"("nth": 2, "code": -6)", -KIV_ERR_IO},
                {R"("nth": 6, "body": "00000000000000000000000000000000000000000000000000")",
                 -KIV_ERR_PROTOCOL}};
  for (const auto& each : kCases) {
    service_->SetFaults(kiv_format(R"([{"request": "pread", %s}])", each.fault));
    const std::string result = Read(file, 0, data.size());
    EXPECT_TRUE(result == (each.error ? Failure(each.error) : data))
        << each.fault << result.substr(0, 12);
  }
}

TEST_F(Handles, TheJournalTellsTheHoles) {
  StartWithFiles();
  orvel_file* file = Open("/2/c", kOrvelOpenWrite);
  const orvel_punch_range ranges[] = {{1, 2}, {1, UINT64_MAX}};
  EXPECT_EQ(remote_orvel_file_punch_holes(file, 2, ranges), -KIV_ERR_INVALID_PARAMS);
  ASSERT_EQ(remote_orvel_file_punch_holes(file, 1, ranges), 0);
  bufqueue journal;
  bufqueue_printf(journal, "what it held");
  ASSERT_EQ(In([&] { return orvel_file_read_punch_holes_jrnl(file, 0, &journal); }), 0);
  std::string bytes(bufqueue_get_size(journal), '?');
  bufqueue_get_copy(journal, bytes.data(), bytes.size());
  EXPECT_EQ(bytes, std::string("\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0\2", 16));
}

TEST_F(Handles, WhatTheVersionLacksOrTheGatewayGetsWrongIsAnError) {
  StartWithFiles(R"("optional_open_feature": false)");
  orvel_file* file = nullptr;
  EXPECT_EQ(In([&] { return orvel_proxy_open(client_, &file, "/1/a", 0, 1); }),
            -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(In([&] { return orvel_proxy_open_lock(client_, &file, "/1/a", 1); }),
            -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(TryOpen("/1/a", kCreate | kOrvelOpenReplaceLocks), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(TryOpen("/1/missing", kOrvelOpenRead), -KIV_ERR_NOT_FOUND);

  file = Open("/1/a", kCreate | kOrvelOpenTruncate | kOrvelOpenOptionalFeature);
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenWrite, 1000), -KIV_ERR_LOCKED);
  EXPECT_EQ(remote_orvel_file_trunc(file), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(Append(file, "still good"), 0);
  EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(Stored("/1/a"), "still good");

  for (const std::string field : {"h", "rgen", "wgen"}) {
    service_->SetFaults(R"([{"request": "open", "answer": {")" + field + R"(": 0}}])");
    EXPECT_EQ(TryOpen("/1/" + field, kCreate), -KIV_ERR_PROTOCOL);
    if (field == "wgen") continue;
    EXPECT_EQ(TryOpen("/1/b", kOrvelOpenRead), -KIV_ERR_PROTOCOL);
  }
}

}  // namespace
