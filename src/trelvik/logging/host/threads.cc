#include "trelvik/logging/host/threads.h"

#include <system_error>
#include <utility>

namespace Logging {
namespace {

thread_local bool on_channel_thread = false;

}  // namespace

std::thread CreateThread(std::function<void()> body) {
  try {
    return std::thread(std::move(body));
  } catch (const std::system_error&) {
    return {};
  }
}

std::thread CreateChannelThread(std::function<void()> body) {
  return CreateThread([body = std::move(body)] {
    on_channel_thread = true;
    body();
  });
}

bool OnChannelThread() { return on_channel_thread; }

}  // namespace Logging
