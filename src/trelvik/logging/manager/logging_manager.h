#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "trelvik/logging/gates/trace_redirector.h"
#include "trelvik/logging/manager/channel_manager.h"
#include "trelvik/logging/vocabulary/init_config.h"

namespace Logging {

// The ways in which channels are steered from outside the code. They stand on the manager, which
// only says when.
struct Steering {
  void (*ParseConfig)(const std::string& folder, const std::string& file_name,
                      InitConfigBase::XmlConfigType type) = nullptr;
  void (*ProcessEnvironment)(const char* variable) = nullptr;
  // The worker ends with the result.
  std::shared_ptr<void> (*StartWorker)(const InitConfig& config, PortRange ports) = nullptr;
};

// The channels of the process, with start-up, shutdown and the ways in for events. It works before
// start-up and after shutdown too, only without configuration files and worker thread.
//
// A forked child waits for no thread or lock of its parent and leaves the parent's open files and
// sockets alone. When it first uses logging, it makes the channels anew; it has no worker thread.
// Only if another thread was changing the channels at the time of the fork, it begins with none.
class LoggingManager : public ChannelManager {
 public:
  // For Logger() alone.
  explicit LoggingManager(const LoggingManager* parents);
  ~LoggingManager() override;

  // InitializeEx and Deinitialize are for the main thread; logging.h describes them.
  uint32_t InitializeEx(const InitConfig& config, _log_tracer_t* panic_tracer,
                        const Steering& steering);
  bool Deinitialize(uint32_t cookie);
  // True from the first shutdown on, for good.
  bool Deinitializing() const { return deinitializing_; }

  void ReadConfiguration();

  // Delivers on this thread. The first event after start-up, self-traces aside, first reads the
  // configuration files.
  void SendEvent(LogEvent& event);
  // Sends to the process's own receiver, if there is one.
  void SendEventAsync(LogEvent& event);
  // The work of PanicMessage.
  void SendPanic(LogEvent& event);

  // 1 for the first section of the process.
  uint64_t NextSectionId() { return ++sections_; }

  TraceRedirector& GetTraceRedirector() { return redirector_; }
  std::optional<UdpAddress> GetOwnReceiver() override { return redirector_.GetReceiver(); }

 private:
  friend LoggingManager& Logger();

  void InheritOnce();
  void CompleteInitialization();
  void Stop();

  InitConfig config_;  // Under the lock.
  Steering steering_;  // Likewise.
  uint32_t cookie_ = 0;
  std::atomic<const LoggingManager*> parents_;  // Until the channels have been made anew.
  std::atomic<bool> configuration_pending_ = false;
  std::atomic<bool> deinitializing_ = false;
  std::atomic<uint64_t> sections_ = 0;
  TraceRedirector redirector_;
  std::shared_ptr<void> worker_;
};

// The one manager. It is stopped when the process exits but never destroyed, so that late static
// destructors and other threads may still log.
LoggingManager& Logger();

}  // namespace Logging
