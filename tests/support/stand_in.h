#pragma once

#include <json/value.h>
#include <sys/types.h>

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace TestSupport {

// The value that a JSON text stands for. Throws when it is no JSON.
Json::Value ParseJson(std::string_view text);

// The stand-in of the cloud service, running in a process of its own for as long as this object
// lives. tests/service/README.md tells what scenarios, faults, records and counters hold.
//
//   StandIn service(R"({"faults": [{"request": "append", "nth": 2, "ack": "lost"}]})");
//   Connect(service.Gateway().HostPort, service.Authority(), service.ClientCertificate().Pem);
//   ...
//   EXPECT_EQ(service.Counter("gateway.append"), 3);
//
// Every function blocks until the service has answered, may be called from any thread, and throws
// when the service cannot do what it is asked, which fails the test. Link the target `stand_in`.
class StandIn {
 public:
  struct Address {
    std::string Host;  // a name or a numeric address, without brackets
    uint16_t Port;
    std::string HostPort;
    std::string Url;  // empty for the gateway
  };

  // Paths of files.
  struct Certificate {
    std::string Pem;  // the certificate followed by its key
    std::string CertificatePem;
    std::string KeyPem;
    std::string CertificateDer;
    std::string KeyDer;
  };

  // Unless the scenario asks for "https_port": 443, REST and data centre listen on any free port.
  explicit StandIn(std::string_view scenario = "{}");

  // Fails the running test for each breach of a protocol that the service has seen.
  ~StandIn();

  StandIn(const StandIn&) = delete;
  StandIn& operator=(const StandIn&) = delete;

  // Runs the current test once more, in a process that has a network of its own. There a scenario
  // may use port 443 without being root and give its storage hosts names, and no look-up of a name
  // leaves the machine. Where no such network can be had, in a chroot for example, the test is
  // skipped. Returns false in that process and true in the first:
  //   if (StandIn::RanInOwnNetwork()) return;
  static bool RanInOwnNetwork();

  // `server` is "rest", "data_centre", "registration", "plain", "proxy" or "gateway".
  Address AddressOf(const std::string& server) const;
  Address Gateway() const { return AddressOf("gateway"); }

  // The path of the certificate of the authority that servers and clients trust.
  std::string Authority() const { return description_["authority"].asString(); }

  // An account's "login", "password", "code", "registration_token", "token", "cipher", "folder".
  std::string Account(const std::string& key, const std::string& account = "alice") const;

  // Where the gateway keeps the file `path` ("/1/name") of the account.
  std::string StoredPath(const std::string& path, const std::string& account = "alice") const;

  // All that the service told about itself at its start.
  const Json::Value& Description() const { return description_; }

  // A new client certificate. `options` may hold "account", "kind" ("good", "revoked", "expired",
  // "not_yet_valid", "stranger"), "key" ("ec", "rsa") and "common_name".
  Certificate ClientCertificate(std::string_view options = "{}") const;

  // `faults` is a JSON array, `fault` an object. Each counts requests from now on.
  void SetFaults(std::string_view faults) const;
  void AddFault(std::string_view fault) const;

  // Lets held requests and withheld acknowledgements go, and holds no more.
  void Release() const { Tell("release"); }

  // The records of all requests, or of those named `request`, oldest first.
  Json::Value Log(const std::string& request = "") const;

  // The names of all requests, oldest first.
  std::vector<std::string> Requests() const;

  int64_t Counter(const std::string& name) const;

  // Whether the counter reaches the value within half a minute.
  [[nodiscard]] bool WaitFor(const std::string& counter, int64_t at_least = 1) const;

  // Any command of the service, with its arguments as a JSON object.
  Json::Value Tell(const std::string& command, std::string_view arguments = "{}") const;
  Json::Value Call(const std::string& command, const Json::Value& arguments) const;

 private:
  // Ends the process, and returns what it had to complain of.
  std::string Finish();

  pid_t process_ = 0;
  FILE* output_ = nullptr;
  Json::Value description_;
};

}  // namespace TestSupport
