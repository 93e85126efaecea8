#include "libkiv_io/internal/io_vector.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "libkiv_io/bug.h"

namespace kiv {

IoVector::IoVector(std::span<const iovec> buffers) {
  if (buffers.size() > 1) several_.resize(buffers.size());
  iovec* const joined = several_.empty() ? &single_ : several_.data();
  std::size_t count = 0;
  const void* end_of_last = nullptr;
  for (const iovec& buffer : buffers) {
    if (buffer.iov_len == 0) continue;
    KIV_ASSERT(buffer.iov_len <= INT_MAX - size_);
    size_ += buffer.iov_len;
    if (count > 0 && buffer.iov_base == end_of_last) {
      joined[count - 1].iov_len += buffer.iov_len;
    } else {
      joined[count++] = buffer;
    }
    end_of_last = static_cast<std::byte*>(buffer.iov_base) + buffer.iov_len;
  }
  rest_ = {joined, count};
}

std::span<iovec> IoVector::next() const {
  return rest_.first(std::min<std::size_t>(rest_.size(), IOV_MAX));
}

void IoVector::advance(std::size_t count) {
  transferred_ += count;
  while (count > 0) {
    iovec& first = rest_.front();
    const std::size_t step = std::min(count, first.iov_len);
    first = {static_cast<std::byte*>(first.iov_base) + step, first.iov_len - step};
    count -= step;
    if (first.iov_len == 0) rest_ = rest_.subspan(1);
  }
}

std::size_t IoVector::gather(std::span<std::byte> target) {
  std::size_t filled = 0;
  while (filled < target.size() && !finished()) {
    const std::size_t count = std::min(target.size() - filled, rest_.front().iov_len);
    std::memcpy(&target[filled], rest_.front().iov_base, count);
    filled += count;
    advance(count);
  }
  return filled;
}

}  // namespace kiv
