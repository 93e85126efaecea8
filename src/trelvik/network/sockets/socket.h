#pragma once

#include <utility>

#include "platform/unique_fd.h"

namespace Network {
using SocketDescriptor = Platform::UniqueFd;
}  // namespace Network

// One socket, or none. It belongs to one thread at a time. Every operation fails without a
// descriptor, and nothing throws.
class Socket {
 public:
  struct Address;  // address.h

  Socket() = default;
  explicit Socket(Network::SocketDescriptor descriptor) : descriptor_(std::move(descriptor)) {}

  // A new socket that child processes do not inherit; none when the system refuses.
  static Socket CreateSocket(int family, int type, int protocol);

  bool IsValid() const { return static_cast<bool>(descriptor_); }
  // -1 for none.
  int Descriptor() const { return descriptor_.Get(); }
  Network::SocketDescriptor Release() { return std::move(descriptor_); }
  void Close() { descriptor_.Reset(); }

  bool SetNonBlockingMode(bool on);
  // Sets an option whose value is an int.
  bool SetOption(int level, int name, int value);

 private:
  Network::SocketDescriptor descriptor_;
};
