#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>

namespace Logging {

struct FoundFile {
  std::string Path;
  std::string Name;
  uint64_t Size;
  std::time_t ModificationTime;
};

// Calls `visit`, until it answers false, for each regular file of the folder whose name begins
// with `prefix` and has `extension` behind its last '.'. An empty filter lets everything pass; a
// folder that cannot be read has no files.
void EnumerateFiles(const std::string& folder, std::string_view prefix, std::string_view extension,
                    const std::function<bool(const FoundFile&)>& visit);

}  // namespace Logging
