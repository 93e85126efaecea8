#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "trelvik/bridge/certificate.h"
#include "trelvik/core/text/string.h"
#include "trelvik/file/dir.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace OrvelStorage {

class Session;

struct EndpointConfig {
  std::string Host;
  uint32_t Port = 0;
};

// Passes a text on to the user. It is called on a thread of its own, and must not throw.
using NoticeHandler = std::function<void(Common::StringView notice)>;

// An operation may take (Retries + 1) × (AttemptTimeout + RetryPause) milliseconds, and one that
// moves no file data at most MetadataTimeoutCap. Until then a lost connection is made anew.
struct Settings {
  uint32_t AttemptTimeout = 0;
  uint32_t Retries = 0;
  uint32_t RetryPause = 0;
  uint32_t MetadataTimeoutCap = 0;
  // After so many milliseconds an operation tells what it is waiting for. They are also all that
  // closing and deleting get once an operation has run out of time.
  uint32_t Patience = 15'000;
  NoticeHandler OnWaiting = [](Common::StringView /*notice*/) {};
  Network::HttpProxySettings Proxy;
  // The PEM file of the authorities that may vouch for the server; empty for the system's.
  std::string CaPath;
  // The name that the server's certificate must bear, where the host is an address found for it.
  std::string ServerName;
};

// One account on one gateway. It needs a running Vornik::Runtime, and so does all that it opens.
// Its calls block, and are for plain threads.
class Client {
 public:
  // Where the client gets its certificate. It is called on a worker thread, one call at a time, and
  // may throw Common::Error, which fails the operation that needed the connection.
  class CertificateStorage {
   public:
    enum class RenewReason : uint32_t {
      Expired = 0,
      Revoked = 1,
      NotTrusted = 2,
      QuotaExceeded = 3,
      ConnectionFailed = 4,
      Unusable = 5,  // this machine refuses to use it
    };

    virtual ~CertificateStorage() = default;

    virtual std::unique_ptr<Network::CertificateObject> Get() = 0;
    // A new certificate in place of one that was refused.
    virtual std::unique_ptr<Network::CertificateObject> Renew(RenewReason reason) = 0;
    // The account's gateway as it is remembered or, with `refresh`, as it is now. After a failed
    // connection the client moves there if the two differ.
    virtual std::shared_ptr<EndpointConfig> GetVuzEndpoint(bool refresh) = 0;
  };

  // Loads the certificate, but does not connect yet. Throws kFileUnsupported for an invalid brand,
  // and kFileInvalidUsage when `certificates` is null or gives none that can be used.
  static std::shared_ptr<Client> Make(const std::string& host, uint32_t port,
                                      const ClientInfo& info,
                                      std::unique_ptr<CertificateStorage> certificates,
                                      const Settings& settings);

  explicit Client(std::shared_ptr<Session> session) : session_(std::move(session)) {}

  // The account's root directory (storage/dir.h), which may outlive this object. Never null;
  // throws kFileOpenError.
  std::unique_ptr<rio_dir> OpenHome() const;

  // How many connections that stood have broken so far.
  uint64_t CountBrokenLinks() const;

 private:
  std::shared_ptr<Session> session_;
};

}  // namespace OrvelStorage
