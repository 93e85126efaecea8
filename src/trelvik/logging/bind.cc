#include "trelvik/logging/bind.h"

#include "trelvik/logging/formatters.h"
#include "trelvik/logging/log.h"

namespace Logging {
namespace {

uint32_t binds_made = 0;

}  // namespace

Bind::Bind() : registered_(binds_made++ == 0) {
  if (registered_) Common::AddTraceLogic(*this);
}

Bind::~Bind() {
  if (registered_) Common::RemoveTraceLogic(*this);
}

void Bind::Trace(const char* channel, Common::EventLevel level, uint32_t module, uint32_t code,
                 const char16_t* text) {
  _log_tracer_t* tracer = Logging_GetTracer();
  tracer->Trace(tracer, channel, static_cast<int>(level), static_cast<uint16_t>(module),
                static_cast<uint16_t>(code), text);
}

void Bind::TraceWithFields(const char* channel, Common::EventLevel level, uint32_t module,
                           uint32_t code, const char16_t* text,
                           std::span<const Common::EventField> fields) {
  _log_tracer_t* tracer = Logging_GetTracer();
  tracer->TraceWithFields(tracer, channel, static_cast<int>(level), static_cast<uint16_t>(module),
                          static_cast<uint16_t>(code), text,
                          FieldFormatter::ToRecords(fields.data()),
                          static_cast<int>(fields.size()));
}

void Bind::TraceError(const char* channel, Common::EventLevel level, const Common::Error& error) {
  LogError(static_cast<int>(level), error, channel);
}

}  // namespace Logging
