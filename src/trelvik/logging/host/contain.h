#pragma once

#include <cerrno>
#include <exception>

#include "trelvik/core/error.h"
#include "trelvik/logging/host/scoped_value.h"

namespace Logging {

// Runs `work` so that its caller notices nothing of it: errno stays, and an exception, of short
// memory or from a tracer, ends here with the result `failed`.
template <class Result, class Work>
Result Contain(Result failed, Work work) {
  const ScopedValue keep_errno(errno, errno);
  try {
    return work();
  } catch (const std::exception&) {
    return failed;
  } catch (const Common::Error&) {
    return failed;
  }
}

template <class Work>
void Contain(Work work) {
  Contain(false, [&] {
    work();
    return true;
  });
}

}  // namespace Logging
