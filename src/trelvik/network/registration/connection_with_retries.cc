#include "trelvik/network/registration/connection_with_retries.h"

#include <chrono>

#include "trelvik/core/error.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/http/request_limits.h"
#include "trelvik/network/registration/errors.h"

namespace OrvelStorage::RegServer {

XmlRpc::Value ConnectionWithRetries::Execute(const XmlRpc::MethodCall& call) {
  Common::Error last_error;
  const auto start = std::chrono::steady_clock::now();
  auto limit = Http::request_limits.Attempts;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    if (attempt > 0 && std::chrono::steady_clock::now() - start >= limit) break;
    try {
      if (!IsConnected()) Connect();
      return inner_->Execute(call);
    } catch (const Common::Error& error) {
      limit = inner_->HasReachedServer() ? Http::request_limits.Attempts
                                         : Http::request_limits.AttemptsToConnect;
      Disconnect();
      last_error = error;
    }
  }
  throw Common::Error(LINE_TAG, kServerUnavailable,
                      TEXT_ERROR_ORVELSTORAGE_CERTIFICATION_SERVER_UNAVAILABLE)
      .SetCause(last_error);
}

}  // namespace OrvelStorage::RegServer
