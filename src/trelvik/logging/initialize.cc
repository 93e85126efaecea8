#include "trelvik/logging/initialize.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/bind.h"
#include "trelvik/logging/formatters.h"
#include "trelvik/logging/manager/logging_manager.h"

namespace Logging {

Initialize::Initialize(const InitConfig& config, const char* channel, const char* console_channel) {
  Logging_SetErrorFormatter(ErrorFormatter::FormatCommonError);
  Logging_SetFieldFormatter(FieldFormatter::FormatField);
  bind_ = std::make_unique<Bind>();
  const _log_init_config_t record = config.ToRecord();
  cookie_ = Logging_InitializeEx(&record, nullptr);
  SAFE_ASSERT(cookie_);
  if (channel) ConfigureChannels(channel, console_channel);
}

Initialize::~Initialize() {
  if (cookie_ == 0) return;
  const bool stopped = Logging_Deinitialize(cookie_);
  SAFE_ASSERT(stopped);
}

void Initialize::ConfigureChannels(const char* channel, const char* console_channel) {
  LogScopeConfig files;
  files.Prefix = channel;
  TuneChannel(channel, files);
  Logging_SetDefaultChannel(channel);
  Logging_LinkChannel("debugger", channel);
  if (console_channel) {
    TuneChannel(console_channel, ConsoleConfig());
    Logging_LinkChannel(console_channel, channel);
  }
  Logging_ReadConfiguration();
}

LoggingResult TuneChannel(const char* channel, const ChannelConfig& config) {
  const Block<_log_channel_config> record(config.CreateLogConfig());
  return record ? Logging_TuneChannel(channel, record.get()) : LOGGING_RC_INTERNAL;
}

bool IsWriting(const char* channel) {
  uint32_t active = 0;
  return Logger().GetDWordProperty(channel, "active", active) == LOGGING_RC_NOERROR && active != 0;
}

}  // namespace Logging
