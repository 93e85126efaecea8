#pragma once

#include <memory>
#include <mutex>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/vocabulary/tracer_ref.h"

namespace Logging {

// Where panic messages go: to a back end, to a tracer, or nowhere. Any thread may use it; a target
// that is replaced lives on until its last message has been handled.
class PanicLogic {
 public:
  void Set(std::shared_ptr<Backend> backend) { Replace({std::move(backend), {}}); }
  void Set(TracerRef tracer) { Replace({nullptr, std::move(tracer)}); }
  void Clear() { Replace({}); }
  // Takes over the tracer of a forked child's parent, if it has one.
  void Inherit(const PanicLogic& parents);

  // Hands the event's text on, whatever the back end's level is.
  void Report(LogEvent& event) const;

 private:
  struct Target {
    std::shared_ptr<Backend> Channel;
    TracerRef Tracer;
  };

  void Replace(Target target);
  std::shared_ptr<const Target> GetTarget() const;

  mutable std::mutex mutex_;
  std::shared_ptr<const Target> target_;
};

}  // namespace Logging
