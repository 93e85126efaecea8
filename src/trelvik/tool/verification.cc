#include "trelvik/tool/verification.h"

#include <algorithm>
#include <utility>

#include "trelvik/config/resources/temporary_certificate_storage.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/trim.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/tool/certificate/local_certificate.h"
#include "trelvik/tool/certificate/new_certificate.h"
#include "trelvik/tool/checks/reachability.h"
#include "trelvik/tool/checks/storage_checks.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/console/prompts.h"
#include "trelvik/tool/errors.h"
#include "trelvik/tool/failure_report.h"
#include "trelvik/tool/reminders.h"

namespace Tool {
namespace {

using EnterpriseInstaller::TemporaryCertificateStorage;
using Logging::kDebug;
using Logging::kInformation;

constexpr Common::StringView kAutoCertificateMode = u"auto";
constexpr Common::StringView kNoCertificateMode = u"none";

// The password is empty when a token takes its place.
Common::Credentials AskForCredentials(const Options& options, Common::String& reminder) {
  Common::Credentials credentials(Core::Trim(options.User), {});
  if (!options.Token.empty()) return credentials;
  credentials.Password = AskPasswordConsole(options.User);
  // As in a job without a standard input. The service would only call the login wrong.
  if (credentials.Password.empty()) reminder = Core::FormatString(TEXT_TOOL_NO_PASSWORD);
  if (credentials.Password.find(u'\uFFFD') != Common::String::npos) {
    reminder = Core::FormatString(TEXT_TOOL_PASSWORD_NOT_UTF8);
  }
  if (!reminder.empty()) Warn(LOG_TAG, reminder);
  return credentials;
}

// libcurl would blame the DNS settings or the password for another scheme, or for a quote that a
// settings file or a mail has left before the value. The exit status is still the one for that.
void RequireHttpProxy(const Network::HttpProxySettings& proxy) {
  const bool has_login = !proxy.User.empty();
  const std::string& start = has_login ? proxy.User : proxy.Host;
  const bool has_scheme = proxy.Host.find("://") != std::string::npos;
  // Of "socks5://user:password@host", "socks5" has been taken for the user.
  const bool is_socks = Common::ToLowerAscii(start).starts_with("socks") &&
                        (has_scheme || proxy.Password.starts_with("//"));
  std::string quote;
  if (start.starts_with('"')) quote = "\"";
  if (has_login && start.starts_with("“")) quote = "“";
  if (!has_scheme && !is_socks && quote.empty()) return;
  const std::string shown = has_login ? quote + "…@" + proxy.Host : proxy.Host;
  throw Common::Error(
      LINE_TAG, Http::kTransferFailed,
      Core::FormatString(is_socks ? TEXT_TOOL_NO_SOCKS : TEXT_HTTP_MALFORMED_ADDRESS, shown));
}

void AnnounceOptions(const Options& options) {
  if (!options.Proxy.Host.empty()) {
    Log(LOG_TAG, kInformation, "Using proxy server %s:%d.", options.Proxy.Host.c_str(),
        options.Proxy.Port);
  }
  if (options.ProxyLoginExposed) {
    Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_PROXY_LOGIN_NOT_ENCRYPTED));
  }
  if (options.V2Storage) Log(LOG_TAG, kInformation, "Using storage protocol version 2.");
}

Login LogIn(const Options& options, const Common::Credentials& credentials, const Route& route) {
  const Http::ServerAddress data_centre = Sorn::MakeServerAddress(GetRegionalServer(
      GetServerAddress(options.Host), Common::ConvertToUtf8(credentials.UserName), route));
  Log(LOG_TAG, kInformation, "DC: %s", Network::WithoutUsers(data_centre.Url).c_str());
  return options.Token.empty() ? LogInWithPassword(data_centre, credentials, route)
                               : LogInWithToken(data_centre, options.Token, route);
}

// Throws unless a storage address and another one answer.
Reachability CheckServers(const Options& options, const Login& login) {
  ServersVector servers = GetStorageServers(*login.Client);
  servers.push_back({options.Host, kWebRole, GetServerAddress(options.Host).Port});
  CheckConnectionToServersusingSystemStore(servers, options.Proxy);
  Reachability reachability = CheckConnectionToStorageServers(servers, options.Proxy);
  RequireReachableServers(reachability, options.Proxy);
  return reachability;
}

// The account server takes no one-time code, so it cannot serve an account with a second factor.
Common::StringView ChooseCertificateMode(const Options& options, const Login& login) {
  if (!options.CertificateMode.empty()) return options.CertificateMode;
  const Common::StringView mode = login.TwoFactor ? kLocalCertificateMode : kAutoCertificateMode;
  Log(LOG_TAG, kDebug, "Certificate is not specified, so using '%s' value for certificate",
      Common::ConvertToUtf8(mode).c_str());
  return mode;
}

// A server that fails or hangs does not keep the others from being tested. Then the first failure
// is thrown, below an error that names all that failed.
void CheckAllStorage(const Network::CertificateObject& certificate,
                     const std::vector<Address>& storage, const Route& route, TimeLimits limits) {
  constexpr uint32_t kMetadataTimeoutMs = 120'000;
  limits.Storage.MetadataTimeoutCap =
      std::min(limits.Storage.MetadataTimeoutCap, kMetadataTimeoutMs);
  Common::Error first_failure;
  size_t count = 0;
  std::string names;
  std::string reasons;  // but the first
  for (const Address& address : storage) {
    try {
      CertificateBasedChecks(certificate.Clone(), address, route, limits);
    } catch (const Common::Error& error) {
      const std::string name = Network::JoinHostAndPort(address.Host, address.Server.Port);
      Logging::LogError(kDebug, error);
      Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_NODE_FAILED, name, SumUp(error)));
      if (first_failure) {
        reasons += '\n' + SumUp(error);
      } else {
        first_failure = error;
      }
      names += (names.empty() ? "" : ", ") + name;
      ++count;
    }
  }
  if (count == 0) return;
  throw Common::Error(LINE_TAG, kStorageServersFailed,
                      Core::FormatString(TEXT_TOOL_NODES_FAILED, count, storage.size(), names) +
                          Common::ConvertFromUtf8(reasons))
      .SetCause(first_failure);
}

std::unique_ptr<Network::CertificateObject> GetCertificate(const Options& options,
                                                           Common::StringView mode,
                                                           const Login& login, const Route& route) {
  return mode == kAutoCertificateMode ? GetCertificateObject(options.Host, login, route)
                                      : GetCertificateObjectLocal(mode);
}

}  // namespace

void Verify(Options& options, const TimeLimits& limits, Common::String& reminder) {
  RequireHttpProxy(options.Proxy);
  Common::Credentials credentials = AskForCredentials(options, reminder);
  AnnounceOptions(options);
  const TemporaryCertificateStorage bundle(TemporaryCertificateStorage::Type::kBundle);
  const Route route{bundle.GetPath(), options.Proxy};
  Log(LOG_TAG, kDebug, "Using certificate bundle location %s", route.CaPath.c_str());

  Login login = LogIn(options, credentials, route);
  credentials = {};
  Common::Wipe(options.Token);
  const Common::WipeOnExit wipe(login.Token.AccessToken);
  const Reachability reachability = CheckServers(options, login);
  reminder = NameBlockedServers(reachability, options.Proxy);

  const Common::StringView mode = ChooseCertificateMode(options, login);
  if (mode == kNoCertificateMode) {
    Log(LOG_TAG, Logging::kWarning, "Certificate checks are skipped");
    Remind(options, reminder);
    return;
  }
  auto certificate = GetCertificate(options, mode, login, route);
  // Nothing of it is needed for the storage, where a run spends most of its time.
  login.Forget();
  if (options.AllStorage) {
    CheckAllStorage(*certificate, reachability.Storage.Reachable, route, limits);
  } else {
    CertificateBasedChecks(std::move(certificate), reachability.Storage.Reachable.front(), route,
                           limits);
  }
  Remind(options, reminder);
  Log(LOG_TAG, kInformation, "Exiting.");
}

}  // namespace Tool
