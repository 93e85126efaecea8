#pragma once

#include <functional>
#include <string>

namespace Common {

struct DumpStackParam {
  // How many frames to capture at most.
  int FrameCount = 0;
  // Gets each frame as a line of text, beginning with DumpStack's own; false stops the dump.
  std::function<bool(int index, const std::string& line)> Callback;
  // A return address: the frames before its own are left out, however many inlining has left.
  const void* From = nullptr;
};

// Describes the stack of the calling thread. Returns the callback's last result; false when no
// frame could be captured.
bool DumpStack(const DumpStackParam& param);

}  // namespace Common
