#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "libvornik/orvel.h"
#include "trelvik/bridge/client.h"

namespace OrvelStorage {

class Renewal;

// The configured protocol client that a Client and all its directories and files share.
class Session {
 public:
  // The kinds of call, which differ in their deadlines.
  enum class Work { Metadata, Data, CleanUp };

  Session(const EndpointConfig& server, std::unique_ptr<Client::CertificateStorage> certificates,
          const Settings& settings);

  orvel_client* ProtocolClient() const { return client_.get(); }
  // What the handles begin with.
  const ar_io_orvel_timeouts& Timeouts() const { return timeouts_; }
  // In milliseconds. Closing and deleting get little time while the storage seems to be gone, or
  // each would wait for it all over again; their callers put that into the handle.
  uint32_t TimeoutFor(Work work) const;

  // Makes one call into the storage libraries and converts a negative result (errors.h). A call
  // that takes long tells why meanwhile (waiting.h), and in its error if it runs out of time.
  [[nodiscard]] Common::Error Call(Common::LineTag tag, Common::ErrorCode otherwise,
                                   const std::function<int(ar_error* details)>& call,
                                   Work work = Work::Metadata) const;

 private:
  Common::String FindCause(std::chrono::steady_clock::time_point since) const;

  Common::String route_;  // the server and the proxy, for the user
  const EndpointConfig server_;
  const Network::HttpProxySettings proxy_;  // without the login
  uint32_t patience_;
  NoticeHandler on_waiting_;
  ar_io_orvel_timeouts timeouts_;
  std::unique_ptr<orvel_client, void (*)(orvel_client*)> client_;
  const Renewal* renewal_;  // the client's
  // A call has run out of time, and none has succeeded since.
  mutable std::atomic<bool> seems_gone_ = false;
};

}  // namespace OrvelStorage
