#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/network/http/global_options.h"
#include "trelvik/network/http/transport.h"

// How the service's HTTPS servers are addressed, and verified.
namespace Sorn {

// Makes a URL of what a user typed: trimmed, without one '/' or '\' at its end, and with "https://"
// in front unless it names a scheme.
std::string FixUri(std::string_view text);

// The URL with port 443, whatever port it names.
Http::ServerAddress MakeServerAddress(std::string url);

// New options that verify the server's name and certificate: against the authorities that the
// operating system trusts, or against those of a PEM file alone.
std::shared_ptr<Http::Curl::GlobalOptions> GetCurlOptionSystemCert();
std::shared_ptr<Http::Curl::GlobalOptions> GetCurlOptionCustomCert(std::string ca_path);

}  // namespace Sorn
