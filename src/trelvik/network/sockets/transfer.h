#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <array>
#include <cstddef>
#include <span>
#include <string_view>

namespace Network {

// What is left to do of one gathered write or one scattered read. The buffers are borrowed.
class Transfer {
 public:
  Transfer(std::string_view first, std::string_view second, std::string_view third);
  Transfer(std::span<char> first, std::span<char> second);

  // One system call each, with its result and errno. The bytes it moved count as done.
  ssize_t SendTo(int descriptor);
  ssize_t ReceiveFrom(int descriptor, int flags);

  size_t BytesDone() const { return done_; }
  bool IsComplete() const;

 private:
  ssize_t Advance(ssize_t result);

  std::array<iovec, 3> parts_{};
  size_t done_ = 0;
};

}  // namespace Network
