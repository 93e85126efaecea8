#include "trelvik/bridge/storage/renewal.h"

#include <exception>
#include <utility>

#include "liborvel_client/remote_api.h"
#include "trelvik/bridge/storage/errors.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/sockets/host_text.h"

namespace OrvelStorage {
namespace {

using RenewReason = Client::CertificateStorage::RenewReason;

constexpr kiv_err kFirstLoad = KIV_ERR_NOT_FOUND;

bool IsConnectionFailure(kiv_err reason) {
  return reason == KIV_ERR_NET || reason == KIV_ERR_RESOLVE || reason == KIV_ERR_SSL;
}

RenewReason ToRenewReason(const orvel_client* client, kiv_err reason) {
  if (reason == KIV_ERR_SSL_CERT_REVOKED) return RenewReason::Revoked;
  if (reason != KIV_ERR_SSL_CERT_UNTRUSTED) return RenewReason::Expired;
  const orvel_trouble trouble = remote_orvel_client_get_trouble(client, {});
  return trouble.step == orvel_step::own_certificate ? RenewReason::Unusable
                                                     : RenewReason::NotTrusted;
}

std::string ToText(const std::shared_ptr<EndpointConfig>& endpoint) {
  return endpoint ? Network::JoinHostAndPort(endpoint->Host, endpoint->Port) : std::string();
}

void Load(orvel_client* client, const Network::CertificateObject* certificate) {
  if (certificate == nullptr) throw FileError(LINE_TAG, kFileNotFound);
  const std::vector<uint8_t> der = certificate->GetCertificate(Network::FileType::Der);
  const std::unique_ptr<Network::KeyData> key = certificate->GetPrivateKey();
  const int result = remote_orvel_client_load_auth_from_der_blobs(
      client, der.data(), static_cast<int>(der.size()), key->GetData().data(),
      static_cast<int>(key->GetData().size()), static_cast<int>(key->GetAlgorithm()));
  if (result < 0) {
    throw Common::Error(LINE_TAG, {kBridgeErrorModule, static_cast<uint16_t>(-result)},
                        kiv_strerror(result));
  }
}

}  // namespace

Renewal& Renewal::Install(orvel_client* client,
                          std::unique_ptr<Client::CertificateStorage> certificates) {
  auto* renewal = new Renewal(std::move(certificates));
  const int result = remote_orvel_client_set_renew_auth_fn(
      client,
      [](orvel_client* asking, void* self, int reason) {
        return static_cast<Renewal*>(self)->Renew(asking, static_cast<kiv_err>(reason));
      },
      [](void* self) { delete static_cast<Renewal*>(self); }, renewal);
  if (result < 0) {
    throw Common::Error(LINE_TAG, kFileInvalidUsage, TEXT_ORVELSTORAGE_CERTIFICATE_NOT_USABLE)
        .SetCause(renewal->failure_);
  }
  return *renewal;
}

int Renewal::Renew(orvel_client* client, kiv_err reason) noexcept {
  try {
    if (IsConnectionFailure(reason)) {
      FollowFrontEnd(client);
    } else {
      Load(client, NextCertificate(client, reason).get());
    }
    uncured_reason_ = KIV_ERR_OK;
    return 0;
  } catch (const Common::Error& error) {
    failure_ = error;
  } catch (const std::exception& exception) {
    failure_ = FileError(LINE_TAG, kFileUnsupported, {{"exception", exception.what()}});
  }
  Logging::LogError(Logging::kDebug, failure_);
  uncured_reason_ = reason;
  return -KIV_ERR_NOT_SUPPORTED;
}

void Renewal::FollowFrontEnd(orvel_client* client) {
  const std::string remembered = ToText(certificates_->GetVuzEndpoint(false));
  const std::string current = ToText(certificates_->GetVuzEndpoint(true));
  if (current.empty() || current == remembered) return;
  remote_orvel_client_set_host(client, current);
  remote_orvel_client_set_sni_host(client, std::nullopt);
}

std::unique_ptr<Network::CertificateObject> Renewal::NextCertificate(const orvel_client* client,
                                                                     kiv_err reason) {
  if (reason == kFirstLoad && !std::exchange(first_load_tried_, true)) return certificates_->Get();
  certificates_->GetVuzEndpoint(true);
  return certificates_->Renew(ToRenewReason(client, reason));
}

}  // namespace OrvelStorage
