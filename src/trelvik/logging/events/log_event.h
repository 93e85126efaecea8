#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/thread_id.h"
#include "trelvik/logging/events/event_source.h"
#include "trelvik/logging/events/timestamp.h"

namespace Logging {

// A channel's message prefix. Unless it is resolved, its placeholders are expanded for each event.
struct PrefixParams {
  std::string_view Text;
  bool Resolved = true;
};

// One event on its way to the channels, and the layout of its line:
//
//   2024-03-05T14:07:09:042+05:30 pname(pid) tid I00000000: <prefix><message>\n
//   '------------------ lead ------------------''----------- body -----------'
//
// Nothing is formatted before a channel asks for it, and nothing twice for channels that ask
// alike. An event belongs to the thread that logs it and dies with the logging call.
class LogEvent : Common::NonCopyable {
 public:
  // An error brings its own module and code.
  LogEvent(const CommonData& common, const SourceData& source);

  const CommonData& GetCommonData() const { return common_; }
  const SourceData& GetSourceData() const { return source_; }

  // A channel name may carry a hive behind a '#'. The identity is the name without it, or null.
  const char* GetChannelID() const;
  std::string_view GetHive() const;
  bool ForRegularChannel() const { return !channel_id_; }

  // For an event that goes to the trace redirector only.
  void MarkAsync() { async_ = true; }
  bool IsAsync() const { return async_; }

  // For an event that came as a packet. A malformed time stamp gives way to the current time.
  enum class Origin { kThisProcess, kAnotherProcess };
  void MarkReceived(Origin origin, std::string_view timestamp, Common::ThreadId sender);
  // Where a packet came from; none for an event that was logged here.
  std::optional<Origin> ReceivedFrom() const { return received_from_; }

  // The time of the first request; with the zone under OF_TZD.
  std::string_view GetTimestamp(uint32_t flags);

  // Brings the message up to date for these OF_ and BF_ flags.
  void FormatMessageText(uint32_t flags);
  // Appends the lead to `line`.
  void AppendLead(uint32_t flags, std::string& line);
  // The body, valid until the next request.
  std::string_view GetOutputBuffer(uint32_t flags, const PrefixParams& prefix);
  // Replaces `line` by lead and body.
  void GetOutputBuffer(uint32_t flags, const PrefixParams& prefix, std::string& line);

  // For small things that need not outlive the event.
  std::pmr::memory_resource* GetMemory() { return &memory_; }

 private:
  void BuildBody(uint32_t flags);

  CommonData common_;
  SourceData source_;
  std::optional<std::string> channel_id_;  // Only for a name with a hive.
  std::optional<Timestamp> timestamp_;
  Common::ThreadId thread_ = Common::GetCurrentThreadId();
  bool async_ = false;
  std::optional<Origin> received_from_;

  // Ordinary lines fit in here and need no allocation.
  std::array<std::byte, 4096> inline_area_;
  std::pmr::monotonic_buffer_resource memory_{inline_area_.data(), inline_area_.size()};

  // Each text, and the flags it was built with as far as they matter to it.
  std::pmr::string message_{&memory_};
  std::optional<uint32_t> message_flags_;
  std::pmr::string prefix_{&memory_};
  std::pmr::string body_{&memory_};
  std::optional<uint32_t> body_flags_;
};

}  // namespace Logging
