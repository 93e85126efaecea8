// Links that die in ways of which nobody is told, and that die again and again.

#include <linux/filter.h>
#include <sys/socket.h>

#include "libkiv_io/format.h"
#include "platform/unique_fd.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using namespace std::chrono_literals;

// Until a dead link is given up, in place of half a minute.
constexpr auto kLinkTimeout = 2s;
constexpr double kSoonAfter = kLinkTimeout.count() + 5;

void ShortenLinkTimeout(orvel_client* client) {
  client->session.settings.link_timeout_ms = std::chrono::milliseconds(kLinkTimeout).count();
}

// The service makes its sockets deaf with one; some hosts refuse it.
bool TakesFilter() {
  sock_filter take_nothing = {BPF_RET, 0, 0, 0};
  const sock_fprog program = {1, &take_nothing};
  const Platform::UniqueFd probe(socket(AF_INET, SOCK_STREAM, 0));
  return setsockopt(probe.Get(), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0;
}

class DyingLinks : public StorageTest {
 protected:
  int Stat() {
    orvel_file_info info;
    return In([&] { return orvel_file_get_info_path(client_, "/1/b", &info); });
  }
};

IN_BOTH_VERSIONS(DyingLinksInBoth, DyingLinks);

// As after a changed network, or in a router that has forgotten the connection.
TEST_P(DyingLinksInBoth, ARequestOutlivesALinkWhosePacketsAreLost) {
  if (!TakesFilter()) GTEST_SKIP() << "no socket takes a filter here";
  StartWithFiles();
  ShortenLinkTimeout(client_);
  ASSERT_EQ(Stat(), 0);
  service_->Tell("strand_connections");
  const Stopwatch watch;
  EXPECT_EQ(Stat(), 0);
  EXPECT_EQ(Stat(), 0);
  EXPECT_LT(watch.Seconds(), kSoonAfter);
}

TEST_P(DyingLinksInBoth, AWriteOutlivesALinkWhosePacketsAreLost) {
  if (!TakesFilter()) GTEST_SKIP() << "no socket takes a filter here";
  Start();
  ShortenLinkTimeout(client_);
  const std::string data = RandomBytes(12 * kMiB);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data.substr(0, 6 * kMiB)), 0);
  service_->Tell("strand_connections");
  const Stopwatch watch;
  ASSERT_EQ(Append(file, data.substr(6 * kMiB)), 0);
  ASSERT_EQ(Sync(file), 0);
  EXPECT_LT(watch.Seconds(), kSoonAfter);
  EXPECT_TRUE(Stored("/1/a") == data);
}

// The proxy lives and acknowledges all packets, so only the gateway's silence tells.
TEST_F(Version2Test, ARequestOutlivesALinkThatDiesBehindAProxy) {
  if (!TakesFilter()) GTEST_SKIP() << "no socket takes a filter here";
  Start();
  remote_orvel_client_set_http_proxy(client_, service_->AddressOf("proxy").HostPort, nullptr);
  ShortenLinkTimeout(client_);
  ASSERT_THAT(List("/"), testing::ElementsAre("1"));
  service_->Tell("strand_connections");
  const Stopwatch watch;
  EXPECT_THAT(List("/"), testing::ElementsAre("1"));
  EXPECT_LT(watch.Seconds(), kSoonAfter + kLinkTimeout.count());
}

// Each new link would have to carry the same bytes again, and would not get further.
TEST_F(Version2Test, AWriteThatTakesLongBehindAProxyKeepsItsLink) {
  Start(R"({"faults": [{"request": "append", "rate": 100000}]})");
  remote_orvel_client_set_http_proxy(client_, service_->AddressOf("proxy").HostPort, nullptr);
  client_->session.settings.link_timeout_ms = 500;
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, RandomBytes(512 * kKiB)), 0);
  EXPECT_EQ(Sync(file), 0);
  EXPECT_EQ(Count("connections"), 1);
}

TEST_F(DyingLinks, ALockOutlivesALinkThatDiesBehindAProxy) {
  if (!TakesFilter()) GTEST_SKIP() << "no socket takes a filter here";
  Start(R"({"gateway": {"lease": 20}})");
  remote_orvel_client_set_http_proxy(client_, service_->AddressOf("proxy").HostPort, nullptr);
  client_->session.settings.lock_renewal_ms = 2000;
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "data"), 0);
  EXPECT_TRUE(service_->WaitFor("gateway.lock", 1));
  service_->Tell("strand_connections");
  const int64_t renewals = Count("lock");
  EXPECT_TRUE(service_->WaitFor("gateway.lock", renewals + 2));
  EXPECT_EQ(Locks("1/a"), "1");
}

// The first attempts at a renewal are short for the sake of links that have died.
TEST_F(DyingLinks, AGatewayThatIsSlowToRenewALockIsWaitedFor) {
  Start();
  orvel_file* file = Open("/1/a");
  client_->session.settings.lock_attempt_ms = 500;
  service_->SetFaults(R"([{"request": "lock", "delay": 1.2}])");
  const auto raise = [&] { return orvel_file_change_lock_level(file, kOrvelLockExclusive); };
  EXPECT_EQ(In(raise, 20'000), 0);
}

// It still acknowledges probes, so the link is not dead.
TEST_F(Version2Test, AGatewayThatTakesNoDataKeepsItsLink) {
  Start(R"({"faults": [{"request": "append", "nth": 2, "do": "stop_reading"}]})");
  ShortenLinkTimeout(client_);
  const std::string data = RandomBytes(24 * kMiB);
  orvel_file* file = Open("/1/a");
  auto written = Meanwhile([&] {
    const int error = Append(file, data);
    return error ? error : Sync(file);
  });
  EXPECT_EQ(written.wait_for(3 * kLinkTimeout), std::future_status::timeout);
  EXPECT_EQ(Count("connections"), 1);
  service_->Release();
  EXPECT_EQ(written.get(), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
  EXPECT_EQ(Count("connections"), 1);
}

TEST_P(DyingLinksInBoth, LinksThatCarryLittleStillGetAllAcross) {
  constexpr int kEach = kMiB * 5 / 4;
  Start(kiv_format(
      R"({"faults": [{"server": "gateway", "request": "connect", "after_bytes": %d}]})", kEach));
  const std::string data = RandomBytes(8 * kMiB);
  orvel_file* file = Open("/1/a");
  const Stopwatch watch;
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  EXPECT_TRUE(Stored("/1/a") == data);
  const double writing = watch.Seconds();
  EXPECT_LT(writing, 20);
  EXPECT_TRUE(Read(file, 0, 4 * kMiB) == data.substr(0, 4 * kMiB));
  EXPECT_TRUE(Read(file, 4 * kMiB, 4 * kMiB) == data.substr(4 * kMiB));
  EXPECT_LT(watch.Seconds() - writing, 20);
}

// A whole answer, or under version 1 a whole sample, must come on one link.
TEST_P(DyingLinksInBoth, AReadGetsAcrossLinksThatCarryLessThanAMebibyte) {
  Start();
  const std::string data = RandomBytes(4 * kMiB);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  service_->SetFaults(R"([{"server": "gateway", "request": "connect", "after_bytes": 300000}])");
  service_->Tell("drop_connections");
  EXPECT_TRUE(Read(file, 0, data.size()) == data);
  // 14 carry the bytes alone. Seconds would tell more of the machine.
  EXPECT_LT(Count("connections"), 50);
}

TEST_F(Version2Test, ALinkThatWasCutWhileItWasIdleSlowsNoReads) {
  Start();
  const std::string data = RandomBytes(4 * kMiB);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Close(file), 0);
  NewClient();
  file = Open("/1/a", kOrvelOpenRead);
  service_->Tell("drop_connections");
  service_->SetFaults(R"([{"request": "pread", "hold": true}])");
  auto read = Meanwhile([&] { return Read(file, 0, data.size()); });
  EXPECT_TRUE(service_->WaitFor("held", 4));
  service_->Release();
  EXPECT_TRUE(read.get() == data);
  EXPECT_EQ(Count("pread"), 4);
}

TEST_F(Version2Test, SmallReadsAreAsQuickAsBeforeAfterALinkHasBroken) {
  constexpr size_t kRead = 4 * kKiB;
  Start();
  const std::string data = RandomBytes(300 * kRead);
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, data), 0);
  ASSERT_EQ(Sync(file), 0);
  // 300 of them in 32 coroutines.
  const auto read_all = [&] {
    const Stopwatch watch;
    size_t taken = 0;
    const auto reader = [&] {
      for (std::string buffer(kRead, '?'); taken < data.size();) {
        const size_t offset = taken;
        taken += kRead;
        ASSERT_EQ(orvel_file_pread(file, offset, kRead, buffer.data()), kRead);
        ASSERT_TRUE(data.compare(offset, kRead, buffer) == 0);
      }
    };
    In([&] {
      std::vector<kiv_co_ref> readers;
      for (int i = 0; i < 32; ++i) readers.push_back(spawn(reader, kiv_co_ctx()));
      for (const kiv_co_ref& each : readers) kiv_co_join(each);
    });
    return watch.Seconds();
  };
  constexpr char kSlow[] = R"({"request": "pread", "delay": 0.03})";
  service_->SetFaults(kiv_format("[%s]", kSlow));
  const double before = read_all();
  service_->SetFaults(kiv_format(R"([%s, {"request": "pread", "nth": 1, "do": "drop"}])", kSlow));
  const double meanwhile = read_all();
  const double after = read_all();
  std::cout << "before a break: " << before << " s, with it: " << meanwhile
            << " s, after it: " << after << " s\n";
  EXPECT_EQ(Count("cuts"), 1);
  EXPECT_LT(after, 2 * before + 1);
}

TEST_P(DyingLinksInBoth, ACloseWhoseTimeIsUpBetweenTwoLinksWaitsForTheNext) {
  Start();
  orvel_file* file = Open("/1/a");
  service_->SetFaults(R"([{"request": "append", "nth": 1, "do": "drop"},
                          {"request": "handshake", "delay": 1}])");
  ASSERT_EQ(Append(file, "data"), 0);
  EXPECT_EQ(Close(file, 500), 0);
  EXPECT_EQ(Stored("/1/a"), "data");
  EXPECT_EQ(Locks("1/a"), "");
}

TEST_P(DyingLinksInBoth, ACloseThatGoesOnBehindItsDeadlineCanBeCancelled) {
  Start(R"({"faults": [{"request": "append", "ack": "withheld"}]})");
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "data"), 0);
  const kiv_context_ref work = run_in(process_, [] { return kiv_context_alloc(nullptr); });
  auto closed = Meanwhile([&] {
    return run_in(process_, [&] {
      const kiv_co_ctx_scope scope(work.get());
      kiv_co_ctx_set_timeout_(100);
      return Close(file);
    });
  });
  EXPECT_EQ(closed.wait_for(1s), std::future_status::timeout);
  kiv_context_cancel(work.get());
  EXPECT_EQ(closed.wait_for(5s), std::future_status::ready);
  EXPECT_LT(closed.get(), 0);
}

TEST_F(Version2Test, WhoeverWritesLearnsWhyTheGatewayRefuses) {
  for (const int code : {KIV_ERR_GATEWAY, KIV_ERR_RESOURCE_LIMIT}) {
    SCOPED_TRACE(code);
    Start(kiv_format(R"({"faults": [{"request": "append", "code": %d}]})", -code));
    orvel_file* file = Open("/1/a");
    ASSERT_EQ(Append(file, "data"), 0);
    EXPECT_EQ(Sync(file, 5000), -code);
    EXPECT_EQ(Close(file, 5000), -code);
  }
}

}  // namespace
