#include "libkiv_io/format.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

class Reading : public StorageTest {
 protected:
  // Stores `data_` and opens it for reading.
  orvel_file* StoredFile() {
    Start(R"({"gateway": {"read_sample_size": 65536}})");
    orvel_file* file = Open("/1/a");
    EXPECT_EQ(Append(file, data_), 0);
    EXPECT_EQ(Close(file), 0);
    return Open("/1/a", kOrvelOpenRead);
  }

  const std::string data_ = RandomBytes(kMiB) + std::string(kMiB, '\0') + RandomBytes(1234, 2);
  const int size_ = static_cast<int>(data_.size());
};

IN_BOTH_VERSIONS(ReadingInBoth, Reading);

TEST_P(ReadingInBoth, StopsAtTheEndOfTheFile) {
  orvel_file* file = StoredFile();
  EXPECT_TRUE(Read(file, 0, size_ + 1) == data_);
  EXPECT_EQ(Read(file, size_ - 5, 100), data_.substr(size_ - 5));
  EXPECT_EQ(Read(file, size_, 100), "");
  EXPECT_EQ(Read(file, 7, 0), "");
  EXPECT_EQ(Read(file, UINT64_MAX - 3, 8), Failure(-KIV_ERR_INVALID_PARAMS));
  EXPECT_EQ(Count("read") + Count("pread"), version_ == kOrvelProtoV1 ? 2 : 4);
}

TEST_P(ReadingInBoth, CrossesTheBordersOfConfirmedSentAndUnsentData) {
  Start(R"({"gateway": {"first_sample_size": 50, "typical_sample_size": 50}})");
  const std::string data = RandomBytes(180);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data.substr(0, 100)), 0);
  ASSERT_EQ(Sync(file), 0);
  ASSERT_EQ(Append(file, data.substr(100)), 0);
  ASSERT_TRUE(service_->WaitFor("gateway.bytes_received", 150));

  for (const int offset : {100, 120, 149, 150, 170, 180})
    EXPECT_EQ(Read(file, offset, 40), data.substr(offset, 40));
  EXPECT_EQ(Count("read") + Count("pread"), 0);
  EXPECT_EQ(Read(file, 90, 200), data.substr(90));
  EXPECT_EQ(Count("bytes_read"), 10);
}

TEST_F(Reading, GoesOnAfterABreakAndRefusesWhatBreaksTheRules) {
  orvel_file* file = StoredFile();
  const struct {
    const char* fault;
    int error;
  } kCases[] = {
      {R"("after_bytes": [100000, 400000])", 0},
      {R"("keep": 300000)", 0},
      {R"("nth": 1, "code": "0x00980074")", 0},
      {R"("nth": 1, "ack_code": "0x00980074")", 0},
      {R"("keep": 0)", -KIV_ERR_WRONG_LOCK_ID},
      {R"("ack_code": "0x00980028")", -KIV_ERR_NOT_FOUND},
      {R"("sample_size": 65537)", -KIV_ERR_IO},
      {R"("unterminated": true)", -KIV_ERR_IO},
  };
  for (const auto& each : kCases) {
    service_->SetFaults(kiv_format(R"([{"request": "read", %s}])", each.fault));
    const std::string read = Read(file, 0, size_);
    EXPECT_TRUE(read == (each.error ? Failure(each.error) : data_))
        << each.fault << read.substr(0, 12);
  }
}

// The clock that the loop goes by stands still meanwhile, and another clock may too.
TEST_F(Reading, AReaderWhoseMachineHasSleptGetsNoOthersBytes) {
  constexpr int64_t kPauseMs = 66'000;
  const std::pair<int64_t msr_settings::*, int64_t> kPauses[] = {
      {&msr_settings::slept_ms, kPauseMs},
      {&msr_settings::paused_ms, kPauseMs},
      {&msr_settings::paused_ms, -kPauseMs}};
  for (const auto& [clock, pause_ms] : kPauses) {
    orvel_file* file = StoredFile();
    msr_settings& settings = client_->session.settings;
    ASSERT_EQ(Read(file, 0, 10), data_.substr(0, 10));
    EXPECT_EQ(Count("lock"), 0);

    // Without a pause, or with a short one, it costs a question at most.
    settings.*clock += pause_ms;
    EXPECT_EQ(Read(file, 0, 10), data_.substr(0, 10));
    EXPECT_EQ(Read(file, 0, 10), data_.substr(0, 10));
    EXPECT_EQ(Count("lock"), 1);

    service_->Tell("expire_locks");
    orvel_client* sleeper = client_;
    NewClient();
    orvel_file* others = Open("/1/a", kOrvelOpenWrite | kOrvelOpenTruncate);
    ASSERT_EQ(Append(others, std::string(data_.size(), 'x')), 0);
    ASSERT_EQ(Sync(others), 0);
    sleeper->session.settings.*clock += pause_ms;
    EXPECT_EQ(Read(file, 0, 10), Failure(-KIV_ERR_WRONG_LOCK_ID));
    EXPECT_EQ(Read(file, 0, 10), Failure(-KIV_ERR_WRONG_LOCK_ID));
  }
}

TEST_F(Reading, AReadThatFailsForALostLockSaysSo) {
  orvel_file* file = StoredFile();
  service_->SetFaults(R"([{"request": "read", "code": "0x00980068"}])");
  EXPECT_EQ(Read(file, 0, 10), Failure(-KIV_ERR_WRONG_LOCK_ID));

  service_->SetFaults(R"([{"request": "read", "code": "0x00980001"}])");
  EXPECT_EQ(Read(file, 0, 10), Failure(-KIV_ERR_IO));
  service_->Tell("expire_locks");
  client_->session.settings.lock_renewal_ms = 10;
  ASSERT_TRUE(Eventually([&] { return ClientLog().find("Failed to renew") != std::string::npos; }));
  EXPECT_EQ(Read(file, 0, 10), Failure(-KIV_ERR_WRONG_LOCK_ID));
}

TEST_F(Reading, ReadersOfOneFileShareAConnectionAndEachGetsItsOwnBytes) {
  orvel_file* file = StoredFile();
  const auto read_all_at_once = [&] {
    std::vector<kiv_co_ref> readers;
    for (int offset = 0; offset < 800'000; offset += 100'000) {
      readers.push_back(spawn(
          [&, offset] {
            std::string buffer(200'000, '?');
            EXPECT_EQ(orvel_file_pread(file, offset, buffer.size(), buffer.data()), buffer.size());
            EXPECT_TRUE(buffer == data_.substr(offset, buffer.size())) << offset;
          },
          kiv_co_ctx()));
    }
    for (const kiv_co_ref& reader : readers) kiv_co_join(reader);
  };
  In(read_all_at_once);
  EXPECT_EQ(Count("connections"), 1);

  service_->SetFaults(R"([{"request": "read", "nth": 3, "times": 4, "after_bytes": [0, 150000]}])");
  In(read_all_at_once);
}

TEST_P(ReadingInBoth, OneReadersCancellationDoesNotFailTheOthers) {
  orvel_file* file = StoredFile();
  service_->SetFaults(R"([{"request": "read", "nth": 1, "hold": true}])");
  const kiv_context_ref impatient = kiv_context_alloc(nullptr);
  auto first = Meanwhile([&] {
    return In([&] {
      kiv_co_set_ctx(impatient.get());
      char byte;
      return orvel_file_pread(file, 0, 1, &byte);
    });
  });
  ASSERT_TRUE(service_->WaitFor("held"));
  auto second = Meanwhile([&] { return Read(file, 0x123, 10); });
  ASSERT_TRUE(Eventually([&] { return ClientLog().find(".offset = 0x123") != std::string::npos; }));

  kiv_context_cancel(impatient.get());
  EXPECT_EQ(first.get(), -KIV_ERR_CANCELED);
  service_->Release();  // The first reader's answer must not be taken for the second's.
  EXPECT_EQ(second.get(), data_.substr(0x123, 10));
}

}  // namespace
