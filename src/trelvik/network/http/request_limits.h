#pragma once

#include <chrono>

namespace Http {

// How long requests may take. Only tests shorten this, before the first one.
struct RequestLimits {
  std::chrono::seconds Connecting{20};  // from looking the name up to encryption
  std::chrono::seconds Total{120};
  // Then a request tells the user what it is waiting for.
  std::chrono::seconds Patience{15};
  // Then no further attempt begins at a request that has failed.
  std::chrono::seconds Attempts{180};
  // The same if the last attempt has not even brought an encrypted connection about: a server that
  // lives, however slow, answers to that much sooner than to a request.
  std::chrono::seconds AttemptsToConnect{45};
};

inline RequestLimits request_limits;

}  // namespace Http
