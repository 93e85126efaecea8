#include "trelvik/logging/host/unix_pipe.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <thread>
#include <utility>

#include "platform/sockets.h"

namespace Logging {
namespace {

using Platform::UniqueFd;

// What fits into a socket address on every host.
constexpr size_t kMaxPathLength = 103;
constexpr int kBacklog = 1;
constexpr std::chrono::milliseconds kRetryPause{20};

// A new socket on which `bind` or `connect` has succeeded; else errno tells why there is none.
UniqueFd OpenAt(const std::string& path, int (*attach)(int, const sockaddr*, socklen_t)) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  path.copy(address.sun_path, kMaxPathLength);
  UniqueFd socket = Platform::OpenNonBlockingSocket(AF_UNIX, SOCK_STREAM);
  if (socket && attach(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    socket.Reset();
  }
  return socket;
}

bool IsStaleSocket(const std::string& path) {
  struct stat status {};
  return lstat(path.c_str(), &status) == 0 && S_ISSOCK(status.st_mode) && !OpenAt(path, connect) &&
         errno == ECONNREFUSED;
}

bool ShouldRetry() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

Pipe::Pipe(UniqueFd socket, Deadline deadline, int interrupt)
    : socket_(std::move(socket)), deadline_(deadline), interrupt_(interrupt) {}

std::optional<Pipe> Pipe::Connect(std::string_view name, Deadline deadline) {
  for (;;) {
    if (UniqueFd socket = OpenAt(UnixPipe::PathOf(name), connect)) {
      return Pipe(std::move(socket), deadline);
    }
    if (std::chrono::steady_clock::now() >= deadline) return std::nullopt;
    std::this_thread::sleep_for(kRetryPause);
  }
}

std::string Pipe::Receive(size_t limit) {
  std::string bytes(limit, '\0');
  while (limit > 0 && WaitFor(POLLIN)) {
    const ssize_t count = recv(socket_.Get(), bytes.data(), limit, 0);
    if (count >= 0) return bytes.erase(count);
    if (!ShouldRetry()) break;
  }
  return {};
}

bool Pipe::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = Platform::SendWithoutSignal(socket_.Get(), bytes);
    if (count >= 0) {
      bytes.remove_prefix(count);
    } else if (!ShouldRetry() || !WaitFor(POLLOUT)) {
      return false;
    }
  }
  return true;
}

bool Pipe::WaitFor(short events) const {
  WaitableObjects waited;
  waited.Add(socket_.Get(), events);
  waited.Add(interrupt_);
  return waited.Wait(deadline_) && !waited.EventFor(interrupt_);
}

UnixPipe::UnixPipe(std::string_view name) : path_(PathOf(name)) {
  if (IsStaleSocket(path_)) unlink(path_.c_str());
  listener_ = OpenAt(path_, bind);
  if (!listener_) return;
  litter_.emplace(Common::Litter::Kind::File, path_);
  // Nobody can connect before `listen`, so the mode is in place in time.
  if (chmod(path_.c_str(), S_IRUSR | S_IWUSR) != 0 || listen(listener_.Get(), kBacklog) != 0) {
    unlink(path_.c_str());
    litter_.reset();
    listener_.Reset();
  }
}

UnixPipe::~UnixPipe() {
  if (listener_) unlink(path_.c_str());
}

std::string UnixPipe::PathOf(std::string_view name) {
  return ("/tmp/" + std::string(name) + ".socket").substr(0, kMaxPathLength);
}

UniqueFd UnixPipe::Accept() {
  UniqueFd connection = Platform::AcceptNonBlocking(listener_.Get());
  if (!connection) return {};
  constexpr uid_t kRoot = 0;
  const std::optional<uid_t> peer = Platform::PeerUser(connection.Get());
  if (peer != geteuid() && peer != kRoot) return {};
  return connection;
}

}  // namespace Logging
