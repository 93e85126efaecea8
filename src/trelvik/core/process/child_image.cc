#include "trelvik/core/process/child_image.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "platform/trusted_variable.h"

namespace LinuxEx {
namespace {

// The child would write its own reports into the parent's file.
constexpr char kErrorReportVariable[] = "TARVION_ERROR_REPORT_FILE";

std::string_view NameOf(std::string_view entry) { return entry.substr(0, entry.find('=')); }

std::vector<std::string> BuildEnvironment(const std::vector<std::string>& entries, bool inherit) {
  std::vector<std::string> environment;
  if (inherit) {
    for (char** entry = environ; entry != nullptr && *entry != nullptr; ++entry) {
      // Of two entries with one name, getenv finds the first.
      const auto same = [entry](const std::string& seen) { return NameOf(seen) == NameOf(*entry); };
      if (std::none_of(environment.begin(), environment.end(), same)) {
        environment.emplace_back(*entry);
      }
    }
  }
  for (const std::string& entry : entries) {
    if (!NameOf(entry).empty()) SetEnvironmentEntry(environment, entry);
  }
  if (inherit && std::getenv(kErrorReportVariable) != nullptr) {
    SetEnvironmentEntry(environment, kErrorReportVariable);
  }
  std::erase_if(environment, [](const std::string& entry) { return NameOf(entry) == entry; });
  return environment;
}

std::string SearchPath() {
  if (const char* path = Platform::TrustedVariable("PATH")) return path;
  std::string path(confstr(_CS_PATH, nullptr, 0), '\0');
  confstr(_CS_PATH, path.data(), path.size());
  return path.c_str();
}

// The paths under which the program is tried, in order.
std::vector<std::string> Candidates(const std::string& program) {
  if (program.empty()) return {};
  if (program.find('/') != std::string::npos) return {program};
  const std::string path = SearchPath();
  std::vector<std::string> candidates;
  size_t start = 0;
  do {
    const size_t end = std::min(path.find(':', start), path.size());
    candidates.push_back(end == start ? program : path.substr(start, end - start) + '/' + program);
    start = end + 1;
  } while (start < path.size());
  return candidates;
}

bool LetsSearchGoOn(int error) {
  return error == EACCES || error == ENOENT || error == ENODEV || error == ENOTDIR ||
         error == ETIMEDOUT || error == ESTALE;
}

std::vector<char*> NullTerminated(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

}  // namespace

ChildImage::ChildImage(std::vector<std::string> arguments, const std::vector<std::string>& entries,
                       bool inherit_environment)
    : candidates_(Candidates(arguments.front())),
      arguments_(std::move(arguments)),
      environment_(BuildEnvironment(entries, inherit_environment)),
      argument_pointers_(NullTerminated(arguments_)),
      environment_pointers_(NullTerminated(environment_)) {}

void ChildImage::Execute() const {
  for (const std::string& candidate : candidates_) {
    execve(candidate.c_str(), argument_pointers_.data(), environment_pointers_.data());
    if (!LetsSearchGoOn(errno)) return;
  }
}

void SetEnvironmentEntry(std::vector<std::string>& entries, const std::string& entry) {
  for (std::string& earlier : entries) {
    if (NameOf(earlier) != NameOf(entry)) continue;
    earlier = entry;
    return;
  }
  entries.push_back(entry);
}

}  // namespace LinuxEx
