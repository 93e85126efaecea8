#include "libkiv_stats/prometheus.h"

#include <dlfcn.h>
#include <netdb.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <set>

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_stats/metric.h"
#include "libkiv_stats/testing/http_client.h"
#include "libkiv_stats/testing/text_of.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_dir.h"

// "gateway.test" has the address 127.0.0.2 and, later, 127.0.0.1 as well.
static std::atomic<bool> gateway_has_moved = false;
static std::atomic<bool> name_servers_are_silent = false;

extern "C" int getaddrinfo(const char* host, const char* port, const addrinfo* hints,
                           addrinfo** list) {
  static const auto look_up =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (host != std::string_view("gateway.test")) return look_up(host, port, hints, list);
  if (hints->ai_flags & AI_NUMERICHOST) return EAI_NONAME;
  while (name_servers_are_silent) usleep(1000);
  const int result = look_up("127.0.0.2", port, hints, list);
  if (!gateway_has_moved) return result;
  while (*list) list = &(*list)->ai_next;
  return look_up("127.0.0.1", port, hints, list);
}

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::MatchesRegex;
using testing::StartsWith;
using TestSupport::ReadFile;
using TestSupport::TempDir;

const std::string kRequest = "GET /metrics HTTP/1.1\r\n\r\n";
const std::string kMessage =
    "Content-Length: 47\r\n"
    "Content-Type: application/openmetrics-text; version=1.0.0; charset=utf-8\r\n\r\n"
    "# HELP up Is up.\n# TYPE up gauge\nup 1234\n# EOF\n";
const std::string kAnswer = "HTTP/1.1 200 OK\r\n" + kMessage;

struct Exporter : kiv_prometheus {
  Exporter() { kiv_stats_set(gauge.get(), 1234); }
  ~Exporter() { kiv_prometheus_stop(this); }

  kiv_netaddr Serve() {
    kiv_netaddr address = AnyLoopbackPort();
    EXPECT_EQ(kiv_prometheus_start(this, address), 0);
    return address;
  }

  void AwaitPasses(int count) {
    for (const int wanted = passes + count; passes < wanted;) kiv_co_sleep(1);
  }

  const CapturedLog log;
  int passes = 0;
  const kiv_stats_metric_ptr gauge{kiv_stats_new_gauge(this, "up", "Is up.")};
  const kiv_stats_collector_ptr collector{kiv_stats_add_collector(this, [this] { ++passes; })};
};

std::set<std::string> FilesIn(const TempDir& folder) {
  std::set<std::string> paths;
  for (const auto& entry : std::filesystem::directory_iterator(folder.Path()))
    paths.insert(entry.path());
  return paths;
}

CO_TEST(Scrape, ARequestMayComeByteByByteOrBeLong) {
  Exporter exporter;
  const kiv_netaddr address = exporter.Serve();
  const kiv_co_file_ptr slow = Send(address, "");
  for (const char byte : std::string("GET /metrics HTTP/1.1\r\nHost: x\r\n\r\n")) {
    ASSERT_TRUE(kiv_co_file_write(*slow, &byte, 1).ok());
    kiv_co_sleep(2);
  }
  EXPECT_EQ(ReadToEnd(*slow), kAnswer);
  const std::string filler(1'000'000, 'x');
  EXPECT_EQ(ReadToEnd(*Send(address, "GET /metrics HTTP/1.1\r\nX: " + filler + "\r\n\r\n")),
            kAnswer);
  EXPECT_THAT(exporter.log.Lines(), ElementsAre());
}

CO_TEST(Scrape, ALargeTextArrivesWhole) {
  Exporter exporter;
  const kiv_stats_metric_ptr family(kiv_stats_new_gauge_v(&exporter, "many", "", {"n"}));
  for (int n = 0; n < 1000; ++n)
    kiv_stats_incv(family.get(), {std::to_string(n) + std::string(1000, 'x')});
  const std::string answer = ReadToEnd(*Send(exporter.Serve(), kRequest));
  const std::string body = answer.substr(answer.find("\r\n\r\n") + 4);
  EXPECT_TRUE(body == TextOf(exporter));
  EXPECT_TRUE(
      answer.starts_with("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size())));
}

CO_TEST(Scrape, OtherRequestsGetNoAnswer) {
  Exporter exporter;
  const kiv_netaddr address = exporter.Serve();
  EXPECT_EQ(ReadToEnd(*Send(address, "GET /other HTTP/1.1\r\n\r\n")), "");
  EXPECT_EQ(ReadToEnd(*Send(address, "P")), "");

  const kiv_co_file_ptr cut = Send(address, "GET /metrics HTTP/1.1\r\n");
  EXPECT_EQ(kiv_sock_shutdown(kiv_co_file_sock(*cut), kiv_shutdown::write), KIV_OK);
  EXPECT_EQ(ReadToEnd(*cut), "");

  const kiv_co_file_ptr endless = Send(address, "GET /metrics HTTP/1.1\r\n");
  const std::string filler(4096, 'x');
  while (kiv_co_file_write(*endless, filler.data(), filler.size()).ok()) {
  }
  EXPECT_EQ(ReadToEnd(*endless), "");
  EXPECT_THAT(
      exporter.log.Lines(),
      ElementsAre("prometheus: received invalid request", "prometheus: received invalid request",
                  "prometheus: received incomplete request", "prometheus: request is too large"));
}

CO_TEST(Scrape, ASilentClientHoldsUpNeitherOthersNorTheStop) {
  Exporter exporter;
  kiv_netaddr address = exporter.Serve();
  const kiv_co_file_ptr silent = Send(address, "");
  EXPECT_EQ(ReadToEnd(*Send(address, kRequest)), kAnswer);
  kiv_prometheus rival;
  EXPECT_LT(kiv_prometheus_start(&rival, address), 0);

  kiv_prometheus_stop(&exporter);
  EXPECT_EQ(ReadToEnd(*silent), "");
  // Cancelled, and not timed out.
  EXPECT_THAT(exporter.log.Lines(),
              ElementsAre(StartsWith("prometheus: failed to listen on '127.0.0.1:"),
                          "prometheus: failed to read request: Operation canceled"));
  kiv_prometheus_stop(&exporter);
  EXPECT_EQ(ReadToEnd(*Send(exporter.Serve(), kRequest)), kAnswer);
}

CO_TEST(Scrape, SilentClientsMakeRoomForOthers) {
  Exporter exporter;
  const kiv_netaddr address = exporter.Serve();
  const kiv_co_file_ptr slow = Send(address, "");
  std::vector<kiv_co_file_ptr> silent;
  for (int i = 0; i < 100; ++i) {
    silent.push_back(Send(address, ""));
    if (i % 10 == 0) {
      ASSERT_TRUE(kiv_co_file_write(*slow, &kRequest[i / 10], 1).ok());
    }
    kiv_co_sleep(1);
  }
  // Those that were silent for longest have been closed, and no other.
  EXPECT_EQ(ReadToEnd(*silent[80]), "");
  EXPECT_EQ(ReadToEnd(*Send(address, kRequest)), kAnswer);
  ASSERT_TRUE(kiv_co_file_write(*slow, &kRequest[10], kRequest.size() - 10).ok());
  EXPECT_EQ(ReadToEnd(*slow), kAnswer);
  ASSERT_TRUE(kiv_co_file_write(*silent[99], kRequest.data(), kRequest.size()).ok());
  EXPECT_EQ(ReadToEnd(*silent[99]), kAnswer);
}

CO_TEST(Scrape, WithoutDescriptorsTheListenerPausesAndThenGoesOn) {
  Exporter exporter;
  const kiv_netaddr address = exporter.Serve();
  EXPECT_EQ(ReadToEnd(*Send(address, kRequest)), kAnswer);
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const int next = dup(STDERR_FILENO);
  close(next);
  const rlimit only_one_more = {static_cast<rlim_t>(next) + 1, usual.rlim_max};
  const uint64_t start = get_abs_time_ms();
  setrlimit(RLIMIT_NOFILE, &only_one_more);
  const kiv_co_file_ptr client = Send(address, kRequest);
  while (exporter.log.Lines().size() < 3) kiv_co_sleep(10);
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_GE(get_abs_time_ms() - start, 190u);
  EXPECT_EQ(ReadToEnd(*client), kAnswer);
}

// What has been pushed. A reverse proxy would take a socket that is half closed after it for a
// client that has gone.
std::string ReadPush(kiv_co_file& socket) {
  std::string request;
  for (char byte; !request.ends_with("# EOF\n") && kiv_co_file_read(socket, &byte, 1).count() == 1;)
    request += byte;
  const kiv_co_ctx_scope scope;
  kiv_co_ctx_set_timeout_(20);
  char byte;
  EXPECT_TRUE(kiv_co_file_read(socket, &byte, 1).failed()) << "half closed";
  return request;
}

CO_TEST(Push, RefusesWrongSettings) {
  Exporter exporter;
  const std::pair<kiv_prometheus_push_params, int> cases[] = {
      {{"127.0.0.1", "job", 1}, -KIV_ERR_INVALID},
      {{"127.0.0.1:9", "", 1}, -KIV_ERR_INVALID},
      {{"127.0.0.1:9", "a/b", 1}, -KIV_ERR_INVALID},
      {{"127.0.0.1:9", "a\r\n", 1}, -KIV_ERR_INVALID},
      {{"127.0.0.1:9", "job", 0}, -KIV_ERR_INVALID},
      {{"127.0.0.1:port", "job", 1}, -KIV_ERR_RESOLVE}};
  for (const auto& [params, result] : cases)
    EXPECT_EQ(kiv_prometheus_start_push(&exporter, params), result) << params.address << params.job;
}

CO_TEST(Push, GoesOnAfterEveryKindOfAnswer) {
  kiv_netaddr address = AnyLoopbackPort();
  kiv_co_file_ptr listener, socket;
  ASSERT_EQ(kiv_co_listen(address, listener), KIV_OK);
  ASSERT_EQ(kiv_sock_getsockname(kiv_co_file_sock(*listener), address), KIV_OK);
  Exporter exporter;
  ASSERT_EQ(kiv_prometheus_start_push(&exporter, {kiv_format_netaddr(address), "a-b", 1}), 0);

  std::set<std::string> requests;
  for (const std::string_view answer :
       {"HTTP/1.1 400 Bad Request\r\n\r\n", "HTTP/1.1 200 OK\r\n", "", "no\x1b[2J"}) {
    ASSERT_EQ(kiv_co_accept(*listener, socket), KIV_OK);
    requests.insert(ReadPush(*socket));
    EXPECT_TRUE(kiv_co_file_write(*socket, answer.data(), answer.size()).ok());
    socket.reset();
  }
  ASSERT_EQ(kiv_co_accept(*listener, socket), KIV_OK);
  EXPECT_THAT(requests, ElementsAre(AllOf(
                            MatchesRegex("PUT /metrics/job/a-b/instance/[0-9a-f]{32} HTTP/1.1\r.*"),
                            EndsWith(" HTTP/1.1\r\nHost: 127.0.0.1\r\n" + kMessage))));
  EXPECT_THAT(
      exporter.log.Lines(),
      ElementsAre("prometheus: unexpected response 'HTTP/1.1 400 Bad Request'",
                  "prometheus: unexpected response ''", "prometheus: unexpected response 'no'"));
}

// Both wait out the same ten seconds.
CO_TEST(Exporter, ASilentPeerIsGivenUpAndTheExportGoesOn) {
  kiv_netaddr gateway = AnyLoopbackPort();
  kiv_co_file_ptr listener, first_push, second_push;
  ASSERT_EQ(kiv_co_listen(gateway, listener), KIV_OK);
  ASSERT_EQ(kiv_sock_getsockname(kiv_co_file_sock(*listener), gateway), KIV_OK);
  Exporter exporter;
  kiv_prometheus pusher;
  const uint64_t start = get_abs_time_ms();
  ASSERT_EQ(kiv_prometheus_start_push(&pusher, {kiv_format_netaddr(gateway), "job", 1}), 0);
  EXPECT_EQ(kiv_co_accept(*listener, first_push), KIV_OK);

  const kiv_netaddr address = exporter.Serve();
  EXPECT_EQ(ReadToEnd(*Send(address, "")), "");
  EXPECT_GE(get_abs_time_ms() - start, 9'900u);
  EXPECT_EQ(ReadToEnd(*Send(address, kRequest)), kAnswer);
  EXPECT_EQ(kiv_co_accept(*listener, second_push), KIV_OK);
  EXPECT_THAT(ReadPush(*second_push), EndsWith("# EOF\n"));
  kiv_prometheus_stop(&pusher);
}

CO_TEST(Push, LooksTheGatewayUpAgainTriesAllItsAddressesAndKeepsThem) {
  kiv_netaddr address = AnyLoopbackPort();
  kiv_co_file_ptr listener, socket;
  ASSERT_EQ(kiv_co_listen(address, listener), KIV_OK);
  ASSERT_EQ(kiv_sock_getsockname(kiv_co_file_sock(*listener), address), KIV_OK);
  Exporter exporter;
  const std::string gateway = "gateway.test:" + std::to_string(address.port);
  ASSERT_EQ(kiv_prometheus_start_push(&exporter, {gateway, "job", 1}), 0);
  while (exporter.log.Lines().empty()) kiv_co_sleep(1);
  EXPECT_THAT(exporter.log.Lines()[0],
              StartsWith("prometheus: failed to connect to '" + gateway + "': "));

  gateway_has_moved = true;
  const kiv_co_ctx_scope scope;
  kiv_co_ctx_set_timeout_(60'000);
  ASSERT_EQ(kiv_co_accept(*listener, socket), KIV_OK);
  name_servers_are_silent = true;
  EXPECT_THAT(ReadPush(*socket), EndsWith("# EOF\n"));
  socket.reset();
  ASSERT_EQ(kiv_co_accept(*listener, socket), KIV_OK) << "the last addresses serve";
  name_servers_are_silent = false;
}

CO_TEST(LogFile, EveryStartLeavesAWholeFileOfItsOwn) {
  const TempDir folder;
  Exporter exporter;
  for (int start = 0; start < 2; ++start) {
    ASSERT_EQ(kiv_prometheus_start_logging(&exporter, folder / "log", 1), 0);
    exporter.AwaitPasses(2);
    kiv_prometheus_stop(&exporter);
  }
  EXPECT_EQ(FilesIn(folder).size(), 2u);
  for (const std::string& path : FilesIn(folder)) {
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    EXPECT_THAT(ReadFile(path), MatchesRegex("# HELP up Is up.\n# TYPE up gauge\n"
                                             "(up 1234 [0-9]+\\.[0-9]{3}\n){2,}# EOF\n"));
  }
}

CO_TEST(LogFile, ANameThatIsTakenIsLeftAlone) {
  EXPECT_EQ(kiv_log_format_filename_ts("a", ".b", 42, 951'782'405'007),
            "a.20000229-000005.007.42.b");
  const TempDir folder;
  const auto name_at = [&](uint64_t time_ms) {
    return kiv_log_format_filename_ts(folder / "log", ".openmetrics", getpid(), time_ms);
  };
  const uint64_t now = get_real_time_ms();
  for (uint64_t ahead = 0; ahead < 1000; ++ahead) TestSupport::WriteFile(name_at(now + ahead), "");
  const size_t taken = FilesIn(folder).size();

  Exporter exporter;
  ASSERT_EQ(kiv_prometheus_start_logging(&exporter, folder / "log", 1), 0);
  kiv_prometheus_stop(&exporter);
  EXPECT_EQ(FilesIn(folder).size(), taken + 1);
  EXPECT_THAT(ReadFile(*FilesIn(folder).rbegin()), EndsWith("# EOF\n"));
}

CO_TEST(LogFile, AFailedWriteEndsItWithoutTheMarkOfAWholeFile) {
  const TempDir folder;
  Exporter exporter;
  std::signal(SIGXFSZ, SIG_IGN);
  {
    const TestSupport::FullDisk disk(100);
    ASSERT_EQ(kiv_prometheus_start_logging(&exporter, folder / "log", 1), 0);
    while (exporter.log.Lines().empty()) kiv_co_sleep(1);
  }
  kiv_prometheus_stop(&exporter);
  EXPECT_THAT(exporter.log.Lines(),
              ElementsAre("prometheus: log file write failed: File too large"));
  EXPECT_EQ(ReadFile(*FilesIn(folder).begin()).size(), 100u);
  EXPECT_EQ(kiv_prometheus_start_logging(&exporter, folder / "log", 0), -KIV_ERR_INVALID);
  EXPECT_EQ(kiv_prometheus_start_logging(&exporter, folder / "no/log", 1), -KIV_ERR_NOT_FOUND);
}

}  // namespace
