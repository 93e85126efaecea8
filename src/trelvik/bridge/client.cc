#include "trelvik/bridge/client.h"

#include <utility>

#include "liborvel_client/remote_api.h"
#include "libvornik/remote_api.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/bridge/storage/dir.h"
#include "trelvik/bridge/storage/session.h"
#include "trelvik/core/texts.h"

namespace OrvelStorage {

std::shared_ptr<Client> Client::Make(const std::string& host, uint32_t port, const ClientInfo& info,
                                     std::unique_ptr<CertificateStorage> certificates,
                                     const Settings& settings) {
  if (!info.HasValidBrand()) throw FileError(LINE_TAG, kFileUnsupported);
  if (!certificates) throw FileError(LINE_TAG, kFileInvalidUsage);
  return std::make_shared<Client>(
      std::make_shared<Session>(EndpointConfig{host, port}, std::move(certificates), settings));
}

std::unique_ptr<rio_dir> Client::OpenHome() const {
  ar_io_dir* home = nullptr;
  const Common::Error error = session_->Call(LINE_TAG, kFileOpenError, [&](ar_error* details) {
    return remote_ar_io_open_orvel_dir(&Vornik::DefaultProcess(), session_->ProtocolClient(), "/",
                                       &home, details);
  });
  if (error) {
    throw Common::Error(LINE_TAG, kFileOpenError,
                        TEXT_ORVELSTORAGE_ORVEL_CLIENT_ERR_FAILED_TO_OPEN_HOME_DIR)
        .SetCause(error);
  }
  // Nothing on the event loop knows the handle yet.
  ar_io_orvel_set_dir_ops_timeout(home, &session_->Timeouts());
  return std::make_unique<File::Dir>(session_, home);
}

uint64_t Client::CountBrokenLinks() const {
  return remote_orvel_client_get_broken_links(session_->ProtocolClient());
}

}  // namespace OrvelStorage
