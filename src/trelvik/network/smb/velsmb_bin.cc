#include "trelvik/network/smb/velsmb_bin.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <utility>

#include "trelvik/core/process/process.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace LinuxEx {
namespace {

constexpr size_t kChunkSize = 4096;

// Both tell the helper to read the password from its standard input.
constexpr char kPasswordArgument[] = "-";
constexpr char kPasswordVariable[] = "VELSMB_SECPASSWD=1";

std::string FindHelper() {
  const std::string path = Common::ConvertToUtf8(
      Common::ViewOrEmpty(GetTextFromMessageFile(TEXT_LINEX_VELSMB_MAC_FULL_PATH)));
  return access(path.c_str(), X_OK) == 0 ? path : "";
}

// A helper that does not take the whole password says so with its exit status.
void SendPassword(Platform::UniqueFd pipe, Common::StringView password) {
  std::string bytes = Common::ConvertToUtf8(password);
  const Common::WipeOnExit wipe(bytes);
  for (std::string_view rest = bytes; !rest.empty();) {
    const ssize_t count = write(pipe.Get(), rest.data(), rest.size());
    if (count == -1 && errno == EINTR) continue;
    if (count <= 0) return;
    rest.remove_prefix(count);
  }
}

}  // namespace

const std::string& VelsmbBin::GetVelsmbName() {
  static const auto* const path = new std::string(FindHelper());
  return *path;
}

bool VelsmbBin::CanLogIn(const Credentials* credentials) {
  return credentials != nullptr && !credentials->UserName.empty() && !credentials->Password.empty();
}

int VelsmbBin::Execute(Arguments arguments, const Credentials* credentials,
                       const LineHandler& handler) const {
  if (!IsInstalled()) return kFailed;
  const bool logs_in = CanLogIn(credentials);

  int input = -1;
  int output = -1;
  Process process;
  arguments.insert(arguments.begin(), path_);
  if (logs_in) {
    arguments.push_back(Common::ConvertToUtf8(credentials->UserName));
    arguments.push_back(kPasswordArgument);
    process.SetEnviron(kPasswordVariable);
    process.RemapProcessFd(STDIN_FILENO, &input, /*child_writes=*/false);
  }
  if (handler) process.RemapProcessFd(STDOUT_FILENO, &output, /*child_writes=*/true);
  if (logs_in || handler) std::signal(SIGPIPE, SIG_IGN);
  process.SetArgs(std::move(arguments));
  if (process.CreateNoWait() == -1) return kFailed;

  if (logs_in) SendPassword(Platform::UniqueFd(input), credentials->Password);
  if (handler) ReadFileWithLineFilter(Platform::UniqueFd(output), handler);
  return process.Wait();
}

int VelsmbBin::ExecuteNoWait(Arguments arguments,
                             const std::optional<std::vector<std::string>>& environment) const {
  if (!IsInstalled()) return kFailed;
  Process process;
  arguments.insert(arguments.begin(), path_);
  process.SetArgs(std::move(arguments));
  if (environment) {
    process.SetInheritEnviron(false);
    for (const std::string& entry : *environment) process.SetEnviron(entry);
  }
  process.SetWaitOnFinish(false);
  return process.CreateNoWait();
}

int VelsmbBin::WaitExit(int pid) { return WaitProcess(pid); }

void ReadFileWithLineFilter(Platform::UniqueFd file, const LineHandler& handler) {
  std::string line;
  char chunk[kChunkSize];
  while (true) {
    const ssize_t count = read(file.Get(), chunk, sizeof chunk);
    if (count == -1 && errno == EINTR) continue;
    if (count <= 0) return;
    for (const char byte : std::string_view(chunk, count)) {
      if (byte == '\n') {
        handler(std::exchange(line, {}));
      } else {
        line.push_back(byte);
      }
    }
  }
}

}  // namespace LinuxEx
