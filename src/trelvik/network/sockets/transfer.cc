#include "trelvik/network/sockets/transfer.h"

#include <sys/socket.h>

#include <algorithm>

#include "platform/sockets.h"

namespace Network {
namespace {

// iovec serves both directions, so it cannot say that a write leaves the bytes alone.
iovec Part(std::span<const char> bytes) { return {const_cast<char*>(bytes.data()), bytes.size()}; }

}  // namespace

Transfer::Transfer(std::string_view first, std::string_view second, std::string_view third)
    : parts_{Part(first), Part(second), Part(third)} {}

Transfer::Transfer(std::span<char> first, std::span<char> second)
    : parts_{Part(first), Part(second)} {}

ssize_t Transfer::SendTo(int descriptor) {
  return Advance(Platform::SendWithoutSignal(descriptor, parts_));
}

ssize_t Transfer::ReceiveFrom(int descriptor, int flags) {
  msghdr message{};
  message.msg_iov = parts_.data();
  message.msg_iovlen = parts_.size();
  return Advance(recvmsg(descriptor, &message, flags));
}

bool Transfer::IsComplete() const {
  return std::all_of(parts_.begin(), parts_.end(),
                     [](const iovec& part) { return part.iov_len == 0; });
}

ssize_t Transfer::Advance(ssize_t result) {
  if (result <= 0) return result;
  auto count = static_cast<size_t>(result);
  done_ += count;
  for (iovec& part : parts_) {
    const size_t taken = std::min(count, part.iov_len);
    part = {static_cast<char*>(part.iov_base) + taken, part.iov_len - taken};
    count -= taken;
  }
  return result;
}

}  // namespace Network
