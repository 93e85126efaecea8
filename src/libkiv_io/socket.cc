#include "libkiv_io/socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <optional>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/internal/io_vector.h"
#include "libkiv_io/internal/io_watcher.h"
#include "libkiv_io/internal/scheduler.h"
#include "libkiv_io/internal/socket_address.h"
#include "platform/sockets.h"

namespace {

using Direction = kiv::IoWatcher::Direction;

static_assert(int(kiv_shutdown::read) == SHUT_RD && int(kiv_shutdown::write) == SHUT_WR &&
              int(kiv_shutdown::both) == SHUT_RDWR);

msghdr message_of(std::span<iovec> buffers) {
  msghdr message{};
  message.msg_iov = buffers.data();
  message.msg_iovlen = buffers.size();
  return message;
}

class Socket final : public kiv::VectoredFile {
 public:
  explicit Socket(int descriptor) : VectoredFile(descriptor), watcher_(descriptor) {}
  ~Socket() override { static_cast<void>(close()); }

  kiv_sys_result sync(unsigned) override { return KIV_OK; }

  kiv_sys_result close() override {
    if (!watcher_) return KIV_OK;
    watcher_.reset();
    return kiv_sys_result::of_call(::close(descriptor()));
  }

  kiv_sys_result enable(int level, int option) {
    const int on = 1;
    return kiv_sys_result::of_call(setsockopt(descriptor(), level, option, &on, sizeof on));
  }

  kiv_sys_result connect(kiv::SocketAddress address) {
    if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return state;
    if (::connect(descriptor(), address.get(), address.size) == 0) return KIV_OK;
    if (errno != EINPROGRESS && errno != EINTR) return kiv_sys_result::failure(errno);
    if (const kiv_sys_result waited = watcher_->wait(Direction::out); waited.failed())
      return waited;
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(descriptor(), SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
    return kiv_sys_result::failure(error);
  }

  // Makes a system call, again and again until it would not block.
  template <class Call>
  kiv_sys_result attempt(Direction direction, Call call) {
    if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return state;
    kiv::give_way_if_due();
    for (;;) {
      const kiv_sys_result result = kiv_sys_result::of_call(call());
      if (result.errno_value() == EINTR) continue;
      if (result != KIV_TRY_AGAIN) return result;
      if (const kiv_sys_result waited = watcher_->wait(direction); waited.failed()) return waited;
    }
  }

 private:
  kiv_sys_result read_into(std::span<const iovec> buffers, std::uint64_t, unsigned flags) override {
    return kiv::transfer(buffers, flags, [this](std::span<iovec> rest, std::size_t) {
      msghdr message = message_of(rest);
      return attempt(Direction::in, [&] { return recvmsg(descriptor(), &message, 0); });
    });
  }

  kiv_sys_result write_from(std::span<const iovec> buffers, std::uint64_t,
                            unsigned flags) override {
    return kiv::transfer(buffers, flags, [this](std::span<iovec> rest, std::size_t) {
      const msghdr message = message_of(rest);
      return attempt(Direction::out, [&] { return sendmsg(descriptor(), &message, MSG_NOSIGNAL); });
    });
  }

  std::optional<kiv::IoWatcher> watcher_;  // None once the socket is closed.
};

// Wraps the descriptor that `opened` counts, and hands it out if `prepare` succeeds on it.
template <class Prepare>
kiv_sys_result make_socket(kiv_sys_result opened, kiv_co_file_ptr& made, Prepare prepare) {
  if (opened.failed()) return opened;
  auto socket = std::make_unique<Socket>(opened.raw());
  kiv_sys_result result = socket->enable(IPPROTO_TCP, TCP_NODELAY);
  if (result.ok()) result = prepare(*socket);
  if (result.ok()) made = std::move(socket);
  return result;
}

kiv_sys_result open_socket(const kiv::SocketAddress& address) {
  const int descriptor =
      Platform::OpenNonBlockingSocket(address.storage.ss_family, SOCK_STREAM).Release();
  // A host without IPv6 cannot reach such an address, which is no reason to try no other.
  if (descriptor < 0 && errno == EAFNOSUPPORT) return kiv_sys_result::failure(ENETUNREACH);
  return kiv_sys_result::of_call(descriptor);
}

}  // namespace

kiv_sys_result kiv_co_connect(const kiv_netaddr& address, kiv_co_file_ptr& socket) {
  const kiv::SocketAddress peer(address);
  return make_socket(open_socket(peer), socket, [&](Socket& made) { return made.connect(peer); });
}

kiv_sys_result kiv_co_listen(const kiv_netaddr& address, kiv_co_file_ptr& listener) {
  kiv::SocketAddress local(address);
  return make_socket(open_socket(local), listener, [&](Socket& made) {
    if (const kiv_sys_result result = made.enable(SOL_SOCKET, SO_REUSEADDR); result.failed())
      return result;
    if (bind(made.descriptor(), local.get(), local.size) != 0)
      return kiv_sys_result::failure(errno);
    return kiv_sys_result::of_call(listen(made.descriptor(), SOMAXCONN));
  });
}

kiv_sys_result kiv_co_accept(kiv_co_file& listener, kiv_co_file_ptr& socket) {
  auto* source = dynamic_cast<Socket*>(&listener);
  KIV_ASSERT(source);
  kiv_sys_result accepted;
  do {
    accepted = source->attempt(Direction::in, [&] {
      return Platform::AcceptNonBlocking(listener.descriptor()).Release();
    });
  } while (accepted.errno_value() == ECONNABORTED);
  return make_socket(accepted, socket, [](Socket&) { return KIV_OK; });
}

kiv_sys_result kiv_sock_getsockname(int descriptor, kiv_netaddr& address) {
  kiv::SocketAddress local;
  if (getsockname(descriptor, local.get(), &local.size) != 0) return kiv_sys_result::failure(errno);
  address = kiv::to_netaddr(local.get());
  return KIV_OK;
}

kiv_sys_result kiv_sock_shutdown(int descriptor, kiv_shutdown direction) {
  return kiv_sys_result::of_call(shutdown(descriptor, static_cast<int>(direction)));
}
