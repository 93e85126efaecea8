#pragma once

#include <curl/curl.h>

#include <chrono>
#include <optional>

#include "trelvik/core/text/string.h"

namespace Http::Curl {

// How far a handle's transfer has come at its present address; each redirect begins anew. It is
// called on the thread of the transfer, libcurl's callbacks included.
class RequestProgress {
 public:
  enum class Stage { Resolving, Connecting, Tunnelling, Encrypting, Answering };

  explicit RequestProgress(CURL* easy) : easy_(easy) {}

  void Start();
  // A connection is begun. `tunnelled`: its first answer will be the proxy's, to CONNECT.
  void NoteConnection(bool tunnelled) { awaits_tunnel_ = tunnelled; }
  // Returns whether the header is the server's, and not the proxy's.
  bool NoteHeader();

  Stage GetStage() const;

  // A sentence on what is missing, and what usually causes that.
  Common::String Explain() const;

  // True once the patience is at an end (request_limits.h), and again at each further stage. One
  // that has just begun is not to blame for the wait.
  bool IsNoticeDue();
  // Tells the user that `route` is still waited for, and why. Then no notice is due for this stage.
  Common::String MakeNotice(Common::StringView route);

 private:
  using Clock = std::chrono::steady_clock;

  // libcurl's counts, which go on from one address to the next.
  struct Counts {
    long Redirects = -1;
    long Connections = 0;
    curl_off_t Resolved = 0;
    curl_off_t Ready = 0;
    Clock::time_point Time = Clock::now();
  };

  Counts Read() const;

  CURL* easy_;
  Clock::time_point start_;
  Counts answered_;  // when the last header came
  bool awaits_tunnel_ = false;
  Stage stage_ = Stage::Resolving;  // as last seen
  Clock::time_point stage_start_;
  std::optional<Stage> told_;
};

}  // namespace Http::Curl
