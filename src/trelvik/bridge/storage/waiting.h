#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "liborvel_client/trouble.h"
#include "trelvik/bridge/client.h"
#include "trelvik/core/text/string.h"
#include "trelvik/core/threads/timeout.h"

// What the user is told about a call that takes long: its retries would look like a hang.
namespace OrvelStorage {

// What the client has met on the way to that server, at which step, and what usually causes that.
Common::String ExplainTrouble(const orvel_trouble& trouble, const EndpointConfig& server,
                              const Network::HttpProxySettings& proxy);

// Lives as long as one call. Once that has taken `patience`, it gives a notice with the cause and
// the time left, and again whenever the cause changes.
class WaitingNotice {
 public:
  using Duration = std::chrono::milliseconds;
  using TimePoint = std::chrono::steady_clock::time_point;
  // Is given the start of the call, on another thread.
  using CauseFinder = std::function<Common::String(TimePoint start)>;

  // `route` names the server. It and `tell` must outlive the notice.
  WaitingNotice(Common::StringView route, Duration patience, Duration timeout, CauseFinder cause,
                const NoticeHandler& tell);
  ~WaitingNotice();

  TimePoint Start() const { return start_; }
  Duration Waited() const;

 private:
  void Watch(Common::StringView route, Duration interval, Duration timeout,
             const CauseFinder& cause, const NoticeHandler& tell);

  const TimePoint start_ = std::chrono::steady_clock::now();
  std::mutex mutex_;
  std::condition_variable changed_;
  bool call_ended_ = false;
  Common::Timeout patience_;  // last: it waits for Watch to return
};

}  // namespace OrvelStorage
