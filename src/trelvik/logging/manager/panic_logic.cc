#include "trelvik/logging/manager/panic_logic.h"

#include <utility>

#include "trelvik/core/text/utf8.h"

namespace Logging {

void PanicLogic::Report(LogEvent& event) const {
  const std::shared_ptr<const Target> target = GetTarget();
  if (!target) return;
  const CommonData& common = event.GetCommonData();
  const Common::String text =
      Common::ConvertFromUtf8(event.GetOutputBuffer(kStandardFlags & ~OF_SIGNATURE, {}));
  if (_log_tracer_t* tracer = target->Tracer.get()) {
    tracer->Trace(tracer, nullptr, common.Level, common.Module, common.Code, text.c_str());
  } else if (target->Channel) {
    LogEvent report(common, TextSource{text.c_str()});
    target->Channel->Deliver(report);
  }
}

void PanicLogic::Inherit(const PanicLogic& parents) {
  if (parents.target_ && parents.target_->Tracer.get()) Set(parents.target_->Tracer);
}

void PanicLogic::Replace(Target target) {
  // The old target goes after the lock, since closing its file may raise a panic message.
  auto exchanged = std::make_shared<const Target>(std::move(target));
  const std::lock_guard lock(mutex_);
  target_.swap(exchanged);
}

std::shared_ptr<const PanicLogic::Target> PanicLogic::GetTarget() const {
  const std::lock_guard lock(mutex_);
  return target_;
}

}  // namespace Logging
