// How fast the storage client writes and syncs 1 GiB over loopback and reads it back, in each
// version of the protocol, beside curl moving the same file over TLS. All peers are the stand-in
// service, which stores the file and syncs it every 64 MiB for each. The peer may set the pace, so
// the processor time of both sides is shown too. Each figure is the best of several rounds, in
// which they take turns.

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/clock.h"
#include "libkiv_io/format.h"
#include "libkiv_io/process.h"
#include "liborvel_client/remote_api.h"
#include "tests/support/command.h"
#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"

namespace {

using TestSupport::ShellQuote;

constexpr int kRounds = 5;
constexpr int kMiB = 1 << 20;
constexpr int kFileMiB = 1024;
constexpr int kWindow = 64 * kMiB;
constexpr int kReadSize = 4 * kMiB;
constexpr char kPath[] = "/1/bench";

struct timing {
  double wall_s = 1e9;
  double cpu_s = 1e9;
  double peer_cpu_s = 1e9;
};

clockid_t peer_clock;

// The service must be the only child so far.
void find_peer_clock() {
  pid_t service = 0;
  std::ifstream("/proc/thread-self/children") >> service;
  KIV_ASSERT(service != 0 && clock_getcpuclockid(service, &peer_clock) == 0);
}

double peer_cpu_seconds() {
  timespec time{};
  clock_gettime(peer_clock, &time);
  return time.tv_sec + time.tv_nsec / 1e9;
}

// Of this process and of the children that have ended, which the service has not.
double cpu_seconds() {
  double seconds = 0;
  for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage;
    getrusage(who, &usage);
    for (const timeval& time : {usage.ru_utime, usage.ru_stime})
      seconds += time.tv_sec + time.tv_usec / 1e6;
  }
  return seconds;
}

void measure(timing& best, const std::function<void()>& work) {
  const double cpu_before = cpu_seconds();
  const double peer_cpu_before = peer_cpu_seconds();
  const uint64_t start_us = get_abs_time_us();
  work();
  best.wall_s = std::min(best.wall_s, (get_abs_time_us() - start_us) / 1e6);
  best.cpu_s = std::min(best.cpu_s, cpu_seconds() - cpu_before);
  best.peer_cpu_s = std::min(best.peer_cpu_s, peer_cpu_seconds() - peer_cpu_before);
}

void run(const std::string& command) { KIV_ASSERT(TestSupport::RunCommand(command).status == 0); }

// Overwrites the file of the round before, as curl does: a peer that fills fresh memory with a new
// file can be much slower.
void upload(orvel_client* client, const std::string& source) {
  orvel_file* file = nullptr;
  KIV_ASSERT(remote_orvel_file_open(client, &file, kPath,
                                    kOrvelOpenWrite | kOrvelOpenCreate | kOrvelOpenTruncate) == 0);
  const int descriptor = open(source.c_str(), O_RDONLY);
  std::vector<char> buffer(kMiB);
  const iovec piece = {buffer.data(), buffer.size()};
  while (read(descriptor, buffer.data(), kMiB) == kMiB)
    KIV_ASSERT(remote_orvel_file_append(file, &piece, 1) == kMiB);
  close(descriptor);
  KIV_ASSERT(remote_orvel_file_close(file) == 0);
}

void download(orvel_client* client) {
  orvel_file* file = nullptr;
  KIV_ASSERT(remote_orvel_file_open(client, &file, kPath, kOrvelOpenRead) == 0);
  std::vector<char> buffer(kReadSize);
  for (uint64_t offset = 0; offset < uint64_t{kFileMiB} * kMiB; offset += kReadSize) {
    KIV_ASSERT(remote_orvel_file_pread(file, offset, kReadSize, buffer.data()) == kReadSize);
  }
  KIV_ASSERT(remote_orvel_file_close(file) == 0);
}

orvel_client* make_client(kiv_process& process, const TestSupport::StandIn& service,
                          unsigned version) {
  orvel_client* client = remote_orvel_client_alloc(&process);
  remote_orvel_client_set_host(client, service.Gateway().HostPort);
  remote_orvel_client_set_ca_file(client, service.Authority());
  remote_orvel_client_set_ident(client, "bench", 1, 0, 0);
  remote_orvel_client_set_allowed_protos(client, version);
  remote_orvel_client_set_unconfirmed_queue_size(client, kWindow);
  KIV_ASSERT(remote_orvel_client_load_auth_from_pem_file(client, service.ClientCertificate().Pem) ==
             0);
  return client;
}

void report(const char* name, const timing& ours, const timing& curl) {
  std::printf(
      "%-19s client %5.0f MiB/s, %.2f s cpu, peer %.2f   curl %5.0f MiB/s, %.2f s cpu, peer %.2f   "
      "speed ratio %.2f\n",
      name, kFileMiB / ours.wall_s, ours.cpu_s, ours.peer_cpu_s, kFileMiB / curl.wall_s, curl.cpu_s,
      curl.peer_cpu_s, curl.wall_s / ours.wall_s);
}

}  // namespace

int main() {
  const TestSupport::StandIn service(R"({"gateway": {"durable_lag": 67108864}})");
  find_peer_clock();
  const TestSupport::TempDir folder;
  const std::string source = folder / "source";
  run(kiv_format("head -c %dM /dev/urandom > %s && sync %s", kFileMiB, ShellQuote(source).c_str(),
                 ShellQuote(source).c_str()));
  const std::string curl = "curl --silent --fail --noproxy '*' --output /dev/null --cacert " +
                           ShellQuote(service.Authority()) + " ";
  const std::string yardstick = service.AddressOf("rest").Url + "/yardstick";

  kiv_process process;
  KIV_ASSERT(kiv_process_start(process, "bench") == 0);
  struct contender {
    orvel_client* client;
    timing write, read;
  };
  contender v1{make_client(process, service, kOrvelProtoV1)};
  contender v2{make_client(process, service, kOrvelProtoV2)};

  timing curl_write, curl_read;
  for (int round = 0; round < kRounds; ++round) {
    for (contender* each : {&v1, &v2}) {
      measure(each->write, [&] { upload(each->client, source); });
      measure(each->read, [&] { download(each->client); });
      run("cmp " + ShellQuote(source) + " " + ShellQuote(service.StoredPath(kPath)));
    }
    measure(curl_write, [&] {
      run(curl + "--upload-file " + ShellQuote(source) + " " +
          ShellQuote(yardstick + "?sync_every=" + std::to_string(kWindow)));
    });
    measure(curl_read, [&] { run(curl + ShellQuote(yardstick)); });
  }
  for (const contender* each : {&v1, &v2}) remote_orvel_client_put(each->client);
  report("v1, write and sync", v1.write, curl_write);
  report("v2, write and sync", v2.write, curl_write);
  report("v1, read", v1.read, curl_read);
  report("v2, read", v2.read, curl_read);
}
