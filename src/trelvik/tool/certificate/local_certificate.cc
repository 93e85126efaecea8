#include "trelvik/tool/certificate/local_certificate.h"

#include "trelvik/bridge/certificate.h"
#include "trelvik/config/registry/file_format.h"
#include "trelvik/config/registry/hives.h"
#include "trelvik/config/registry/registry.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/os_files.h"
#include "trelvik/file/os_path.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/account/certificates_folder.h"
#include "trelvik/tool/errors.h"

namespace Tool {
namespace {

using Common::Error;
using Common::String;
using Common::StringView;

// The subkeys of either are named by the e-mail addresses of the agent's accounts.
constexpr StringView kAccountsKey = uR"(SOFTWARE\Tarvion\Selvane\Settings\OnlineBackup\Default)";
constexpr StringView kAddressCacheKey =
    uR"(SOFTWARE\Tarvion\Selvane\Settings\OnlineBackup\VuzAddressCache\Default)";

constexpr StringView kSettingsFile = u"Selvane.config";

Error NoCertificate(Common::LineTag tag, const Error& cause) {
  return Error(tag, kNoCertificate, TEXT_SORN_API_ERROR_FAIL_GET_CERTIFICATE).SetCause(cause);
}

// What keeps the registry from reading a file of its own, which then shows as an empty key.
Error TryToRead(StringView path) {
  const auto files = OpenOSFiles();
  const auto file = files->OpenI(path, lock_mode::byte_ranges);
  if (!file) return files->TakeError();
  std::unique_ptr<Common::Registry::XmlTag> document;
  return Common::Registry::LoadXmlData(*file, document);
}

Error NoAccount(Common::LineTag tag, StringView where, const Error& cause = {}) {
  const String settings =
      FileUtils::JoinPathOS(Common::Registry::DefaultFolders().System, kSettingsFile);
  const auto blame_settings = [&](TextFromMessageFile text) {
    return NoCertificate(tag, Error(tag, kNoAccountInRegistry, Core::FormatString(text, settings)));
  };
  const Common::ErrorCode obstacle = TryToRead(settings).Code();
  if (obstacle == kFileAccessDenied) return blame_settings(TEXT_TOOL_AGENT_SETTINGS_UNREADABLE);
  if (obstacle == kFileCorrupted) return blame_settings(TEXT_TOOL_AGENT_SETTINGS_DAMAGED);
  const String text = Core::FormatString(TEXT_SORN_API_ERROR_FAIL_TO_OPEN_TO_SUBKEY, where);
  return NoCertificate(tag, Error(tag, kNoAccountInRegistry, text).SetCause(cause));
}

String FirstAccount(const Common::RegKey::KeyIterator& accounts, StringView key) {
  const std::unique_ptr<Common::RegKey> account = accounts.GetKey();
  if (!account) throw NoAccount(LINE_TAG, key);
  String email;
  const Error error = account->GetName(email);
  // The name becomes part of a path, and must not lead out of the certificates' folder.
  if (error || email.find(u'/') != String::npos) throw NoAccount(LINE_TAG, key, error);
  return email;
}

String FindAccount() {
  constexpr Common::RegRoot kRoot = Common::RegRoot::kLocalMachine;
  std::unique_ptr<Common::RegKey::KeyIterator> accounts;
  Error error = Common::RegistryBeginEnumSubkeys(kRoot, kAccountsKey, accounts);
  if (!error) return FirstAccount(*accounts, kAccountsKey);
  Logging::LogError(Logging::kWarning, error);

  error = Common::RegistryBeginEnumSubkeys(kRoot, kAddressCacheKey, accounts);
  if (!error) return FirstAccount(*accounts, kAddressCacheKey);
  throw NoAccount(LINE_TAG, Core::FormatString(u"{0} and {1}", kAccountsKey, kAddressCacheKey),
                  error);
}

String GetCertificateFromRegistry() {
  const String email = FindAccount();
  Log(LOG_TAG, Logging::kInformation, "Found user email (%s) in registry",
      Common::ConvertToUtf8(email).c_str());
  return Backup::Online::Cfg::GetCertificatesDirPath() + u"/Default/" + email + u".crt";
}

std::unique_ptr<Network::CertificateObject> GetCertificateObjectFromPath(StringView path) {
  const auto files = OpenOSFiles();
  const auto file = files->OpenI(path, lock_mode::whole_file);
  if (!file) throw NoCertificate(LINE_TAG, files->TakeError());
  return OrvelStorage::LoadCertificate(*file);
}

}  // namespace

std::unique_ptr<Network::CertificateObject> GetCertificateObjectLocal(StringView mode) {
  if (mode == kLocalCertificateMode) {
    return GetCertificateObjectFromPath(GetCertificateFromRegistry());
  }
  Log(LOG_TAG, Logging::kInformation, "Using certificate %s", Common::ConvertToUtf8(mode).c_str());
  return GetCertificateObjectFromPath(mode);
}

}  // namespace Tool
