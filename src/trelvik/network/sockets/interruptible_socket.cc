#include "trelvik/network/sockets/interruptible_socket.h"

#include <cerrno>
#include <condition_variable>
#include <mutex>

#include "trelvik/core/debug/trace.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/stopper.h"
#include "trelvik/network/sockets/transfer.h"

namespace Network {
namespace {

// Counts the living sockets, and holds the process's exit up until the last has gone.
class InterruptibleSocketsManager {
 public:
  static InterruptibleSocketsManager& Instance() {
    static InterruptibleSocketsManager manager;
    return manager;
  }

  ~InterruptibleSocketsManager() {
    std::unique_lock lock(mutex_);
    none_left_.wait(lock, [this] { return count_ == 0; });
  }

  void Register() {
    const std::lock_guard lock(mutex_);
    ++count_;
  }

  void Unregister() {
    const std::lock_guard lock(mutex_);
    if (--count_ == 0) none_left_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable none_left_;
  size_t count_ = 0;
};

class InterruptibleSocket final : public StreamSocket {
 public:
  explicit InterruptibleSocket(SocketDescriptor descriptor)
      : StreamSocket(Socket(std::move(descriptor))) {
    SetNoSendDelay(true);
    GetSocket().SetNonBlockingMode(true);
    InterruptibleSocketsManager::Instance().Register();
  }

  ~InterruptibleSocket() override { InterruptibleSocketsManager::Instance().Unregister(); }

  bool Send(std::string_view first, std::string_view second, std::string_view third) override {
    if (!GetSocket().IsValid()) return false;
    Transfer transfer(first, second, third);
    while (!transfer.IsComplete()) {
      if (transfer.SendTo(GetSocket().Descriptor()) >= 0 || errno == EINTR) continue;
      if (errno != EAGAIN) {
        Fail("send() failed.");
        return false;
      }
      if (!Wait(SocketStopper::SelectMode::Write)) return false;
    }
    return true;
  }

  size_t Receive(std::span<char> first, std::span<char> second, Fill fill) override {
    if (!GetSocket().IsValid()) return 0;
    Transfer transfer(first, second);
    while (!transfer.IsComplete()) {
      const ssize_t count = transfer.ReceiveFrom(GetSocket().Descriptor(), 0);
      if (count == 0 || (count > 0 && fill == Fill::Partial)) break;
      if (count > 0 || errno == EINTR) continue;
      if (errno != EAGAIN) {
        Fail("recv() failed.");
        break;
      }
      if (!Wait(SocketStopper::SelectMode::Read)) return 0;
    }
    return transfer.BytesDone();
  }

  bool Cancel() override {
    stopper_.Cancel();
    return true;
  }

  Type GetType() const override { return Type::Interruptible; }

 private:
  bool Wait(SocketStopper::SelectMode mode) {
    return stopper_.Select(GetSocket().Descriptor(), mode);
  }

  void Fail(const char* event) {
    stopper_.OnError();
    Common::Event(Common::EventLevel::Debug, kErrorModule, 0, event);
  }

  ConnectionStopper stopper_;
};

}  // namespace
}  // namespace Network

std::unique_ptr<Network::StreamSocket> CreateInterruptibleSocket(
    Network::SocketDescriptor descriptor) {
  return std::make_unique<Network::InterruptibleSocket>(std::move(descriptor));
}
