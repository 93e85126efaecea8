#include "trelvik/logging/logging.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/config_files/parse_config.h"
#include "trelvik/logging/control/commands.h"
#include "trelvik/logging/control/worker.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/manager/logging_manager.h"

using namespace Logging;

namespace {

constexpr Steering kSteering = {
    .ParseConfig = ParseConfig,
    .ProcessEnvironment = ProcessEnvironment,
    .StartWorker = [](const InitConfig& config, PortRange ports) -> std::shared_ptr<void> {
      return Worker::Start(config, ports);
    }};

void Send(const CommonData& common, const SourceData& source) {
  if (ChannelName(common.Channel).IsReserved()) return;
  Contain([&] {
    LogEvent event(common, source);
    Logger().SendEvent(event);
  });
}

constinit _log_tracer_t manager_tracer = {
    .AddRef = [](_log_tracer_t*) {},
    .Release = [](_log_tracer_t*) { return 1; },
    .Trace =
        [](_log_tracer_t*, const char* channel, int level, uint16_t module, uint16_t code,
           const char16_t* text) {
          Send({channel, level, module, code}, TextSource{text});
        },
    .TraceWithFields =
        [](_log_tracer_t*, const char* channel, int level, uint16_t module, uint16_t code,
           const char16_t* text, const _log_event_field* fields, int count) {
          Send({channel, level, module, code}, TextSource{text, fields, count});
        },
    .TraceError =
        [](_log_tracer_t*, const char* channel, int level, const _log_error_t* error) {
          Send({channel, level}, ErrorSource{error});
        },
};

}  // namespace

uint32_t Logging_InitializeEx(const _log_init_config_t* config, _log_tracer_t* panic_tracer) {
  if (!config) return 0;
  return Contain(0U, [&] {
    return Logger().InitializeEx(InitConfig::FromRecord(*config), panic_tracer, kSteering);
  });
}

int Logging_Deinitialize(uint32_t cookie) {
  return Contain(false, [&] { return Logger().Deinitialize(cookie); });
}

void Logging_ReadConfiguration() {
  Contain([] { Logger().ReadConfiguration(); });
}

int Logging_CheckLevel(const char* channel, int level) {
  return Contain(false, [&] { return Logger().CheckLevel(channel, level); });
}

void Logging_LogWithTag(const char* channel, int level, _log_line_tag tag, const char* format,
                        va_list arguments) {
  const PrintfCall call(format, arguments);
  Send({channel, level}, FormatSource{&call, &tag});
}

void Logging_LogBuffer(const char* channel, int level, const void* buffer, uint32_t length) {
  Send({channel, level}, BufferSource{{static_cast<const char*>(buffer), buffer ? length : 0}});
}

void Logging_LogEnterSection(_log_line_tag tag, int level, const char* channel,
                             _log_enter_section_info* section, const char* format,
                             va_list arguments) {
  const uint64_t now = EventTimeNow().time_since_epoch().count();
  *section = {Logger().NextSectionId(), now / 1000, now % 1000};
  const PrintfCall call(format, arguments);
  Send({channel, level}, EnterSource{&tag, section->Id, &call});
}

void Logging_LogLeaveSection(_log_line_tag tag, int level, const char* channel,
                             const _log_enter_section_info* section, uint8_t exception) {
  Send({channel, level}, LeaveSource{&tag, section, exception != 0, EventTimeNow()});
}

_log_tracer_t* Logging_GetTracer() { return &manager_tracer; }

void Logging_FlushBuffers() {
  Contain([] { Logger().FlushBuffers(); });
}

LoggingResult Logging_TuneChannel(const char* channel, const _log_channel_config* config) {
  return Contain(LOGGING_RC_INTERNAL, [&] {
    const std::unique_ptr<ChannelConfig> converted = ChannelConfig::Create(config);
    return converted ? Logger().TuneChannel(channel, *converted) : kResultBadRecord;
  });
}

LoggingResult Logging_GetChannelConfig(const char* channel, _log_channel_config** config) {
  SAFE_ASSERT(config);
  if (!config) return LOGGING_RC_INVALID_PARAM;
  *config = nullptr;
  return Contain(LOGGING_RC_INTERNAL, [&] {
    std::unique_ptr<ChannelConfig> copy;
    if (const LoggingResult failure = Logger().GetChannel(channel, copy)) return failure;
    *config = copy->CreateLogConfig();
    return *config ? LOGGING_RC_NOERROR : LOGGING_RC_INTERNAL;
  });
}

LoggingResult Logging_LinkChannel(const char* from, const char* to) {
  return Contain(LOGGING_RC_INTERNAL, [&] { return Logger().LinkChannel(from, to); });
}

LoggingResult Logging_SetDefaultChannel(const char* channel) {
  return Contain(LOGGING_RC_INTERNAL, [&] { return Logger().SetDefaultChannel(channel); });
}

void Logging_GetDefaultChannel(char** name) {
  if (!name) return;
  *name = nullptr;
  Contain([&] { *name = DuplicateText(Logger().GetDefaultChannel()); });
}

void Logging_SetErrorFormatter(_log_error_formatter formatter) { ErrorsFormatter = formatter; }

void Logging_SetFieldFormatter(_log_fields_formatter formatter) { FieldsFormatter = formatter; }
