#pragma once

#include <atomic>

#include "trelvik/core/non_copyable.h"

namespace Tool {

// The marks that show the speed test's progress on standard output; they bypass logging.
class ProgressLine : Common::NonCopyable {
 public:
  // Whatever is said next, an error too, begins on a line of its own.
  ~ProgressLine() { Interrupt(); }

  // Ends the line of marks, if one has been begun. For any thread that has something to say.
  static void Interrupt();

  void Transferred() { Print(".", true); }
  void Flushed() { Print(":\n", false); }
  void End() { Print("\n", false); }

 private:
  static void Print(const char* mark, bool leaves_open);

  static inline std::atomic<bool> open_ = false;
};

}  // namespace Tool
