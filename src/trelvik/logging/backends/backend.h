// What all back ends share. A new kind derives from BaseBackend and enters backend_factory.cc.
#pragma once

#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/mutex.h"
#include "trelvik/logging/backends/property.h"
#include "trelvik/logging/events/log_event.h"
#include "trelvik/logging/vocabulary/channel_config.h"

// What may happen to a channel that an observer wants to know.
enum _log_channel_event { LOG_CHANNEL_EVENT_ROTATED = 0 };

namespace Logging {

// Serves one channel: it holds the channel's configuration and routes, and puts its events
// somewhere.
//
// Whatever changes a back end runs under the channel map's write lock, so its read lock is enough
// to look at configuration and routes. Changes of the configuration, property access and, with
// BF_SERIALIZE, events also hold the back end's own lock: panic messages come past the map.
class Backend : Common::NonCopyable {
 public:
  // Holds a back end's lock, and notes that this thread is at work in it.
  class [[nodiscard]] Visit : Common::NonCopyable {
   public:
    explicit Visit(Backend& backend, bool lock = true);
    ~Visit();

    // Gives the lock up early. The thread still counts as being at work in the back end.
    void Unlock();

    static bool IsUnderWay(const Backend& backend);

   private:
    Backend& backend_;
    bool locked_;
    const Visit* outer_;
  };

  using EventCallback = std::function<void(_log_channel_event event, void* data, uint32_t size)>;

  virtual ~Backend() = default;

  // For a new back end in a forked child, before its SetConfig: takes over the routes and free-form
  // properties of its parent's.
  void Inherit(const Backend& parents);

  // Takes a configuration of the back end's own type. It stays even when it cannot be applied.
  LoggingResult SetConfig(const char* channel, const ChannelConfig& config);
  virtual const ChannelConfig& GetConfig() const = 0;
  void SetLevel(int level);
  // The configured output flags and the back end's own.
  uint32_t GetFlags() const;

  // Whether the channel is disabled or the event below its level.
  virtual bool SkipEvent(const LogEvent& event) const;
  // Counts and handles the event. One that this back end has itself caused, on this thread, is
  // dropped: a failure must not be reported to the place that fails.
  void Deliver(LogEvent& event);
  uint64_t GetUsageCount() const { return usage_count_; }

  // Called before the manager lets go of the back end. Neither holds the back end's lock.
  virtual void StopChannel() {}
  virtual void FlushBuffers() {}

  // The last lines of the log file with that index; the whole file for a count below 1.
  virtual LoggingResult ReadLog(int lines, std::string& text, int index);
  virtual LoggingResult CreateSubchannel(const char* name, const char* parameter,
                                         std::string& subchannel);

  // Built-in properties, and free-form ones: any other name can be given a number, and is removed
  // by an empty value.
  std::vector<std::string> GetPropertyName(bool custom) const;
  virtual LoggingResult GetProperty(std::string_view name, std::string& value);
  LoggingResult GetDWordProperty(std::string_view name, uint32_t& value);
  LoggingResult SetProperty(std::string_view name, std::string_view value);

  // The channel that takes the events instead; empty for none.
  const std::string& GetRedirection() const { return redirection_; }
  void SetRedirection(std::string channel) { redirection_ = std::move(channel); }
  // The channels that take the events as well.
  const std::vector<std::string>& GetLinks() const { return links_; }
  LoggingResult AddLink(std::string_view channel);
  LoggingResult RemoveLink(std::string_view channel);

  // To be installed before events flow.
  void SetEventCallback(EventCallback callback) { event_callback_ = std::move(callback); }
  void ReportEvent(_log_channel_event event, void* data, uint32_t size) const;

 protected:
  explicit Backend(uint32_t backend_flags) : backend_flags_(backend_flags) {}

  // Whether a parent process may still be writing the channel's files.
  bool IsInherited() const { return inherited_; }
  // Whether the file was the channel's in a parent process that still runs. The file's lock does
  // not tell: a parent gives it up for a moment when it sets the channel up anew.
  bool IsParentsFile(const std::string& path) const;

  PrefixParams GetPrefix() const { return {GetConfig().MsgPrefix, prefix_resolved_}; }

  // LogTrace for a HandleEvent under BF_SERIALIZE: the line is logged once the back end's lock is
  // free. Two channels that both take the self-trace would otherwise wait for each other's lock.
  void TraceAfterEvent(int level, std::string text) { pending_trace_ = {level, std::move(text)}; }

  // The index in a property name such as "log-file-1".
  static std::optional<uint32_t> LogFileIndex(std::string_view property);

 private:
  struct Trace {
    int Level;
    std::string Text;
  };

  virtual void HandleEvent(LogEvent& event) = 0;
  // Acts on the configuration that SetConfig has just stored.
  virtual LoggingResult ApplyConfig(const char* /*channel*/) { return LOGGING_RC_NOERROR; }
  virtual std::vector<Property> BuildPropertyArray() { return {}; }
  virtual ChannelConfig& MutableConfig() = 0;
  // The file that the channel keeps open, for those that keep one.
  virtual std::string GetOwnFile() const { return {}; }

  const Property* FindProperty(std::string_view name) const;
  LoggingResult SetCustomProperty(std::string_view name, std::string_view value);

  const uint32_t backend_flags_;
  bool inherited_ = false;
  // Whose the file is, and that file if it is not this process's own.
  pid_t file_owner_ = getpid();
  std::string parents_file_;
  bool prefix_resolved_ = true;
  std::string redirection_;
  std::vector<std::string> links_;
  Mutex lock_;
  std::optional<Trace> pending_trace_;
  std::atomic<uint64_t> usage_count_ = 0;
  std::vector<Property> properties_;
  std::map<std::string, std::string, std::less<>> custom_properties_;
  EventCallback event_callback_;
};

// A back end with its class of configuration and its BF_ flags.
template <class ConfigClass, uint32_t kBackendFlags = 0>
class BaseBackend : public Backend {
 public:
  const ConfigClass& GetConfig() const final { return Config; }

 protected:
  BaseBackend() : Backend(kBackendFlags) {}

  ConfigClass Config;

 private:
  ChannelConfig& MutableConfig() final { return Config; }
};

}  // namespace Logging
