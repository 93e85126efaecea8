// How fast the storage client writes and syncs a file over loopback and reads it back, in each
// version of the protocol, beside curl moving the same file. Both talk to the same plain server
// over the same cipher, and what they write stays in its memory. Each figure is the best of several
// rounds, in which they take turns.
//
//   storage_bench [MIB [ROUNDS]]

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "bench/storage/peer.h"
#include "libkiv_io/bug.h"
#include "libkiv_io/clock.h"
#include "libkiv_io/process.h"
#include "liborvel_client/remote_api.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

using TestSupport::ShellQuote;

constexpr int kRounds = 5;
constexpr size_t kMiB = 1 << 20;
constexpr size_t kFileMiB = 1024;
constexpr size_t kWindow = 64 * kMiB;
constexpr size_t kReadSize = 4 * kMiB;
constexpr char kPath[] = "/1/bench";

struct timing {
  double wall_s = 1e9;
  double cpu_s = 1e9;
  double peer_cpu_s = 1e9;
};

// Of this process and of the children that have ended, which the peer has not.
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

void measure(timing& best, const Peer& peer, const std::function<void()>& work) {
  const double cpu_before = cpu_seconds();
  const double peer_cpu_before = peer.ProcessorSeconds();
  const uint64_t start_us = get_abs_time_us();
  work();
  best.wall_s = std::min(best.wall_s, (get_abs_time_us() - start_us) / 1e6);
  best.cpu_s = std::min(best.cpu_s, cpu_seconds() - cpu_before);
  best.peer_cpu_s = std::min(best.peer_cpu_s, peer.ProcessorSeconds() - peer_cpu_before);
}

void run(const std::string& command) { KIV_ASSERT(TestSupport::RunCommand(command).status == 0); }

// Writes a certificate, which also says that its bearer may write, and its key into one file.
std::string make_identity(const std::string& path) {
  run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -days 2 "
      "-subj '/CN=1#bench/pseudonym=@1048576,1' -addext subjectAltName=IP:127.0.0.1 "
      "-keyout - 2>/dev/null >" +
      ShellQuote(path));
  return path;
}

std::string_view map(const std::string& path, size_t size) {
  const int descriptor = open(path.c_str(), O_RDONLY);
  void* memory = mmap(nullptr, size, PROT_READ, MAP_PRIVATE | MAP_POPULATE, descriptor, 0);
  KIV_ASSERT(memory != MAP_FAILED);
  close(descriptor);
  return {static_cast<const char*>(memory), size};
}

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

// Compares what it reads with `expected`, unless that is null.
void download(orvel_client* client, size_t size, const char* expected = nullptr) {
  orvel_file* file = nullptr;
  KIV_ASSERT(remote_orvel_file_open(client, &file, kPath, kOrvelOpenRead) == 0);
  std::vector<char> buffer(kReadSize);
  for (size_t offset = 0; offset < size; offset += kReadSize) {
    const int piece = std::min(kReadSize, size - offset);
    KIV_ASSERT(remote_orvel_file_pread(file, offset, piece, buffer.data()) == piece);
    KIV_ASSERT(!expected || std::memcmp(buffer.data(), expected + offset, piece) == 0);
  }
  KIV_ASSERT(remote_orvel_file_close(file) == 0);
}

orvel_client* make_client(kiv_process& process, const Peer& peer, const std::string& identity,
                          unsigned version) {
  orvel_client* client = remote_orvel_client_alloc(&process);
  remote_orvel_client_set_host(client, peer.HostPort());
  remote_orvel_client_set_ca_file(client, identity);
  remote_orvel_client_set_ident(client, "bench", 1, 0, 0);
  remote_orvel_client_set_allowed_protos(client, version);
  remote_orvel_client_set_unconfirmed_queue_size(client, kWindow);
  KIV_ASSERT(remote_orvel_client_load_auth_from_pem_file(client, identity) == 0);
  return client;
}

void report(const char* name, size_t mib, const timing& ours, const timing& curl) {
  std::printf(
      "%-19s client %5.0f MiB/s, %.2f s cpu, peer %.2f   curl %5.0f MiB/s, %.2f s cpu, peer %.2f   "
      "speed ratio %.2f\n",
      name, mib / ours.wall_s, ours.cpu_s, ours.peer_cpu_s, mib / curl.wall_s, curl.cpu_s,
      curl.peer_cpu_s, curl.wall_s / ours.wall_s);
}

}  // namespace

int main(int argc, char** argv) {
  const size_t mib = argc > 1 ? std::stoul(argv[1]) : kFileMiB;
  const int rounds = argc > 2 ? std::stoi(argv[2]) : kRounds;

  const TestSupport::TempDir folder;
  const std::string identity = make_identity(folder / "identity.pem");
  Peer peer(identity, mib * kMiB);
  const std::string source = folder / "source";
  run("head -c " + std::to_string(mib) + "M /dev/urandom >" + ShellQuote(source));
  const std::string_view content = map(source, mib * kMiB);

  kiv_process process;
  KIV_ASSERT(kiv_process_start(process, "bench") == 0);
  struct contender {
    std::function<void()> write, read, check;
    timing write_time, read_time;
  };
  std::vector<contender> contenders;
  std::vector<orvel_client*> clients;
  for (const unsigned version : {kOrvelProtoV1, kOrvelProtoV2}) {
    orvel_client* client = clients.emplace_back(make_client(process, peer, identity, version));
    contenders.push_back({[&, client] { upload(client, source); },
                          [&, client] { download(client, content.size()); },
                          [&, client] { download(client, content.size(), content.data()); }});
  }
  const std::string curl = "curl --silent --fail --noproxy '*' --cacert " + ShellQuote(identity) +
                           " --cert " + ShellQuote(identity) + " https://" + peer.HostPort() + "/ ";
  contenders.push_back({[&] { run(curl + "--upload-file " + ShellQuote(source)); },
                        [&] { run(curl + "--output /dev/null"); },
                        [&] { run(curl + "| cmp - " + ShellQuote(source)); }});

  for (int round = 0; round < rounds; ++round) {
    for (contender& each : contenders) {
      peer.Clear();
      measure(each.write_time, peer, each.write);
      KIV_ASSERT(peer.Holds(content));
      if (round == 0) each.check();
      measure(each.read_time, peer, each.read);
    }
  }
  for (orvel_client* client : clients) remote_orvel_client_put(client);
  const contender& yardstick = contenders.back();
  report("v1, write and sync", mib, contenders[0].write_time, yardstick.write_time);
  report("v2, write and sync", mib, contenders[1].write_time, yardstick.write_time);
  report("v1, read", mib, contenders[0].read_time, yardstick.read_time);
  report("v2, read", mib, contenders[1].read_time, yardstick.read_time);
}
