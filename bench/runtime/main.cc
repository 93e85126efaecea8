// What the runtime's basic steps cost, and how fast it writes to a TLS link beside a plain blocking
// OpenSSL writer. Each figure is the best of several rounds.

#include <netinet/in.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/process.h"
#include "libkiv_io/socket.h"
#include "libkiv_io/testing/tls_peer.h"
#include "libkiv_io/timer.h"
#include "libkiv_io/tls.h"
#include "tests/support/temp_dir.h"

namespace {

constexpr int kRounds = 5;
constexpr int kCrowd = 256;  // Coroutines alive at once.
constexpr int kWrites = 1024;
constexpr int kWriteSize = 1 << 20;

// Prints the time of one of the `steps` that a call of `round` takes.
void measure(const char* name, int steps, const std::function<void(int)>& round) {
  std::uint64_t best_us = UINT64_MAX;
  for (int i = 0; i < kRounds; ++i) {
    const std::uint64_t start = get_abs_time_us();
    round(steps);
    best_us = std::min(best_us, get_abs_time_us() - start);
  }
  std::printf("%-32s %10.0f ns\n", name, 1000.0 * best_us / steps);
}

void run_crowd(const std::function<int()>& body) {
  kiv_co_ref last;
  for (int i = 0; i < kCrowd; ++i) last = kiv_co_create(nullptr, body);
  kiv_co_join(last);
}

void measure_in_coroutine() {
  measure("coroutine switch", kCrowd * 10'000, [](int steps) {
    run_crowd([steps] {
      for (int i = 0; i < steps / kCrowd; ++i) kiv_co_schedule();
      return 0;
    });
  });
  measure("create, run and end", kCrowd * 4000, [](int steps) {
    for (int i = 0; i < steps / kCrowd; ++i) run_crowd([] { return 0; });
  });
  measure("arm and drop a timer", 1'000'000, [](int steps) {
    kiv_timer timer;
    init_timer(kiv_current_process(), timer, [] {});
    for (int i = 0; i < steps; ++i) {
      mod_timer(timer, 1000);
      del_timer_sync(timer);
    }
  });
  measure("enter and leave a deadline", 1'000'000, [](int steps) {
    for (int i = 0; i < steps; ++i) {
      const kiv_co_ctx_scope scope;
      kiv_co_ctx_set_timeout_(1000);
    }
  });
  measure("on_worker", 5000, [](int steps) {
    for (int i = 0; i < steps; ++i) on_worker(kiv_pool::cpu, [] {});
  });
}

void write_with_runtime(const kiv_netaddr& address, const std::vector<char>& block) {
  kiv_co_file_ptr socket;
  KIV_ASSERT(kiv_co_connect(address, socket).ok());
  const kiv_co_file_ptr tls = kiv_ssl_socket(std::move(socket));
  KIV_ASSERT(kiv_ssl_socket_co_connect(*tls).ok());
  for (int i = 0; i < kWrites; ++i)
    KIV_ASSERT(kiv_co_file_write_ex(*tls, block.data(), kWriteSize).ok());
  // The peer closes once it has read everything.
  KIV_ASSERT(kiv_sock_shutdown(kiv_co_file_sock(*tls), kiv_shutdown::write).ok());
  char byte;
  static_cast<void>(kiv_co_file_read_ex(*tls, &byte, 1));
}

void write_with_openssl(const kiv_netaddr& address, const std::vector<char>& block) {
  const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
  const sockaddr_in peer{
      .sin_family = AF_INET, .sin_port = htons(address.port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  KIV_ASSERT(connect(descriptor, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) == 0);
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> settings(SSL_CTX_new(TLS_client_method()),
                                                                   SSL_CTX_free);
  const std::unique_ptr<SSL, decltype(&SSL_free)> ssl(SSL_new(settings.get()), SSL_free);
  SSL_set_fd(ssl.get(), descriptor);
  KIV_ASSERT(SSL_connect(ssl.get()) == 1);
  for (int i = 0; i < kWrites; ++i)
    KIV_ASSERT(SSL_write(ssl.get(), block.data(), kWriteSize) == kWriteSize);
  shutdown(descriptor, SHUT_WR);
  char byte;
  SSL_read(ssl.get(), &byte, 1);
  close(descriptor);
}

struct WriterTimes {
  void add_round(const std::string& identity,
                 const std::function<void(const kiv_netaddr&)>& write) {
    TlsPeer peer(identity, "mode=sink");
    const std::uint64_t start = get_abs_time_us();
    const std::clock_t used = std::clock();
    write(peer.address());
    wall = std::min(wall, (get_abs_time_us() - start) / 1e6);
    processor = std::min(processor, static_cast<double>(std::clock() - used) / CLOCKS_PER_SEC);
    KIV_ASSERT(peer.report().starts_with("received=" + std::to_string(kWrites * kWriteSize) + " "));
  }

  void print(const char* name) const {
    std::printf("%-32s %10.0f MiB/s, %.2f s of processor time\n", name, kWrites / wall, processor);
  }

  double wall = 1e9;  // In seconds.
  double processor = 1e9;
};

void measure_tls(kiv_process& process) {
  const TestSupport::TempDir folder;
  const std::string identity = folder / "peer.pem";
  make_identity(identity, "peer.test");
  const std::vector<char> block(kWriteSize, 'x');
  WriterTimes ours, plain;
  for (int i = 0; i < kRounds; ++i) {
    ours.add_round(identity, [&](const kiv_netaddr& peer) {
      run_in(process, [&] { write_with_runtime(peer, block); });
    });
    plain.add_round(identity, [&](const kiv_netaddr& peer) { write_with_openssl(peer, block); });
  }
  ours.print("TLS, 1 GiB in 1 MiB writes");
  plain.print("the same with plain OpenSSL");
  std::printf("%-32s %10.2f of the speed, %.2f of the processor time\n", "ratio",
              plain.wall / ours.wall, ours.processor / plain.processor);
}

}  // namespace

int main() {
  kiv_process process;
  KIV_ASSERT(kiv_process_start(process, "bench") == 0);
  run_in(process, measure_in_coroutine);
  measure("run_in", 5000, [&](int steps) {
    for (int i = 0; i < steps; ++i) run_in(process, [] {});
  });
  measure_tls(process);
}
