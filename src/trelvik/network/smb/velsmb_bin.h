#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/unique_fd.h"
#include "trelvik/config/credentials/credentials.h"

namespace LinuxEx {

using Credentials = Common::Credentials;

// Takes one line of output, without its line end.
using LineHandler = std::function<void(std::string_view line)>;

// Runs the external SMB helper program, once per question; see docs/smb-helper.md. Any number of
// threads may do so at the same time.
class VelsmbBin {
 public:
  // The verb and its arguments.
  using Arguments = std::vector<std::string>;

  // The exit statuses that mean something.
  static constexpr int kSuccess = 0;
  static constexpr int kProtocolError = 3;
  static constexpr int kAccessDenied = 5;
  static constexpr int kHostDown = 6;
  static constexpr int kServerOutOfMemory = 12;
  // In place of a status or a process id: the helper was not started, or a signal ended it.
  static constexpr int kFailed = -1;

  // The path of the installed helper, or empty. It is looked for once, and not before `main`.
  static const std::string& GetVelsmbName();

  // With an empty path there is no helper, and every run fails.
  explicit VelsmbBin(std::string path = GetVelsmbName()) : path_(std::move(path)) {}

  bool IsInstalled() const { return !path_.empty(); }

  // Credentials count only with both a user name and a password.
  static bool CanLogIn(const Credentials* credentials);

  // Runs the helper to its end, however long that takes, and gives its exit status. `handler` runs
  // on the calling thread. With credentials or a handler, SIGPIPE is ignored from then on.
  int Execute(Arguments arguments, const Credentials* credentials = nullptr,
              const LineHandler& handler = nullptr) const;

  // Starts the helper and gives its process id, which the caller hands to WaitExit. It inherits our
  // environment unless one is given, as NAME=value entries.
  int ExecuteNoWait(Arguments arguments,
                    const std::optional<std::vector<std::string>>& environment = {}) const;
  static int WaitExit(int pid);

 private:
  std::string path_;
};

// Reads `file` to its end or to the first error. What follows the last line end is dropped.
void ReadFileWithLineFilter(Platform::UniqueFd file, const LineHandler& handler);

}  // namespace LinuxEx
