#include "platform/executable_path.h"

#include <unistd.h>

#include <array>
#include <climits>

namespace Platform {

std::string ExecutablePath() {
  // dladdr would only give the name as it was typed.
  std::array<char, PATH_MAX> path;
  const ssize_t length = readlink("/proc/self/exe", path.data(), path.size());
  if (length <= 0 || static_cast<size_t>(length) == path.size()) return {};
  return {path.data(), static_cast<size_t>(length)};
}

}  // namespace Platform
