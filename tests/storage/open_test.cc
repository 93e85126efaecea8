#include "liborvel_client/proxy_file.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

constexpr char kOneFile[] = R"({"accounts": {"alice": {"files": {"1/a": "0123456789"}}}})";

using Opening = StorageTest;

TEST_F(Opening, GivesTheFilesInformationAndHoldsItsLockUntilTheClose) {
  Start(kOneFile);
  orvel_file* reader = Open("/1/a", kOrvelOpenRead);
  orvel_file* writer = Open("/1/a", kOrvelOpenWrite);
  orvel_file_info info;
  ASSERT_EQ(remote_orvel_file_get_info(reader, &info), 0);
  EXPECT_EQ(info.type, orvel_file_type::kRegular);
  EXPECT_EQ(info.size, 10);
  EXPECT_NEAR(info.mtime_ns / 1e9, time(nullptr), 600);
  EXPECT_EQ(orvel_file_get_path(reader),
            "orvel://" + service_->Gateway().HostPort + "/1#alice/1/a");
  EXPECT_EQ(Locks("1/a"), "01");

  // The pause before the next try outlasts the deadline, and the reason is not lost.
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenWrite, 3000), -KIV_ERR_LOCKED);
  EXPECT_EQ(Close(writer), 0);
  service_->Tell("expire_locks");
  EXPECT_EQ(Close(reader), 0);
}

TEST_F(Opening, RefusesWhatCannotWork) {
  Start(R"({"accounts": {"bob": {"read_only": true}},
            "gateway": {"capabilities": {"replace_locks_on_open": false}, "optional_open_feature": false}})");
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenRead | kOrvelOpenCreate), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(TryOpen("/a", kCreate), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(TryOpen("/1/a", kCreate | kOrvelOpenReplaceLocks), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(service_->Log("open").size(), 0);
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenRead), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(TryOpen("/1/a", kCreate | kOrvelOpenOptionalFeature), 0);
  EXPECT_EQ(service_->Log("open").size(), 3);

  service_->SetFaults(R"([{"request": "open", "answer": {"lock_id": 0}}])");
  EXPECT_EQ(TryOpen("/1/b", kCreate), -KIV_ERR_PROTOCOL);
  NewClient({.certificate = R"({"account": "bob"})"});
  EXPECT_EQ(TryOpen("/1/a", kCreate), -KIV_ERR_READ_ONLY);
}

IN_BOTH_VERSIONS(OpeningInBoth, StorageTest);

// The third pause is longer than the time that is left.
TEST_P(OpeningInBoth, AsksOnceMoreForALockedFileBeforeItsTimeIsUp) {
  Start(kOneFile);
  ASSERT_EQ(Connect(), 0);
  service_->Tell("leave_lock", R"({"path": "1/a", "seconds": 3})");
  EXPECT_EQ(TryOpen("/1/a", kOrvelOpenWrite, 7000), 0);
}

// Such a gateway closes the connection, and would do so again and again.
TEST_F(Opening, ANameThatIsTooLongForTheGatewayIsNotSent) {
  Start(R"({"faults": [{"request": "open", "do": "drop"}, {"request": "unlink", "do": "drop"},
                       {"request": "dirlist", "do": "drop"}]})");
  for (const std::string& path :
       {"/1/" + std::string(512, 'x'), "/" + std::string(256, 'x') + "/a"}) {
    EXPECT_EQ(TryOpen(path, kCreate, 5000), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(Delete(path), -KIV_ERR_INVALID_PARAMS);
  }
  EXPECT_THAT(List("/" + std::string(254, 'x')),
              testing::ElementsAre(Failure(-KIV_ERR_INVALID_PARAMS)));
  EXPECT_THAT(service_->Requests(), testing::ElementsAre("handshake"));
}

using Locking = StorageTest;

TEST_F(Locking, ATruncatingOpenLowersItsLockAtOnceWhateverElseIsOpen) {
  Start(kOneFile);
  Open("/1/older");
  Open("/1/a", kOrvelOpenWrite | kOrvelOpenTruncate);
  const Stopwatch watch;
  EXPECT_TRUE(Eventually([&] { return Locks("1/a") == "1"; }));
  EXPECT_LT(watch.Seconds(), 20);
  EXPECT_EQ(Stored("/1/a"), "");
}

TEST_F(Locking, AnExclusiveLockAskedForAfterATruncatingOpenIsNotLowered) {
  Start(kOneFile);
  In([&] {
    orvel_file* file = nullptr;
    ASSERT_EQ(orvel_file_open(client_, &file, "/1/a", kOrvelOpenWrite | kOrvelOpenTruncate), 0);
    EXPECT_EQ(orvel_file_change_lock_level(file, kOrvelLockExclusive), 0);
    kiv_co_sleep(200);
    EXPECT_EQ(Locks("1/a"), "2");
    EXPECT_EQ(orvel_file_close(file), 0);
  });
}

TEST_F(Locking, AFailedRaiseIsDroppedAndAFailedLoweringIsMadeUpFor) {
  Start(kOneFile);
  orvel_file* writer = Open("/1/a");
  orvel_file* reader = Open("/1/a", kOrvelOpenRead);
  EXPECT_EQ(remote_orvel_file_change_lock_level(reader, kOrvelLockWrite), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockRead), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockExclusive), -KIV_ERR_LOCKED);
  EXPECT_EQ(Close(reader), 0);
  EXPECT_EQ(Count("lock"), 1);

  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockExclusive), 0);
  service_->SetFaults(R"([{"request": "lock", "nth": 1, "code": "0x00980001"}])");
  EXPECT_EQ(remote_orvel_file_change_lock_level(writer, kOrvelLockWrite), -KIV_ERR_IO);
  EXPECT_TRUE(Eventually([&] { return Locks("1/a") == "1"; }));
}

TEST_F(Locking, ALoweringThatRunsOutOfTimeBehindARenewalIsMadeUpFor) {
  Start(R"({"faults": [{"request": "lock", "hold": true}]})");
  orvel_file* file = nullptr;
  In([&] {
    ASSERT_EQ(orvel_file_open(client_, &file, "/1/a", kCreate | kOrvelOpenTruncate), 0);
    // The renewal that was to lower the lock now keeps it exclusive.
    EXPECT_EQ(orvel_file_change_lock_level(file, kOrvelLockExclusive), 0);
  });
  EXPECT_TRUE(service_->WaitFor("held"));
  EXPECT_EQ(In([&] { return orvel_file_change_lock_level(file, kOrvelLockWrite); }, 100),
            -KIV_ERR_TIMEOUT);
  service_->Release();
  EXPECT_TRUE(Eventually([&] { return Locks("1/a") == "1"; }));
  EXPECT_EQ(Close(file), 0);
}

TEST_F(Locking, ALevelThatMayBeLostIsNotReportedAsHeld) {
  Start();
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(remote_orvel_file_change_lock_level(file, kOrvelLockExclusive), 0);
  // The gateway lowers the lock, but the client does not get to know.
  service_->SetFaults(R"([{"request": "lock", "nth": 1, "answer": {"invoke_id": 0}}])");
  In([&] {
    EXPECT_EQ(orvel_file_change_lock_level(file, kOrvelLockWrite), -KIV_ERR_PROTOCOL);
    EXPECT_EQ(orvel_file_change_lock_level(file, kOrvelLockExclusive), -KIV_ERR_PROTOCOL);
  });
  ASSERT_TRUE(Eventually([&] { return service_->Log("lock").size() == 3; }));
  EXPECT_EQ(service_->Log("lock")[2]["lock_level"], kOrvelLockWrite);

  file = Open("/1/b");
  service_->Tell("expire_locks");
  for (const int level : {kOrvelLockExclusive, kOrvelLockWrite})
    EXPECT_EQ(remote_orvel_file_change_lock_level(file, level), -KIV_ERR_WRONG_LOCK_ID);
}

TEST_F(Locking, ALockThatTheGatewayRefusesToRenewIsLeftAlone) {
  Start(R"({"faults": [{"request": "lock", "code": "0x00980411"}]})");
  Open("/1/a", kCreate | kOrvelOpenTruncate);
  ASSERT_TRUE(service_->WaitFor("gateway.lock"));
  In([] { kiv_co_sleep(500); });
  EXPECT_EQ(Count("lock"), 1);
}

TEST_F(Locking, ARenewalThatHangsDoesNotKeepACloseBeyondItsDeadline) {
  Start(R"({"faults": [{"request": "lock", "do": "silence"}]})");
  ShortenCloseGrace();
  orvel_file* file = Open("/1/a", kCreate | kOrvelOpenTruncate);
  ASSERT_TRUE(service_->WaitFor("gateway.lock"));
  const Stopwatch watch;
  EXPECT_EQ(Close(file, 200), -KIV_ERR_TIMEOUT);
  EXPECT_LT(watch.Seconds(), 15);
}

// Early enough for an outage of most of a lock's minute.
TEST_F(Locking, LocksAreRenewedEveryTenSecondsAlsoOverANewConnection) {
  Start();
  Open("/1/a");
  Open("/1/b");
  service_->Tell("drop_connections");
  const Stopwatch watch;
  ASSERT_TRUE(Eventually([&] { return Count("lock") >= 2; }));
  EXPECT_THAT(watch.Seconds(), testing::AllOf(testing::Gt(8), testing::Lt(19)));
  EXPECT_EQ(Count("lock"), 2);
}

TEST_F(Locking, ManyLocksAreKeptOverASlowLink) {
  constexpr int kFiles = 60;
  Start(R"({"gateway": {"lease": 5}})");
  ASSERT_EQ(Connect(), 0);
  client_->session.settings.lock_renewal_ms = 1000;
  In([&] {
    std::vector<kiv_co_ref> opens;
    std::vector<orvel_file*> files(kFiles);
    for (orvel_file*& file : files) {
      const std::string path = "/1/" + std::to_string(&file - files.data());
      opens.push_back(kiv_co_create(
          kiv_co_ctx(), [&, path] { return orvel_file_open(client_, &file, path, kCreate); }));
    }
    for (const kiv_co_ref& open : opens) ASSERT_EQ(kiv_co_join(open), 0);
    service_->SetFaults(R"([{"request": "lock", "delay": 0.15}])");
    kiv_co_sleep(10'000);
    service_->SetFaults("[]");
    for (orvel_file* file : files) {
      const iovec piece = {const_cast<char*>("data"), 4};
      EXPECT_EQ(orvel_file_append(file, &piece, 1), 4);
    }
    for (orvel_file* file : files) EXPECT_EQ(orvel_file_close(file), 0);
  });
}

using Punching = StorageTest;
IN_BOTH_VERSIONS(PunchingInBoth, StorageTest);

TEST_P(PunchingInBoth, ZeroesTheRangesAndLeavesTheLockAsItWasAlsoInDataNotYetSynced) {
  Start();
  orvel_file* file = Open("/1/a", kCreate | kOrvelOpenTruncate);
  std::string data(40'000, 'x');
  ASSERT_EQ(Append(file, data), 0);
  std::vector<orvel_punch_range> ranges;
  for (uint64_t i = 0; i < 16385; ++i) {
    ranges.push_back({2 * i, 1});
    data[2 * i] = '\0';
  }
  ASSERT_EQ(remote_orvel_file_punch_holes(file, ranges.size(), ranges.data()), 0);
  EXPECT_EQ(Count("punch_holes"), 2);
  EXPECT_EQ(Locks("1/a"), "1");
  EXPECT_TRUE(Read(file, 0, data.size()) == data);
}

TEST_F(Punching, RefusesRangesBeyondTheFileAndInATailThatTheGatewayCannotPunch) {
  Start(R"({"accounts": {"alice": {"files": {"1/a": "0123456789"}}},
            "gateway": {"capabilities": {"punch_hole_tail": false}}})");
  orvel_file* file = Open("/1/a");
  const auto punch = [&](orvel_punch_range range) {
    return remote_orvel_file_punch_holes(file, 1, &range);
  };
  EXPECT_EQ(punch({5, 6}), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(punch({5, UINT64_MAX - 1}), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(punch({5, 5}), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(Count("lock") + Count("punch_holes"), 0);
}

using ProxyHandles = StorageTest;

TEST_F(ProxyHandles, LeaveTheLockToTheirOwnerAndAskTheGatewayForTheSize) {
  Start(kOneFile);
  NewClient({.token = service_->Account("token")});
  orvel_file* first = nullptr;
  orvel_file* second = nullptr;
  ASSERT_EQ(In([&] { return orvel_proxy_open(client_, &first, "/1/a", 0, kOrvelLockWrite); }), 0);
  EXPECT_EQ(In([&] { return orvel_proxy_open(client_, &second, "/1/a", 0, kOrvelLockWrite); }),
            -KIV_ERR_LOCKED);
  EXPECT_EQ(In([&] { return orvel_proxy_change_lock_level(first, kOrvelLockExclusive); }), 0);
  const uint64_t lock_id = orvel_proxy_get_lock_id(first);
  ASSERT_EQ(Append(first, "ab"), 0);
  ASSERT_EQ(Close(first), 0);
  EXPECT_EQ(Locks("1/a"), "2");

  ASSERT_EQ(In([&] { return orvel_proxy_open_lock(client_, &second, "/1/a", lock_id); }), 0);
  uint64_t size = 0;
  EXPECT_EQ(remote_orvel_file_get_size(second, &size), 0);
  EXPECT_EQ(size, 12);
  EXPECT_EQ(Read(second, 8, 100), "89ab");

  // It has kept nothing to send again.
  service_->SetFaults(R"([{"request": "append", "ack": "lost"}])");
  EXPECT_EQ(Append(second, "cd"), 0);
  EXPECT_EQ(Sync(second), -KIV_ERR_NET);
  EXPECT_EQ(Sync(second), -KIV_ERR_NO_LEASE);
  EXPECT_EQ(In([&] { return orvel_file_renounce_ownership(second); }), 0);
  EXPECT_EQ(In([&] { return orvel_proxy_lock_release(second); }), 0);
  EXPECT_EQ(Close(second), -KIV_ERR_NO_LEASE);
  EXPECT_EQ(Locks("1/a"), "");
}

}  // namespace
