#include "trelvik/tool/checks/storage_checks.h"

#include <cinttypes>
#include <utility>

#include "trelvik/bridge/client.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/check_file_object.h"
#include "trelvik/tool/checks/cloud_speed.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/console/progress_line.h"
#include "trelvik/tool/errors.h"

namespace Tool {
namespace {

using Common::ConvertToUtf8;
using Logging::kDebug;
using Logging::kInformation;
using Network::CertificateObject;

std::string ToShown(Common::StringView peers_text) {
  return Common::ReplaceControlCharacters(ConvertToUtf8(peers_text));
}

// Hands out the one certificate under test. Asked for another, it says why and refuses.
class DummyCertificateStorageWithSavedReason final
    : public OrvelStorage::Client::CertificateStorage {
 public:
  explicit DummyCertificateStorageWithSavedReason(std::unique_ptr<CertificateObject> certificate)
      : certificate_(std::move(certificate)) {}

  std::unique_ptr<CertificateObject> Get() override { return certificate_->Clone(); }

  std::unique_ptr<CertificateObject> Renew(RenewReason reason) override {
    saved_reason_ = reason;
    ProgressLine::Interrupt();
    Log(LOG_TAG, kInformation, "%s", ToShown(certificate_->Name()).c_str());
    Log(LOG_TAG, kInformation, "%s", ToShown(certificate_->GetSubject()).c_str());
    Log(LOG_TAG, kInformation, "%s", SavedReasonText());
    throw FileError(LINE_TAG, kFileUnsupported);
  }

  // Always the same, so that the client stays with the address under test.
  std::shared_ptr<OrvelStorage::EndpointConfig> GetVuzEndpoint(bool /*refresh*/) override {
    return std::make_shared<OrvelStorage::EndpointConfig>(
        OrvelStorage::EndpointConfig{"localhost", 80});
  }

 private:
  const char* SavedReasonText() const {
    switch (saved_reason_) {
      case RenewReason::Expired:
        return "certificate expired";
      case RenewReason::Revoked:
        return "certificate revoked";
      case RenewReason::NotTrusted:
        return "server doesn't trust our certificate (unknown ca)";
      case RenewReason::QuotaExceeded:
        return "certificate quota exceeded";
      case RenewReason::ConnectionFailed:
        return "connection failed. Probably address is invalid";
      case RenewReason::Unusable:
        return "this machine refuses to use the certificate";
    }
    return "unknown";
  }

  std::unique_ptr<CertificateObject> certificate_;
  RenewReason saved_reason_{};
};

void ListDir(rio_dir& dir) {
  const auto entries = dir.GetIterator();
  FileUtils::CheckFileObject(LINE_TAG, entries.get(), dir);
  uint64_t directories = 0;
  uint64_t files = 0;
  for (; !entries->HasError(); entries->Next()) {
    const bool is_file = entries->FileType() == file_type::regular;
    if (!is_file && entries->FileType() != file_type::directory) continue;
    ++(is_file ? files : directories);
    Log(LOG_TAG, kDebug, "%c: %s", is_file ? 'f' : 'd', ToShown(entries->FileName()).c_str());
  }
  FileUtils::CheckFileObject(LINE_TAG, *entries);
  Log(LOG_TAG, kDebug, "Cloud dir %s contains %" PRIu64 " directories and %" PRIu64 " files.",
      ConvertToUtf8(dir.FullPath()).c_str(), directories, files);
}

// Only a directory that is known to be missing gives false; one that cannot be listed is a failure.
bool CheckPresenceOfDirOne(rio_dir& root) {
  const auto dir = root.OpenDir(kSpeedTestDir);
  if (!dir && root.last_error.Code() == kFileNotFound) {
    Log(LOG_TAG, kDebug, "Dir '1' is not found");
    return false;
  }
  FileUtils::CheckFileObject(LINE_TAG, dir.get(), root);
  ListDir(*dir);
  return true;
}

void CheckCloudDir(rio_dir* root, const SpeedTestLimits& limits) {
  if (root == nullptr) {
    throw Common::Error(LINE_TAG, kCannotOpenAccountDir,
                        TEXT_SORN_API_ERROR_FAIL_TO_OPEN_ACCOUNT_DIR);
  }
  ListDir(*root);
  if (CheckPresenceOfDirOne(*root)) {
    TestCloudSpeed(*root, limits);
  } else {
    Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_DIRECTORY_ONE_IS_MISSING));
  }
}

// The client alone keeps the proxy's password: the settings end here.
std::shared_ptr<OrvelStorage::Client> MakeClient(std::unique_ptr<CertificateObject> certificate,
                                                 const Address& address, const Route& route,
                                                 const OrvelStorage::Settings& limits) {
  const OrvelStorage::ClientInfo identity = OrvelStorage::ExtractInfoFromCert(*certificate);
  OrvelStorage::Settings settings = limits;
  settings.Proxy = route.Proxy;
  settings.CaPath = route.CaPath;
  settings.ServerName = address.Server.Host;
  settings.OnWaiting = [](Common::StringView notice) { Warn(LOG_TAG, notice); };
  auto storage = std::make_unique<DummyCertificateStorageWithSavedReason>(std::move(certificate));
  return OrvelStorage::Client::Make(address.Host, address.Server.Port, identity, std::move(storage),
                                    settings);
}

}  // namespace

void CertificateBasedChecks(std::unique_ptr<CertificateObject> certificate, const Address& address,
                            const Route& route, const TimeLimits& limits) {
  Log(LOG_TAG, kInformation, "Attempt to use the certificate to connect to the cloud");
  Log(LOG_TAG, kInformation, "Server %s:%u", address.Host.c_str(), address.Server.Port);
  const auto client = MakeClient(std::move(certificate), address, route, limits.Storage);
  CheckCloudDir(client->OpenHome().get(), limits.SpeedTest);
  if (const uint64_t count = client->CountBrokenLinks()) {
    Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_LINK_BROKE, count));
  }
}

}  // namespace Tool
