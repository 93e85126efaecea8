#include "trelvik/core/random/random.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <span>

#include "platform/random_bytes.h"
#include "platform/unique_fd.h"
#include "trelvik/core/debug/assertion.h"

namespace {

// `source` behaves like read().
template <typename Source>
bool Fill(std::span<std::byte> buffer, const Source& source) {
  while (!buffer.empty()) {
    const ssize_t count = source(buffer.data(), buffer.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    buffer = buffer.subspan(static_cast<size_t>(count));
  }
  return true;
}

bool FillFromDevice(std::span<std::byte> buffer, const char* path) {
  const Platform::UniqueFd device(open(path, O_RDONLY | O_CLOEXEC));
  if (!device) {
    SAFE_ASSERT(!"Can't open random device");
    return false;
  }
  const bool filled =
      Fill(buffer, [&device](void* into, size_t size) { return read(device.Get(), into, size); });
  if (!filled) SAFE_ASSERT(!"Can't read from random device");
  return filled;
}

}  // namespace

bool Randomize(void* buffer, size_t size, bool strong) {
  const std::span bytes(static_cast<std::byte*>(buffer), size);
  const auto kernel = [strong](void* into, size_t count) {
    return Platform::ReadRandomBytes(into, count, strong);
  };
  return Fill(bytes, kernel) || FillFromDevice(bytes, strong ? "/dev/random" : "/dev/urandom");
}
