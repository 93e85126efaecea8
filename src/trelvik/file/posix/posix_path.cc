#include "trelvik/file/posix/posix_path.h"

#include <algorithm>

namespace {

void AppendComponent(std::string& base, std::string_view component) {
  if (component.empty() || component == ".") return;
  if (component == "..") {
    const size_t slash = base.rfind('/');
    base = base.substr(0, slash == 0 || slash == std::string::npos ? 1 : slash);
    return;
  }
  if (base.size() > 1) base += '/';
  base += component;
}

}  // namespace

void GetPosixPath(std::string& base, std::string_view path) {
  if (path.starts_with('/')) base.assign(1, '/');
  // $HOME may end with a "/", which ".." must not take for a component.
  while (base.size() > 1 && base.ends_with('/')) base.pop_back();
  for (size_t start = 0; start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    AppendComponent(base, path.substr(start, end - start));
    start = end + 1;
  }
}

std::string WithTrailingSlash(std::string path) {
  if (!path.ends_with('/')) path += '/';
  return path;
}
