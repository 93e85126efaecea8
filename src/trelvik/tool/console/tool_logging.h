#pragma once

#include "trelvik/logging/initialize.h"

namespace Tool {

// The tool's logging, for as long as this object lives. In the current directory, cvt_event.log
// gets the default channel, which the console shows too, cvt_kiv.log the storage libraries' lines
// and cvt_curl.log those of HTTP. Where they cannot be written, a line says so, and the run goes
// on.
class ToolLogging {
 public:
  // With `verbose` the console also shows debug lines.
  explicit ToolLogging(bool verbose);

 private:
  Logging::Initialize logging_;
};

}  // namespace Tool
