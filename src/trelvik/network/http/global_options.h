#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "trelvik/network/http/ca_certificates.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace Http::Curl {

class Handle;

// What the transports of one factory have in common: whom they trust, and their proxy. Set it up
// before the first request; from then on any number of threads may use it.
class GlobalOptions {
 public:
  using CaProvider = std::function<CaCertificates()>;

  // Whether the certificate must name the server; off at first.
  void SetVerifyHost(bool on) { verify_host_ = on; }
  // Whether a trusted authority must have issued it; on at first.
  void SetVerifyPeer(bool on) { verify_peer_ = on; }

  // The authorities of this PEM file are trusted, and no others. Without a file and a provider,
  // libcurl's built-in ones are.
  void SetCACertificatesLocation(std::string path) { ca_file_ = std::move(path); }

  // The provider's authorities, such as the system's, are trusted, and no others, whatever file was
  // named. The first
  // request asks it; if it throws, that request fails and the next asks again.
  void SetCustomCACertificates(CaProvider provider);

  // The machine itself (localhost, 127.0.0.1, ::1) is always reached directly. Proxies that the
  // environment names are never used.
  void SetProxySettings(const Network::HttpProxySettings& settings) { proxy_ = settings; }
  const Network::HttpProxySettings& GetProxySettings() const { return proxy_; }

  // Applies the options to a handle, which they must outlive. Up to 30 redirects are followed.
  void Set(Handle& handle);

 private:
  void SetHttpsOptions(Handle& handle);
  void SetProxyOptions(Handle& handle) const;
  // Null without a provider.
  const CaCertificates* LoadProvidedCertificates();

  bool verify_host_ = false;
  bool verify_peer_ = true;
  std::string ca_file_;
  Network::HttpProxySettings proxy_;

  std::mutex mutex_;  // for the two below
  CaProvider provider_;
  std::optional<CaCertificates> provided_;
};

}  // namespace Http::Curl
