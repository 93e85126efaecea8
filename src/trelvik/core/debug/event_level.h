#pragma once

#include <cstdint>

namespace Common {

// How grave an event is; the numbers are those of the logs.
enum class EventLevel : int32_t {
  Debug = 1,
  Information = 2,
  Warning = 3,
  Error = 4,
  CriticalError = 5,
};

}  // namespace Common
