#pragma once

#include <atomic>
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
  // `server` is "host:port".
  Session(std::string server, std::unique_ptr<Client::CertificateStorage> certificates,
          const Settings& settings);

  orvel_client* ProtocolClient() const { return client_.get(); }
  const ar_io_orvel_timeouts& Timeouts() const { return timeouts_; }

  // Makes one call into the storage libraries and converts a negative result (errors.h). The first
  // call that takes long says so in the log: its retries would look like a program that hangs.
  [[nodiscard]] Common::Error Call(Common::LineTag tag, Common::ErrorCode otherwise,
                                   const std::function<int(ar_error* details)>& call) const;

 private:
  void AnnounceWaiting() const;

  std::string server_;
  ar_io_orvel_timeouts timeouts_;
  std::unique_ptr<orvel_client, void (*)(orvel_client*)> client_;
  const Renewal* renewal_;  // the client's
  mutable std::atomic<bool> waiting_announced_ = false;
};

}  // namespace OrvelStorage
