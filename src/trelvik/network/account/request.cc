#include "trelvik/network/account/request.h"

#include "trelvik/core/error_message.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/trim.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/account/attempt.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/account/response_deserializer.h"
#include "trelvik/network/http/errors.h"

namespace Backup::Online {
namespace {

constexpr int kBuildNumber = 30119;

std::string UserAgent() {
  return Core::FormatString("{0}/{1} ({2};)",
                            GetTextFromMessageFile(TEXT_PRODUCT_NAME_TARVION_BACKUP), kBuildNumber,
                            GetTextFromMessageFile(TEXT_SYSTEM_LOCALE));
}

// Empty when the body gives none.
std::string GetReason(const std::string& body) {
  BadRequestDeserializer answer;
  try {
    answer.Parse(body);
  } catch (const Common::Error& error) {
    Log(LOG_TAG, Logging::kError, Logging::Channel(LoggingChannelID), "Failed to get reason: %s",
        Common::ConvertToUtf8(Common::FormatErrorMessage(error)).c_str());
  }
  return answer.GetResult();
}

Common::Error ExplainRefusal(Common::LineTag tag, const Http::TransportResult& result) {
  if (result.Status == Http::kUnauthorized || result.Status == Http::kForbidden) {
    return {tag, kBadCredentials, TEXT_ERROR_OAL_STATUS_BAD_CREDENTIALS};
  }
  if (GetReason(result.Body) == "storage_not_available") {
    return {tag, kStorageNotAvailable, TEXT_ERROR_OAL_CLOUD_STORAGE_IS_NOT_AVAILABLE};
  }
  // The text ends with a description, and an HTTP status has none.
  return {tag, kRequestFailed,
          Core::Trim(Core::FormatString(TEXT_ERROR_OAL_REQUEST_FAILED, result.Status, ""))};
}

class DefaultRequest final : public Request {
 public:
  DefaultRequest(std::shared_ptr<Http::Transport> transport, std::string path, std::string body)
      : transport_(std::move(transport)),
        request_{.Path = std::move(path),
                 .Headers = {{"Content-Type", "text/xml"}, {"User-Agent", UserAgent()}},
                 .Body = std::move(body)} {}
  ~DefaultRequest() override { Common::Wipe(request_.Body); }

  Common::Error Perform(ResponseDeserializer& response) const override {
    Http::TransportResult result;
    try {
      result = transport_->Post(request_);
    } catch (const Common::Error& cause) {
      return Common::Error(LINE_TAG, kCannotConnectToServer,
                           TEXT_ERROR_OAL_FAILED_TO_CONNECT_TO_SERVER)
          .SetCause(cause);
    }
    if (result.Status >= Http::kMultipleChoices) {
      return ExplainRefusal(LINE_TAG, result).SetCause(Http::CreateError(request_, result));
    }
    return Attempt([&] { response.Parse(result.Body); });
  }

 private:
  std::shared_ptr<Http::Transport> transport_;
  Http::TransportRequest request_;
};

class DefaultRequestFactory final : public RequestFactory {
 public:
  DefaultRequestFactory(std::unique_ptr<Http::Transport> transport, std::string path)
      : transport_(std::move(transport)), path_(std::move(path)) {}

  std::unique_ptr<Request> CreateRequest(const std::string& action,
                                         const RequestDataSet& data) const override {
    return std::make_unique<DefaultRequest>(transport_, path_, PrepareRpcRequest(action, data));
  }

 private:
  std::shared_ptr<Http::Transport> transport_;
  std::string path_;
};

}  // namespace

std::unique_ptr<RequestFactory> CreateRequestFactory(std::unique_ptr<Http::Transport> transport,
                                                     std::string uri_path) {
  return std::make_unique<DefaultRequestFactory>(std::move(transport), std::move(uri_path));
}

}  // namespace Backup::Online
