#include "trelvik/logging/manager/logging_manager.h"

#include <cstdlib>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/threads/per_process.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/host/scoped_value.h"
#include "trelvik/logging/host/threads.h"

namespace Logging {
namespace {

constexpr char kInitCommands[] = "LOGGING_INIT_CMD";
constexpr char kPostInitCommands[] = "LOGGING_POST_INIT_CMD";

thread_local bool reporting_panic = false;

PortRange PortsOf(const InitConfig& config) {
  if (config.MinPort == 0 || config.MaxPort == 0) return {};
  SAFE_ASSERT(config.MaxPort >= config.MinPort);
  SAFE_ASSERT(config.MaxPort > config.MinPort || !config.Listener);
  return {static_cast<uint16_t>(config.MinPort), static_cast<uint16_t>(config.MaxPort)};
}

}  // namespace

LoggingManager& Logger() {
  static constinit Common::PerProcess<LoggingManager> managers;
  [[maybe_unused]] static const int registered = std::atexit([] {
    if (managers.Exists()) Contain([] { Logger().Stop(); });
  });
  LoggingManager& manager = managers.Get();
  manager.InheritOnce();
  return manager;
}

LoggingManager::LoggingManager(const LoggingManager* parents) : parents_(parents) {
  if (!parents) return;
  if (parents->parents_) parents_ = parents->parents_.load();
  cookie_ = parents->cookie_;
  configuration_pending_ = parents->configuration_pending_.load();
  deinitializing_ = parents->deinitializing_.load();
  sections_ = parents->sections_.load();
}

LoggingManager::~LoggingManager() = default;

void LoggingManager::InheritOnce() {
  if (!parents_ || MapLock::IsHeldByThisThread() || OnChannelThread()) return;
  Contain([this] {
    const MapLock::Writing writing(lock_);
    const LoggingManager* parents = parents_.exchange(nullptr);
    if (!parents || parents->lock_.IsHeldForWriting()) return;
    config_ = parents->config_;
    steering_ = parents->steering_;
    InheritChannels(*parents);
  });
}

uint32_t LoggingManager::InitializeEx(const InitConfig& config, _log_tracer_t* panic_tracer,
                                      const Steering& steering) {
  if (cookie_ != 0) return 0;
  cookie_ = static_cast<uint32_t>(std::rand()) + 1;
  panic_logic_.Set(TracerRef::Adopt(panic_tracer));
  // The name and the rules of the time zone are read once: better now than in the middle of a line.
  GetProcessName();
  ToLocalTime(0);

  const PortRange ports = PortsOf(config);
  {
    const MapLock::Writing writing(lock_);
    config_ = config;
    steering_ = steering;
    settings_ = {config.LogFolder, ports};
  }
  steering_.ProcessEnvironment(kInitCommands);
  if (config.XmlConfigType == InitConfig::kNoFiles) {
    steering_.ProcessEnvironment(kPostInitCommands);
  } else {
    configuration_pending_ = true;
  }
  if ((config.ControlPipe || config.Listener) && !Deinitializing()) {
    worker_ = steering_.StartWorker(config, ports);
  }
  return cookie_;
}

bool LoggingManager::Deinitialize(uint32_t cookie) {
  if (cookie == 0 || cookie != cookie_) return false;
  Stop();
  cookie_ = 0;
  return true;
}

void LoggingManager::Stop() {
  deinitializing_ = true;
  configuration_pending_ = false;
  // The worker first: a last control command could create a channel.
  worker_.reset();
  RemoveAllChannels();
  ShutdownBackends();
  panic_logic_.Clear();
}

void LoggingManager::ReadConfiguration() {
  const MapLock::Writing writing(lock_);
  configuration_pending_ = false;
  if (config_.XmlConfigType == InitConfig::kNoFiles) return;
  steering_.ParseConfig(config_.ConfigFolder, config_.ConfigFile, config_.XmlConfigType);
  steering_.ProcessEnvironment(kPostInitCommands);
}

void LoggingManager::CompleteInitialization() {
  // An event from the middle of another operation leaves the work to the next one.
  if (!configuration_pending_ || MapLock::IsHeldByThisThread()) return;
  const MapLock::Writing writing(lock_);
  if (configuration_pending_) ReadConfiguration();
}

void LoggingManager::SendEvent(LogEvent& event) {
  if (OnChannelThread()) return;
  const bool self_trace = ChannelName(event.GetChannelID()).Text() == kTraceChannel;
  if (!self_trace) CompleteInitialization();
  const ScopedValue writing(writing_self_trace, writing_self_trace || self_trace);
  Deliver(event);
}

void LoggingManager::SendEventAsync(LogEvent& event) {
  if (!Deinitializing()) redirector_.Send(event);
}

void LoggingManager::SendPanic(LogEvent& event) {
  if (reporting_panic) return;
  const ScopedValue reporting(reporting_panic, true);
  panic_logic_.Report(event);
  if (writing_self_trace) return;
  LogEvent copy({kTraceChannel, kCritical}, event.GetSourceData());
  SendEventAsync(copy);
}

}  // namespace Logging
