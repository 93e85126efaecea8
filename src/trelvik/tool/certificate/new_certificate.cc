#include "trelvik/tool/certificate/new_certificate.h"

#include <iostream>
#include <utility>

#include "trelvik/bridge/certificate.h"
#include "trelvik/core/host/environment.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/core/uri/uri.h"
#include "trelvik/file/check_file_object.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/os_files.h"
#include "trelvik/network/account/account_server.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/registration/registration_server.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/system_trust.h"

namespace Tool {
namespace {

using Backup::Online::UserToken;
using Common::ConvertToUtf8;
using Logging::kInformation;

constexpr char RPCURIPath[] = "/api/1/rpc";
constexpr char kExportVariable[] = "CVT_CERT_EXPORT_DIR";

// `identity` is credentials or a token.
template <typename Identity>
std::unique_ptr<Backup::Online::AccountServer> GetAccountServer(
    const std::string& url, const Identity& identity, const Network::HttpProxySettings& proxy) {
  const Common::Uri uri(Common::ConvertFromUtf8(url));
  const Http::ServerAddress address{ConvertToUtf8(uri.Scheme() + u"://" + uri.Host()), uri.Port()};
  return Backup::Online::CreateAccountServer(Backup::Online::CreateRequestFactory(
      GetFactoryWithSystemCert(proxy)->Create(address, identity), ConvertToUtf8(uri.Path())));
}

// The account server knows nothing of one-time codes. So what it says of a login that has just
// proved right, code and all, would only mislead.
void ThrowIfRefused(const Common::Error& error, const Login& login) {
  if (!login.TwoFactor || !error.Find(Backup::Online::kBadCredentials)) {
    Common::ThrowIfFailed(error);
    return;
  }
  Logging::LogError(Logging::kDebug, error);
  throw Common::Error(LINE_TAG, error.Code(), TEXT_TOOL_ACCOUNT_SERVER_TAKES_NO_CODE);
}

UserToken GetUserTokenFromRpc(const std::string& url, const Login& login,
                              const Network::HttpProxySettings& proxy) {
  UserToken token;
  if (login.Token.AccessToken.empty()) {
    const auto server = GetAccountServer(url, login.Credentials, proxy);
    const std::string user = ConvertToUtf8(login.Credentials.UserName);
    Log(LOG_TAG, kInformation, "Connection to RPC server '%s' with '%s'", url.c_str(),
        user.c_str());
    Log(LOG_TAG, kInformation, "GetRedirect for %s ...", user.c_str());
    ThrowIfRefused(server->GetRedirect(login.Credentials, {}, token), login);
  } else {
    const auto server = GetAccountServer(url, login.Token, proxy);
    Log(LOG_TAG, kInformation, "Connection to RPC server '%s' with token", url.c_str());
    Common::String jwt = Common::ConvertFromUtf8(login.Token.AccessToken);
    const Common::WipeOnExit wipe(jwt);
    Common::ThrowIfFailed(server->GetRedirectByJwt(jwt, 0, token));
  }
  return token;
}

// An older file goes first: it may have a wider mode, or be open in somebody else's hands. So may
// one that another user of the folder makes in that moment, which ends the export.
void ExportPrivateFile(Common::MemoryFile& content, rio_dir& dir, Common::StringView name) {
  constexpr file_access_internals kOwnerOnly{
      .UnixMode = 0600, .FollowsLink = false, .MustBeNew = true};
  dir.Remove(name);
  if (dir.last_error.Code() != kFileNotFound) Common::ThrowIfFailed(dir.TakeError());
  const auto file = dir.Create(name, lock_mode::whole_file, &kOwnerOnly);
  FileUtils::CheckFileObject(LINE_TAG, file.get(), dir);
  file->Write(content.GetData(), content.Size());
  FileUtils::CheckFileObject(LINE_TAG, *file);
}

void ExportOnRequest(Common::MemoryFile& first, Common::MemoryFile& second) {
  const Common::String path = Common::GetEnvVariable(Common::Widen(kExportVariable));
  if (path.empty()) return;
  std::cout << "!!!! Enviroment variable " << kExportVariable << " is set. !!!!" << std::endl;
  std::cout << "!!!! Certificate files will be saved to " << ConvertToUtf8(path) << ". !!!!"
            << std::endl;
  try {
    const auto files = OpenOSFiles();
    const auto dir = files->OpenDir(path);
    FileUtils::CheckFileObject(LINE_TAG, dir.get(), *files);
    ExportPrivateFile(first, *dir, u"cert1.crt");
    ExportPrivateFile(second, *dir, u"cert2.crt");
  } catch (const Common::Error& error) {
    Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_CERTIFICATES_NOT_EXPORTED, path));
    Logging::LogError(Logging::kWarning, error);
  }
}

std::unique_ptr<Network::CertificateObject> GetCertificateFromRegServer(const UserToken& token,
                                                                        const Route& route) {
  Log(LOG_TAG, kInformation, "Connecting to registration server: %s:%u",
      Common::ReplaceControlCharacters(ConvertToUtf8(token.Host)).c_str(), token.Port);
  const auto server =
      OrvelStorage::ConnectToRegistrationServer(token.Host, token.Port, route.Proxy, route.CaPath);
  std::string cipher = ConvertToUtf8(token.Cipher);
  const Common::WipeOnExit wipe(cipher);
  const auto first = CreateMemoryFile();
  const auto second = CreateMemoryFile();
  Log(LOG_TAG, kInformation, "Getting certificates ...");
  server->CreateCertificates(cipher, {first.get(), second.get()});
  // There will be no other call, and the connection knows the proxy's password.
  OrvelStorage::CloseKeptRegistrationConnection();

  ExportOnRequest(*first, *second);
  first->Rewind();
  return OrvelStorage::LoadCertificate(*first);
}

}  // namespace

std::unique_ptr<Network::CertificateObject> GetCertificateObject(const std::string& rest_host,
                                                                 const Login& login,
                                                                 const Route& route) {
  Log(LOG_TAG, kInformation, "Get a new certificate from the server");
  UserToken token = GetUserTokenFromRpc(Sorn::FixUri(rest_host) + RPCURIPath, login, route.Proxy);
  const Common::WipeOnExit wipe(token.Cipher);
  return GetCertificateFromRegServer(token, route);
}

}  // namespace Tool
