#include "trelvik/logging/host/enumerate_files.h"

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

#include "trelvik/logging/host/paths.h"

namespace Logging {
namespace {

bool HasExtension(std::string_view name, std::string_view extension) {
  const size_t dot = name.rfind('.');
  return dot != std::string_view::npos && name.substr(dot + 1) == extension;
}

}  // namespace

void EnumerateFiles(const std::string& folder, std::string_view prefix, std::string_view extension,
                    const std::function<bool(const FoundFile&)>& visit) {
  const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder.c_str()), closedir);
  if (!listing) return;
  while (const dirent* entry = readdir(listing.get())) {
    const std::string name = entry->d_name;
    if (!name.starts_with(prefix)) continue;
    if (!extension.empty() && !HasExtension(name, extension)) continue;

    const std::string path = JoinPaths(folder, name);
    struct stat status {};
    if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
    if (!visit({path, name, static_cast<uint64_t>(status.st_size), status.st_mtime})) return;
  }
}

}  // namespace Logging
