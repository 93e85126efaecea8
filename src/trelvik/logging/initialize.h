// How a program starts logging and sets up its channels.
//
//   Logging::InitConfig start;
//   start.LogFolder = folder;
//   start.XmlConfigType = Logging::InitConfig::kAllFiles;
//   const Logging::Initialize logging(start);
//   Logging::TuneChannel("console", Logging::ConsoleConfig());
//   Logging_LinkChannel("console", nullptr);
#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/logging/logging.h"
#include "trelvik/logging/vocabulary/channel_config.h"
#include "trelvik/logging/vocabulary/init_config.h"

namespace Logging {

class Bind;

// Logging runs, and receives what is reported through Common::Event, while this object lives.
// For the main thread, and once in a process: a second start has no worker thread.
class Initialize {
 public:
  // With a channel, ConfigureChannels runs at once.
  explicit Initialize(const InitConfig& config, const char* channel = nullptr,
                      const char* console_channel = nullptr);
  Initialize(const Initialize&) = delete;
  Initialize& operator=(const Initialize&) = delete;
  ~Initialize();

  // Makes `channel` a compressed log scope and the default channel, echoes it on the console
  // through `console_channel` unless that is null, and reads the configuration files.
  static void ConfigureChannels(const char* channel, const char* console_channel);

 private:
  std::unique_ptr<Bind> bind_;
  uint32_t cookie_;
};

// Logging_TuneChannel with the flat record of `config`.
LoggingResult TuneChannel(const char* channel, const ChannelConfig& config);

// Whether a file channel can write its file now.
bool IsWriting(const char* channel);

}  // namespace Logging
