#pragma once

#include <atomic>
#include <memory>

#include "libkiv_io/error.h"
#include "trelvik/bridge/client.h"

struct orvel_client;

namespace OrvelStorage {

// Answers the protocol client's calls for a certificate, or for another server, from a
// CertificateStorage.
class Renewal {
 public:
  // Has the first certificate loaded; throws kFileInvalidUsage if there is none. The result
  // belongs to `client` and ends with it.
  static Renewal& Install(orvel_client* client,
                          std::unique_ptr<Client::CertificateStorage> certificates);

  // Why the last renewal was asked for, if it failed; else KIV_ERR_OK. The operation itself only
  // learns "not supported", which is the one answer that it does not retry.
  kiv_err UncuredReason() const { return uncured_reason_; }

 private:
  explicit Renewal(std::unique_ptr<Client::CertificateStorage> certificates)
      : certificates_(std::move(certificates)) {}

  int Renew(orvel_client* client, kiv_err reason) noexcept;
  void FollowFrontEnd(orvel_client* client);
  std::unique_ptr<Network::CertificateObject> NextCertificate(const orvel_client* client,
                                                              kiv_err reason);

  std::unique_ptr<Client::CertificateStorage> certificates_;
  bool first_load_tried_ = false;
  Common::Error failure_;
  std::atomic<kiv_err> uncured_reason_ = KIV_ERR_OK;
};

}  // namespace OrvelStorage
