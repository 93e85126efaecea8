#include "trelvik/tool/console/prompts.h"

#include <termios.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <iostream>
#include <string>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/tool/console/ending_signals.h"

namespace Tool {
namespace {

constexpr char askPassPhrase[] = "Enter password for user: ";
constexpr char askCodePhrase[] =
    "2FA verification: Enter the 6-digit code displayed on your authenticator app";

// What a terminal lets a line hold.
constexpr size_t kMaxLineLength = 4096;

class EchoOff : Common::NonCopyable {
 public:
  EchoOff() : is_terminal_(tcgetattr(STDIN_FILENO, &original_) == 0) {
    if (!is_terminal_) return;
    for (size_t i = 0; i < kEndingSignals.size(); ++i) {
      handlers_[i] = std::signal(kEndingSignals[i], RestoreAndEnd);
      if (handlers_[i] == SIG_IGN) std::signal(kEndingSignals[i], SIG_IGN);
    }
    // A shell switches the echo on when it takes the terminal from a stopped program.
    continue_handler_ = std::signal(SIGCONT, Silence);
    Silence(SIGCONT);
  }

  ~EchoOff() {
    if (!is_terminal_) return;
    std::signal(SIGCONT, continue_handler_);
    tcsetattr(STDIN_FILENO, TCSANOW, &original_);
    for (size_t i = 0; i < kEndingSignals.size(); ++i) std::signal(kEndingSignals[i], handlers_[i]);
  }

 private:
  static void Silence(int /*signal*/) {
    const int interrupted_errno = errno;
    termios silent = original_;
    silent.c_lflag &= ~ECHO;
    tcsetattr(STDIN_FILENO, TCSANOW, &silent);
    errno = interrupted_errno;
  }

  static void RestoreAndEnd(int signal) {
    tcsetattr(STDIN_FILENO, TCSANOW, &original_);
    EndBySignal(signal);
  }

  static inline termios original_;
  bool is_terminal_;
  std::array<void (*)(int), kEndingSignals.size()> handlers_{};
  void (*continue_handler_)(int) = nullptr;
};

// Byte by byte, so that no buffer but ours holds the secret, or takes the next answer away.
Common::String ReadSecretLine() {
  std::string line;
  line.reserve(kMaxLineLength);
  const Common::WipeOnExit wipe(line);
  while (line.size() < kMaxLineLength) {
    char byte = 0;
    const ssize_t count = read(STDIN_FILENO, &byte, 1);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0 || byte == '\n') break;
    line += byte;
  }
  if (line.ends_with('\r')) line.pop_back();
  // Windows' editors put it in front of a text.
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (line.starts_with(kByteOrderMark)) line.erase(0, kByteOrderMark.size());
  return Common::ConvertFromUtf8(line);
}

Common::String Ask(const std::string& prompt, bool quiet) {
  const EchoOff echo_off;
  if (!quiet) std::cout << prompt << std::endl;
  return ReadSecretLine();
}

}  // namespace

Common::String AskPasswordConsole(Common::StringView user, bool quiet) {
  return Ask(askPassPhrase + Common::ConvertToUtf8(user), quiet);
}

Common::String Ask2FaCodeConsole(bool quiet) { return Ask(askCodePhrase, quiet); }

}  // namespace Tool
