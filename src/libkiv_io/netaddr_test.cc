#include "libkiv_io/netaddr.h"

#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "libkiv_io/clock.h"
#include "libkiv_io/testing/co_test.h"
#include "platform/unique_fd.h"
#include "tests/support/temp_dir.h"

namespace {

using TestSupport::WriteFile;

CO_TEST(Netaddr, ParsesHostsWithAndWithoutPort) {
  const std::pair<const char*, const char*> cases[] = {
      {"127.0.0.1", "127.0.0.1:44445"},
      {"127.0.0.1:80", "127.0.0.1:80"},
      {"::1", "[::1]:44445"},
      {"[::1]", "[::1]:44445"},
      {"[::1]:65535", "[::1]:65535"},
      {"", ""},
      {":80", ""},
      {"127.0.0.1:", ""},
      {"127.0.0.1:65536", ""},
      {"127.0.0.1:http", ""},
      {"127.0.0.1:-1", ""},
      {"[::1", ""},
      {"[::1]80", ""},
  };
  for (const auto& [text, expected] : cases) {
    std::vector<kiv_netaddr> addresses;
    const kiv_sys_result result = kiv_co_parse_netaddr_port_multi(text, "44445", addresses);
    EXPECT_EQ(result.errno_value(), *expected ? 0 : EINVAL) << text;
    EXPECT_EQ(addresses.empty() ? "" : kiv_format_netaddr(addresses[0]), expected);
  }
  kiv_netaddr address;
  EXPECT_EQ(kiv_co_parse_netaddr("127.0.0.1", address).errno_value(), EINVAL);
}

// Moves this process into a network of its own, whose one name server takes questions and
// answers only when it is told to. The resolver gives up after half a minute.
class DeadNameServer {
 public:
  // False where such a network cannot be had.
  bool start() {
    const std::string user = std::to_string(geteuid()), group = std::to_string(getegid());
    if (unshare(CLONE_NEWNET | CLONE_NEWNS) != 0) {
      if (unshare(CLONE_NEWUSER | CLONE_NEWNET | CLONE_NEWNS) != 0) return false;
      WriteFile("/proc/self/setgroups", "deny");
      WriteFile("/proc/self/uid_map", user + ' ' + user + " 1");
      WriteFile("/proc/self/gid_map", group + ' ' + group + " 1");
    }
    server_.Reset(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0));
    ifreq loopback{.ifr_ifrn = {"lo"}};
    loopback.ifr_flags = IFF_UP;
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53)};
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return ioctl(server_.Get(), SIOCSIFFLAGS, &loopback) == 0 &&
           bind(server_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
           mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           replace("/etc/resolv.conf", "nameserver 127.0.0.1\noptions timeout:30 attempts:1\n") &&
           replace("/etc/nsswitch.conf", "hosts: files dns\n");
  }

  // Adds the names that somebody has asked for, without their domain, and then denies them.
  void answer(std::set<std::string>& asked) const {
    constexpr int kLengthOfName = 12;
    char packet[512];
    sockaddr_in resolver;
    socklen_t size = sizeof resolver;
    auto* peer = reinterpret_cast<sockaddr*>(&resolver);
    for (ssize_t length; (length = recvfrom(server_.Get(), packet, sizeof packet, 0, peer, &size)) >
                         kLengthOfName;) {
      asked.emplace(&packet[kLengthOfName + 1], packet[kLengthOfName]);
      packet[2] |= '\x80';
      packet[3] = '\x83';
      sendto(server_.Get(), packet, length, 0, peer, size);
    }
  }

 private:
  bool replace(const char* path, const char* content) const {
    const std::string copy = folder_ / std::filesystem::path(path).filename().native();
    WriteFile(copy, content);
    return mount(copy.c_str(), path, nullptr, MS_BIND, nullptr) == 0;
  }

  const TestSupport::TempDir folder_;
  Platform::UniqueFd server_;
};

CO_TEST(Netaddr, ResolvesNames) {
  std::vector<kiv_netaddr> addresses;
  ASSERT_EQ(kiv_co_parse_netaddr_port_multi("localhost", "7", addresses), KIV_OK);
  EXPECT_THAT(kiv_format_netaddr(addresses.at(0)), testing::AnyOf("127.0.0.1:7", "[::1]:7"));
}

CO_TEST(Netaddr, ALackOfDescriptorsIsNoMissingName) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at an object";
#endif
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none{.rlim_cur = 0, .rlim_max = limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  kiv_netaddr address;
  const kiv_sys_result result = kiv_co_parse_netaddr("localhost:1", address);
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(result, kiv_sys_result::failure(EMFILE));
}

TEST(Netaddr, LookUpsThatWereGivenUpHoldUpNothing) {
  DeadNameServer name_server;
  if (!name_server.start()) GTEST_SKIP() << "needs a network of its own";
  constexpr int kLookUps = 100;
  const std::uint64_t start_ms = get_abs_time_ms();
  {
    RunningProcess process;
    run_in(process, [] {
      std::vector<kiv_co_ref> look_ups;
      for (int i = 0; i < kLookUps; ++i) {
        look_ups.push_back(spawn([i] {
          kiv_co_ctx_set_timeout_(100);
          kiv_netaddr address;
          EXPECT_EQ(kiv_co_parse_netaddr("n" + std::to_string(i) + ".test:1", address),
                    KIV_TIMED_OUT);
        }));
      }
      for (const kiv_co_ref& each : look_ups) kiv_co_join(each);
      EXPECT_EQ(kiv_co_filejob([] { return 42; }), 42);
    });
  }
  EXPECT_LT(get_abs_time_ms() - start_ms, 30'000u);

  // Those that had not begun never do.
  std::set<std::string> asked;
  for (int round = 0; round < 50; ++round) {
    name_server.answer(asked);
    usleep(10'000);
  }
  EXPECT_GT(asked.size(), 0u);
  EXPECT_LT(asked.size(), kLookUps);
}

}  // namespace
