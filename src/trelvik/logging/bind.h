#pragma once

#include "trelvik/core/debug/trace.h"
#include "trelvik/core/non_copyable.h"

namespace Logging {

// Carries what is reported through Common::Event into logging, for as long as it lives. Only the
// first one of a process does, so that no event is logged twice. For the main thread.
class Bind final : public Common::TraceLogic, Common::NonCopyable {
 public:
  Bind();
  ~Bind() override;

  void Trace(const char* channel, Common::EventLevel level, uint32_t module, uint32_t code,
             const char16_t* text) override;
  void TraceWithFields(const char* channel, Common::EventLevel level, uint32_t module,
                       uint32_t code, const char16_t* text,
                       std::span<const Common::EventField> fields) override;
  void TraceError(const char* channel, Common::EventLevel level,
                  const Common::Error& error) override;
  bool SupportsLevelFiltering() const override { return true; }

 private:
  bool registered_;
};

}  // namespace Logging
