#include "platform/executable_path.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <array>
#include <climits>
#include <cstdlib>

namespace Platform {

std::string ExecutablePath() {
  // dladdr would only give the name as it was typed.
  std::array<char, PATH_MAX> path;
  const ssize_t length = readlink("/proc/self/exe", path.data(), path.size());
  if (length > 0 && static_cast<size_t>(length) < path.size()) {
    return {path.data(), static_cast<size_t>(length)};
  }
  // Without /proc, as in a bare chroot, there is still what the program was started by.
  const auto* started_by = reinterpret_cast<const char*>(getauxval(AT_EXECFN));
  return started_by != nullptr && realpath(started_by, path.data()) != nullptr ? path.data() : "";
}

}  // namespace Platform
