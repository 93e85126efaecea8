#include <thread>

#include "libkiv_io/format.h"
#include "libkiv_io/memory.h"
#include "liborvel_client/memory/budget.h"
#include "liborvel_client/memory/rlimit.h"
#include "liborvel_client/memory_limit.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

using Appending = StorageTest;
IN_BOTH_VERSIONS(AppendingInBoth, StorageTest);

TEST_F(Appending, StoresWhatWasAppendedWhateverTheSampleSizes) {
  const std::string data = RandomBytes(3 * kMiB) + std::string(9 * kMiB, '\0') + RandomBytes(777);
  const struct {
    uint32_t first, typical;
  } kSizes[] = {{1 << 20, 1 << 20}, {1000, 65'537}, {4 << 20, 3 << 20}, {0xFFFFFFFF, 0x40000000}};
  for (const auto& sizes : kSizes) {
    SCOPED_TRACE(sizes.first);
    Start(kiv_format(R"({"gateway": {"first_sample_size": %u, "typical_sample_size": %u}})",
                     sizes.first, sizes.typical));
    remote_orvel_client_set_unconfirmed_queue_size(client_, 5 * kMiB);
    orvel_file* file = Open("/1/a");
    ASSERT_EQ(Append(file, data, 15'000), 0);  // Less than a cork period.
    EXPECT_EQ(orvel_file_get_append_offset(file), data.size());
    ASSERT_EQ(Close(file), 0);
    EXPECT_TRUE(Stored("/1/a") == data);
    EXPECT_EQ(Count("bytes_acknowledged"), data.size());
    EXPECT_EQ(Count("zero_bytes") > 0, sizes.first < 5 * kMiB);
  }
}

TEST_F(Appending, ContinuesAnExistingFileAndEndsARequestAtTheWindow) {
  Start(R"({"accounts": {"alice": {"files": {"1/a": "old"}}},
            "gateway": {"first_sample_size": 1048576, "typical_sample_size": 262144}})");
  remote_orvel_client_set_unconfirmed_queue_size(client_, 10 * kMiB + 100 * kKiB);
  orvel_file* file = Open("/1/a", kOrvelOpenWrite);
  EXPECT_EQ(Sync(file), 0);
  EXPECT_EQ(Count("append"), 0);

  const std::string data = RandomBytes(11 * kMiB);
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  EXPECT_TRUE(Stored("/1/a") == "old" + data);
  EXPECT_EQ(service_->Log("append")[1]["offset"].asUInt64(), 3 + 10 * kMiB);
}

TEST_P(AppendingInBoth, HoldsNoMemoryForDataOnceItsFilesAreClosed) {
  Start(R"({"gateway": {"durable_lag": 67108864}})");
  ASSERT_EQ(Connect(), 0);
  client_->idle_share.while_ms = 100;
  const auto held = [before = kiv_malloc_stats().bytes] {
    return (kiv_malloc_stats().bytes - before) / static_cast<int64_t>(kMiB);
  };
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, RandomBytes(16 * kMiB)), 0);
  EXPECT_GT(held(), 8);
  ASSERT_EQ(Close(file), 0);
  EXPECT_TRUE(Eventually([&] { return held() < 3; }));
}

TEST_F(Appending, SurvivesALinkThatIsCutAtRandomAndAcknowledgementsThatGoAstray) {
  const std::string data = RandomBytes(64 * kMiB);
  const char* const kFaults[] = {
      R"([{"request": "append", "after_bytes": [0, 8000000]}])",
      R"([{"server": "gateway", "request": "connect", "do": "reset", "after_bytes": [20000, 8000000]}])",
      R"([{"request": "append", "nth": 1, "times": 3, "ack": "lost"},
          {"request": "append", "nth": 5, "ack_delay": 0.3},
          {"request": "append", "nth": 6, "after_bytes": [0, 9000000]}])",
  };
  for (const char* faults : kFaults) {
    SCOPED_TRACE(faults);
    Start();
    remote_orvel_client_set_unconfirmed_queue_size(client_, 10 * kMiB);
    orvel_file* file = Open("/1/a");
    service_->SetFaults(faults);
    service_->Tell("drop_connections");
    ASSERT_EQ(Append(file, data), 0);
    ASSERT_EQ(Sync(file), 0);
    EXPECT_TRUE(Stored("/1/a") == data);
    EXPECT_EQ(Count("bytes_received"), data.size());  // Nothing that had arrived came again.
    const Json::Value requests = service_->Log("append");
    EXPECT_EQ(requests[requests.size() - 1]["ack"], 0);
    EXPECT_GE(Count("connections"), 5);
  }
}

TEST_F(Appending, DataThatHasArrivedCountsOnlyOnceItIsAcknowledged) {
  Start(R"({"faults": [{"request": "append", "nth": 1, "times": 2, "ack": "lost"},
                       {"request": "append", "nth": 3, "ack": "withheld"}]})");
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "precious"), 0);
  auto sync = Meanwhile([&] { return Sync(file); });
  ASSERT_TRUE(service_->WaitFor("held"));
  EXPECT_EQ(sync.wait_for(3s), std::future_status::timeout);
  uint64_t size = 1;
  EXPECT_EQ(remote_orvel_file_get_size(file, &size), 0);
  EXPECT_EQ(size, 0);

  service_->Release();
  EXPECT_EQ(sync.get(), 0);
  EXPECT_EQ(Stored("/1/a"), "precious");
  EXPECT_EQ(service_->Log("append")[2]["last_header"].asUInt(), 0x80000000);
}

TEST_P(AppendingInBoth, AnAcknowledgementThatNeverComesFailsTheFileForGood) {
  Start(R"({"faults": [{"request": "append", "ack": "withheld"}]})");
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "precious"), 0);
  const Stopwatch watch;
  // Version 2 tells that the request may have been carried out.
  const int error = version_ == kOrvelProtoV1 ? -KIV_ERR_TIMEOUT : -KIV_ERR_SESSION_LOST;
  EXPECT_EQ(Sync(file, 500), error);
  EXPECT_THAT(watch.Seconds(), testing::AllOf(testing::Ge(0.49), testing::Lt(10)));

  service_->Release();
  EXPECT_EQ(Sync(file), error);
  EXPECT_EQ(Append(file, "more"), error);
  EXPECT_EQ(remote_orvel_file_trunc(file), error);
  EXPECT_EQ(Close(file), error);
  EXPECT_EQ(Locks("1/a"), "");
  EXPECT_EQ(orvel_mem_get_counters().unconfirmed + orvel_get_global_memory_limiter().usage(), 0);
}

TEST_F(Appending, AnAppendThatRunsOutOfTimeFailsTheFileForGood) {
  Start(R"({"faults": [{"request": "append", "hold": true}]})");
  orvel_file* file = Open("/1/a");
  EXPECT_EQ(Append(file, RandomBytes(4 * kMiB), 200), -KIV_ERR_TIMEOUT);

  // Or what comes next would take the place of what was refused.
  service_->Release();
  EXPECT_EQ(Append(file, "more"), -KIV_ERR_TIMEOUT);
  EXPECT_EQ(Close(file), -KIV_ERR_TIMEOUT);
}

TEST_F(Appending, EachAnswerOfTheGatewayEitherRestartsOrFails) {
  const std::string data = RandomBytes(3 * kMiB);
  const struct {
    const char* faults;
    int result;
  } kCases[] = {
      {R"({"nth": 1, "ack_code": "0x009801F7", "keep": 1500000})", 0},
      {R"({"nth": 1, "ack_code": "0x00980195", "keep": 0})", 0},
      {R"({"nth": 1, "times": 2, "code": "0x00980074"})", 0},
      {R"({"ack_code": "0x0098005D"})", -KIV_ERR_QUOTA},
      {R"({"code": "0x00980039"})", -KIV_ERR_NO_SPACE},
      {R"({"answer": {"first_sample_size": 0}})", -KIV_ERR_IO},
      {R"({"answer": {"typical_sample_size": 0}})", -KIV_ERR_IO},
      {R"({"answer": {"offset": 2}})", -KIV_ERR_INVALID},
      {R"({"nth": 1, "ack": "lost"}, {"nth": 2, "answer": {"offset": 2}})", -KIV_ERR_INVALID},
      {R"({"nth": 1, "ack": "lost"}, {"nth": 2, "answer": {"offset": 3145732}})", -KIV_ERR_INVALID},
      {R"({"nth": 1, "ack": "lost"}, {"nth": 2, "answer": {"first_sample_size": 0}})", -KIV_ERR_IO},
      {R"({"nth": 1, "ack": "lost"}, {"nth": 2, "ack_code": "0x00980001"})", -KIV_ERR_IO},
  };
  Start();
  int number = 0;
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.faults);
    const std::string path = "/1/" + std::to_string(++number);
    orvel_file* file = Open(path);
    ASSERT_EQ(Append(file, "old"), 0);
    ASSERT_EQ(Sync(file), 0);
    Json::Value faults = TestSupport::ParseJson(kiv_format("[%s]", each.faults));
    for (Json::Value& fault : faults) fault["request"] = "append";
    service_->SetFaults(faults.toStyledString());

    EXPECT_THAT(Append(file, data), testing::AnyOf(0, each.result));
    EXPECT_EQ(Sync(file), each.result);
    EXPECT_EQ(Close(file), each.result);
    EXPECT_TRUE(each.result != 0 || Stored(path) == "old" + data);
    service_->SetFaults("[]");
  }
}

TEST_P(AppendingInBoth, PausesBetweenRoundsThatFail) {
  Start(R"({"faults": [{"request": "append", "ack_code": "0x00980074", "keep": 0}]})");
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "data"), 0);
  EXPECT_LT(Sync(file, 1000), 0);
  EXPECT_LE(Count("append") + Count("claim_write_opened"), 6);
}

TEST_F(Appending, OnASlowLinkARequestEndsBeforeItsWindowIsFull) {
  Start(R"({"gateway": {"first_sample_size": 2048, "typical_sample_size": 2048},
            "faults": [{"request": "append", "nth": 1, "rate": 4000000}]})");
  const std::string data = RandomBytes(24 * kMiB);
  remote_orvel_client_set_unconfirmed_queue_size(client_, 2 * data.size());
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
  EXPECT_EQ(service_->Log("append")[0]["last_header"].asUInt(), 0xC0000000);
  EXPECT_GE(Count("append"), 2);
}

TEST_P(AppendingInBoth, OutlastsAGatewayThatIsGoneForAWhile) {
  Start();
  const std::string data = RandomBytes(6 * kMiB);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data.substr(0, 5'000'000)), 0);
  service_->Tell("stop");
  auto sync = Meanwhile([&] {
    const int error = Append(file, data.substr(5'000'000, 1));
    return error ? error : Sync(file);
  });
  ASSERT_TRUE(Eventually([&] { return ClientLog().find("outage_duration") != std::string::npos; }));
  service_->Tell("resume");
  EXPECT_EQ(sync.get(), 0);
  EXPECT_TRUE(Stored("/1/a") == data.substr(0, 5'000'001));
}

TEST_F(Appending, ALostLockFailsTheNextSync) {
  Start();
  orvel_file* file = Open("/1/a");
  service_->Tell("expire_locks");
  ASSERT_EQ(Append(file, "data"), 0);
  EXPECT_EQ(Sync(file), -KIV_ERR_WRONG_LOCK_ID);
  EXPECT_EQ(Read(file, 0, 4), Failure(-KIV_ERR_WRONG_LOCK_ID));  // Not an empty file.
}

TEST_F(Appending, TruncatesAfterSyncingAndRepeatsALostTruncation) {
  Start(R"({"faults": [{"request": "truncate", "nth": 1, "ack": "lost"},
                       {"request": "truncate", "nth": 3, "ack_code": "0x00980001"}]})");
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "first"), 0);
  ASSERT_EQ(remote_orvel_file_trunc(file), 0);
  EXPECT_EQ(orvel_file_get_append_offset(file), 0);
  ASSERT_EQ(Append(file, "2nd"), 0);
  ASSERT_EQ(Sync(file), 0);
  EXPECT_EQ(Stored("/1/a"), "2nd");

  EXPECT_EQ(remote_orvel_file_trunc(file), -KIV_ERR_IO);
  EXPECT_EQ(Append(file, "where?"), -KIV_ERR_IO);
}

TEST_P(AppendingInBoth, TakesASnapshotOnlyWhereTheGatewayCan) {
  for (const bool can : {true, false}) {
    Start(
        kiv_format(R"({"gateway": {"capabilities": {"snapshots": %s}}})", can ? "true" : "false"));
    orvel_file* file = Open("/1/a");
    ASSERT_EQ(Append(file, "data"), 0);
    EXPECT_EQ(remote_orvel_file_sync(file, kOrvelSyncSnapshot), 0);
    orvel_snapshots snapshots;
    EXPECT_EQ(In([&] { return orvel_file_get_snapshots(file, &snapshots); }),
              can ? 0 : -KIV_ERR_NOT_SUPPORTED);
    EXPECT_EQ(snapshots.entries.size(), can ? 1 : 0);
    if (version_ == kOrvelProtoV2) continue;
    EXPECT_EQ(service_->Log("create_snapshot")[0]["offset"].asInt(), can ? 4 : 0);
  }
}

class ShortOfMemory : public StorageTest {
 protected:
  ~ShortOfMemory() override { SetLimit(1280 * kMiB); }

  void SetLimit(uint64_t bytes) {
    In([&] { return orvel_set_global_mem_limit(bytes); });
  }
  uint64_t MemoryHeld() {
    return In([] {
      const orvel_mem_counters& counters = orvel_mem_get_counters();
      return counters.incoming + counters.u_tx + counters.unconfirmed +
             orvel_get_global_memory_limiter().usage();
    });
  }
};

IN_BOTH_VERSIONS(ShortOfMemoryInBoth, ShortOfMemory);

TEST_P(ShortOfMemoryInBoth, EightWritersKeepToTheLimitAndFinishOnceAcknowledgementsFlow) {
  constexpr uint64_t kLimit = 64 * kMiB;
  Start(R"({"faults": [{"request": "append", "ack": "withheld"}]})");
  SetLimit(kLimit);
  const std::string data = RandomBytes(24 * kMiB);
  std::vector<std::future<int>> writers;
  for (int i = 0; i < 8; ++i) {
    writers.push_back(Meanwhile([&, file = Open("/1/" + std::to_string(i))] {
      const int error = Append(file, data);
      return error ? error : Sync(file);
    }));
  }
  ASSERT_TRUE(
      Eventually([&] { return MemoryHeld() >= kLimit / 3 && service_->Counter("held") > 0; }));
  std::this_thread::sleep_for(1s);
  EXPECT_LE(MemoryHeld(), kLimit);
  EXPECT_LE(Count("bytes_received"), kLimit);

  service_->Release();
  for (int i = 0; i < 8; ++i) {
    while (writers[i].wait_for(2ms) == std::future_status::timeout) EXPECT_LE(MemoryHeld(), kLimit);
    EXPECT_EQ(writers[i].get(), 0);
    EXPECT_TRUE(Stored("/1/" + std::to_string(i)) == data);
  }
  EXPECT_EQ(MemoryHeld(), 0);
}

TEST_F(ShortOfMemory, AnAppendThatDoesNotFitMakesAnIdleWriterFlush) {
  Start();
  SetLimit(16 * kMiB);
  ASSERT_EQ(Append(Open("/1/idle"), RandomBytes(3 * kMiB)), 0);
  ASSERT_TRUE(service_->WaitFor("gateway.bytes_received", 3 * kMiB));

  std::string data = RandomBytes(7 * kMiB);
  const iovec piece = {data.data(), data.size()};
  orvel_file* file = Open("/1/large");
  // Well within the idle writer's cork period.
  EXPECT_EQ(In([&] { return orvel_file_append(file, &piece, 1); }, 10'000), data.size());
}

TEST_P(ShortOfMemoryInBoth, ALimitBelowOneWriteStillLetsAllThrough) {
  Start();
  SetLimit(100 * kKiB);
  const std::string data = RandomBytes(kMiB);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data.substr(0, 10)), 0);
  ASSERT_EQ(Append(file, data.substr(10), 60'000), 0);
  ASSERT_EQ(Close(file), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
}

TEST_F(ShortOfMemory, WhatAnIdleWriterHasSentIsConfirmedAfterTheCorkPeriod) {
  Start();
  SetLimit(3 * kMiB);  // Little enough for a short period, too much to count as low.
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, RandomBytes(kMiB + 10)), 0);
  ASSERT_TRUE(service_->WaitFor("gateway.bytes_acknowledged", kMiB));
  EXPECT_EQ(service_->Log("append")[0]["last_header"].asUInt(), 0x80000000);
  EXPECT_EQ(Sync(file), 0);
  EXPECT_EQ(Stored("/1/a").size(), kMiB + 10);
}

TEST_P(ShortOfMemoryInBoth, AWriterThatWaitsForMemoryLearnsOfItsFailure) {
  Start(R"({"faults": [{"request": "append", "ack_code": "0x0098005D"}]})");
  SetLimit(2 * kMiB);
  EXPECT_EQ(Append(Open("/1/a"), RandomBytes(8 * kMiB)), -KIV_ERR_QUOTA);
  if (version_ == kOrvelProtoV2) return;
  EXPECT_THAT(ClientLog(), HasSubstr("u_tx: waiting for u_tx writers"));
}

}  // namespace
