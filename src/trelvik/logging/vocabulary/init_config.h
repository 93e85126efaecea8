#pragma once

#include <cstdint>
#include <string>

#include "trelvik/logging/vocabulary/records.h"

namespace Logging {

struct InitConfigBase {
  // Which files of the configuration folder are read (docs/logging-configuration.md).
  enum XmlConfigType : uint32_t {
    kNoFiles = 0,
    kExecutableFile = 1,  // <executable>.config
    kAllFiles = 2,        // *.config
    kNamedFile = 3,       // ConfigFile
  };
};

// The start-up record as an object that owns its texts. _log_init_config_t explains the fields.
struct InitConfig : InitConfigBase {
  static InitConfig FromRecord(const _log_init_config_t& record);
  // The record's texts point into this object.
  _log_init_config_t ToRecord() const;

  std::string LogFolder;
  std::string ConfigFolder;
  std::string ConfigFile;
  bool ControlPipe = false;
  bool Listener = false;
  uint32_t MinPort = 0;
  uint32_t MaxPort = 0;
  InitConfigBase::XmlConfigType XmlConfigType = kNoFiles;
};

}  // namespace Logging
