#include "trelvik/tool/console/progress_line.h"

#include <iostream>

namespace Tool {

void ProgressLine::Interrupt() {
  if (open_.exchange(false)) std::cout << std::endl;
}

void ProgressLine::Print(const char* mark, bool leaves_open) {
  std::cout << mark << std::flush;
  open_ = leaves_open;
}

}  // namespace Tool
