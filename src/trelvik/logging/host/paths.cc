#include "trelvik/logging/host/paths.h"

#include "trelvik/core/host/module_path.h"

namespace Logging {

std::string GetExeDirectory() {
  const std::string path = DoGetExeFullPath();
  return path.substr(0, path.rfind('/'));
}

std::string GetExeName() {
  const std::string path = DoGetExeFullPath();
  return path.substr(path.rfind('/') + 1);
}

const std::string& GetProcessName() {
  // Never destroyed: static destructors log too.
  static const auto* const name = new std::string(TrimExtension(GetExeName()));
  return *name;
}

std::string TrimExtension(std::string_view text) {
  return std::string(text.substr(0, text.rfind('.')));
}

std::string JoinPaths(std::string_view folder, std::string_view name) {
  std::string path(folder);
  if (!path.empty() && path.back() != '/') path += '/';
  return path += name;
}

}  // namespace Logging
