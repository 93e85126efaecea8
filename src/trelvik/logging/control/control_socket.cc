#include "trelvik/logging/control/control_socket.h"

#include <thread>
#include <utility>

#include "trelvik/core/text/string.h"
#include "trelvik/file/little_endian.h"
#include "trelvik/logging/control/commands.h"

namespace Logging {
namespace {

constexpr std::string_view kMagic = "Log-mcsg";
constexpr std::string_view kNoOperation = "Nop--Nop";
constexpr size_t kMaxCommandSize = 255;
constexpr std::chrono::milliseconds kTimePerClient{3000};
constexpr std::chrono::milliseconds kPauseAfterRefusal{20};

bool SkipToMagic(Pipe& client) {
  for (;;) {
    const std::string piece = client.Receive(kMagic.size());
    if (piece == kMagic) return true;
    if (piece.empty() || piece == kNoOperation) return false;
  }
}

std::optional<std::string> ReceiveCommand(Pipe& client) {
  if (!SkipToMagic(client)) return std::nullopt;
  const std::string size_field = client.Receive(sizeof(uint32_t));
  if (size_field.size() != sizeof(uint32_t)) return std::nullopt;
  const auto size = LoadLittleEndian<uint32_t>(size_field, 0);
  if (size > kMaxCommandSize) return std::nullopt;
  const std::string text = client.Receive(size);
  if (text.size() != size) return std::nullopt;
  return std::string(Common::UpToZero<char>(text));
}

void SendResponse(Pipe& client, const std::string& reply) {
  std::string frame(kMagic);
  AppendLittleEndian<uint32_t>(frame, reply.size() + 1);
  frame.append(reply).push_back('\0');
  client.Send(frame);
}

}  // namespace

std::string ControlSocketName() { return "logging-control-" + std::to_string(getpid()); }

void HandleControl(UnixPipe& listener, int interrupt) {
  Platform::UniqueFd connection = listener.Accept();
  if (!connection) {
    // While the process is out of descriptors, the listener keeps signalling.
    std::this_thread::sleep_for(kPauseAfterRefusal);
    return;
  }
  Pipe client(std::move(connection), DeadlineAfter(kTimePerClient), interrupt);
  if (const std::optional<std::string> command = ReceiveCommand(client)) {
    SendResponse(client, HandleCommand(*command));
  }
}

}  // namespace Logging
