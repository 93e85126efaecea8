#include "trelvik/logging/vocabulary/init_config.h"

#include "trelvik/core/text/string.h"

namespace Logging {

InitConfig InitConfig::FromRecord(const _log_init_config_t& record) {
  InitConfig config;
  config.LogFolder = Common::ViewOrEmpty(record.LogFolder);
  config.ConfigFolder = Common::ViewOrEmpty(record.ConfigFolder);
  config.ConfigFile = Common::ViewOrEmpty(record.ConfigFile);
  config.ControlPipe = record.ControlPipe != 0;
  config.Listener = record.Listener != 0;
  config.MinPort = record.MinPort;
  config.MaxPort = record.MaxPort;
  config.XmlConfigType = static_cast<InitConfigBase::XmlConfigType>(record.XmlConfigType);
  return config;
}

_log_init_config_t InitConfig::ToRecord() const {
  return {.LogFolder = LogFolder.c_str(),
          .ConfigFolder = ConfigFolder.c_str(),
          .ConfigFile = ConfigFile.c_str(),
          .ControlPipe = ControlPipe,
          .Listener = Listener,
          .MinPort = MinPort,
          .MaxPort = MaxPort,
          .XmlConfigType = XmlConfigType};
}

}  // namespace Logging
