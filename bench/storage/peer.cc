#include "bench/storage/peer.h"

#include <netinet/in.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <new>
#include <thread>

#include "bench/storage/conversations.h"
#include "libkiv_io/bug.h"

namespace {

SSL_CTX* MakeSettings(const std::string& identity) {
  SSL_CTX* settings = SSL_CTX_new(TLS_server_method());
  KIV_ASSERT(SSL_CTX_use_certificate_file(settings, identity.c_str(), SSL_FILETYPE_PEM) == 1);
  KIV_ASSERT(SSL_CTX_use_PrivateKey_file(settings, identity.c_str(), SSL_FILETYPE_PEM) == 1);
  KIV_ASSERT(SSL_CTX_load_verify_file(settings, identity.c_str()) == 1);
  SSL_CTX_set_verify(settings, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
  // The same cipher for everybody.
  SSL_CTX_set_min_proto_version(settings, TLS1_3_VERSION);
  KIV_ASSERT(SSL_CTX_set_ciphersuites(settings, "TLS_AES_256_GCM_SHA384") == 1);
  return settings;
}

void ServeClient(SSL_CTX* settings, int socket, StoredFile& file) {
  try {
    Link link(settings, socket);
    const auto start = link.Read<uint64_t>();
    if (start == kHandshake) {
      ServeStorage(link, file);
    } else {
      ServeHttp(link, file, start);
    }
  } catch (const Hangup& hangup) {
    if (std::string_view(hangup.what()) != "closed")
      std::fprintf(stderr, "The peer hung up on %s\n", hangup.what());
  }
}

[[noreturn]] void Serve(const std::string& identity, int listener, StoredFile& file) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  std::signal(SIGPIPE, SIG_IGN);
  SSL_CTX* settings = MakeSettings(identity);
  while (true) {
    const int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    KIV_ASSERT(socket >= 0);
    std::thread([=, &file] { ServeClient(settings, socket, file); }).detach();
  }
}

}  // namespace

Peer::Peer(const std::string& identity, size_t capacity) {
  void* memory = mmap(nullptr, sizeof(StoredFile) + capacity, PROT_READ | PROT_WRITE,
                      MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  KIV_ASSERT(memory != MAP_FAILED);
  file_ = new (memory) StoredFile{capacity};

  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  KIV_ASSERT(bind(listener, generic, size) == 0 && listen(listener, SOMAXCONN) == 0 &&
             getsockname(listener, generic, &size) == 0);
  host_port_ = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));

  process_ = fork();
  KIV_ASSERT(process_ >= 0);
  if (process_ == 0) Serve(identity, listener, *file_);
  close(listener);
}

Peer::~Peer() {
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
  munmap(file_, sizeof(StoredFile) + file_->capacity);
}

double Peer::ProcessorSeconds() const {
  clockid_t clock;
  timespec time;
  KIV_ASSERT(clock_getcpuclockid(process_, &clock) == 0 && clock_gettime(clock, &time) == 0);
  return time.tv_sec + time.tv_nsec / 1e9;
}

bool Peer::Holds(std::string_view content) const {
  return content == std::string_view(file_->Bytes(), file_->size);
}

void Peer::Clear() { std::memset(file_->Bytes(), 0, file_->capacity); }
