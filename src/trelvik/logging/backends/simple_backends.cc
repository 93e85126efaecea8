#include "trelvik/logging/backends/simple_backends.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/text/string.h"

namespace Logging {

LoggingResult NullBackend::ApplyConfig(const char*) {
  Config.Flags = 0;
  return LOGGING_RC_NOERROR;
}

LoggingResult CustomBackend::ApplyConfig(const char*) {
  return Config.TracerIf.get() ? LOGGING_RC_NOERROR : LOGGING_RC_INVALID_PARAM;
}

void CustomBackend::HandleEvent(LogEvent& event) {
  _log_tracer_t* tracer = Config.TracerIf.get();
  if (!tracer) {
    SAFE_ASSERT_FAILED("Config.TracerIf");
    return;
  }
  const auto& [channel, level, module, code] = event.GetCommonData();
  const auto* error = std::get_if<ErrorSource>(&event.GetSourceData());
  const auto* text = std::get_if<TextSource>(&event.GetSourceData());
  if (error) {
    tracer->TraceError(tracer, channel, level, error->Error);
  } else if (text && text->Fields) {
    tracer->TraceWithFields(tracer, channel, level, module, code, text->Text, text->Fields,
                            text->Count);
  } else if (text && text->Text) {
    tracer->Trace(tracer, channel, level, module, code, text->Text);
  } else {
    const std::string_view body = event.GetOutputBuffer(GetFlags() | OF_NOLF, GetPrefix());
    tracer->Trace(tracer, channel, level, module, code, Common::Widen(body).c_str());
  }
}

}  // namespace Logging
