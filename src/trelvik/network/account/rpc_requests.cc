#include "trelvik/network/account/rpc_requests.h"

#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/account/attempt.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/account/protocol.h"
#include "trelvik/network/account/response_deserializer.h"

namespace Backup::Online {
namespace {

constexpr uint64_t kRedirectVersion = 2;

XmlTagValuePair Number(const char* tag, uint64_t number) { return {tag, std::to_string(number)}; }

XmlTagValuePair Text(const char* tag, Common::StringView text) {
  return {tag, Common::ConvertToUtf8(text)};
}

}  // namespace

RpcRequests::RpcRequests(const Common::Credentials& credentials,
                         std::shared_ptr<RequestFactory> factory)
    : credentials_(credentials), factory_(std::move(factory)) {}

RpcRequests::RpcRequests(const Common::String& token, std::shared_ptr<RequestFactory> factory)
    : token_(Common::ConvertToUtf8(token)), factory_(std::move(factory)) {
  if (token_.empty()) throw FileError(LINE_TAG, kFileAccessDenied);
}

RpcRequests::~RpcRequests() { Common::Wipe(token_); }

UserToken RpcRequests::DoGetRedirect(uint64_t subaccount, const Common::String& storage_id,
                                     uint64_t account_id) const {
  RequestDataSet data = RedirectIdentity();
  if (!storage_id.empty()) data.insert(Text(XmlStorageIdTag, storage_id));
  if (account_id != 0) data.insert(Number(XmlAccountIdTag, account_id));
  data.insert({Number(XmlSubaccountTag, subaccount), Number(XmlVersionTag, kRedirectVersion)});

  GetRedirectVer2Deserializer answer;
  PerformRequest(XmlRequestGetRedirect, data, answer);
  return answer.GetResult();
}

std::vector<Subaccount> RpcRequests::DoGetAllSubaccounts() const {
  SubaccountDeserializer answer;
  PerformRequest(XmlRequestGetSubaccounts, WithCommonData({}), answer);
  return answer.GetResult();
}

Subaccount RpcRequests::DoGetActiveSubaccount(const Common::String& machine_id) const {
  SubaccountDeserializer answer;
  PerformRequest(XmlRequestGetSubaccounts, WithCommonData({Text(XmlMachineId, machine_id)}),
                 answer);
  if (answer.GetResult().empty()) {
    throw Common::Error(
        LINE_TAG, kNoSubaccountForMachine,
        Core::FormatString(TEXT_ERROR_OAL_SUBACCOUNT_BY_MACHINE_ID_NOT_FOUND, machine_id));
  }
  return answer.GetResult().front();
}

void RpcRequests::DoSetDesc(uint64_t subaccount, const SubaccountDesc& desc) const {
  const XmlTagValuePair update(
      XmlSubaccountTag, RequestDataSet{Number(XmlSCIdTag, subaccount), Text(XmlNameTag, desc.Name),
                                       Text(XmlDescriptionTag, desc.Description)});
  UpdateSubaccount(WithCommonData({XmlTagValuePair(XmlSubaccountsTag, RequestDataSet{update})}));
}

void RpcRequests::DoSetStorageSize(uint64_t subaccount, uint64_t bytes) const {
  PerformCommand(XmlRequestUpdateStorageSize,
                 {Number(XmlSubaccountTag, subaccount),
                  Number(XmlCurrentStorageSizeTag, bytes >> kStorageUnitShift)});
}

std::string RpcRequests::DoGetAccessToken(uint64_t subaccount) const {
  SimpleStringDeserializer answer(XmlTokenTag);
  PerformRequest(XmlRequestGetAccessToken, WithCommonData({Number(XmlSubaccountTag, subaccount)}),
                 answer);
  return answer.GetResult();
}

void RpcRequests::DoCheckAccount() const { PerformCommand(XmlRequestCheckAccount, {}); }

void RpcRequests::DoStartMovingToCloud(uint64_t subaccount) const {
  PerformCommand(XmlRequestStartMovingToCloud, {Number(XmlSubaccountTag, subaccount)});
}

void RpcRequests::DoFinishMovingToCloud(uint64_t subaccount) const {
  PerformCommand(XmlRequestFinishMovingToCloud, {Number(XmlSubaccountTag, subaccount)});
}

void RpcRequests::DoCheckBackupQuota(const std::vector<Common::Guid>& instances,
                                     const std::string& quota_kind) const {
  const RequestDataSet data = WithCommonData({XmlTagValuePair(XmlQuotaKindTag, quota_kind)});
  QuotaStringListDeserializer answer;
  const Common::Error unanswered =
      Attempt([&] { PerformRequest(XmlRequestQuotaExceeding, data, answer); });
  if (unanswered) return;

  for (const Common::Guid& instance : instances) {
    for (const std::string& listed : answer.GetResult()) {
      if (!listed.empty() && Core::ToGuid(listed) == instance) {
        throw Common::Error(LINE_TAG, kQuotaExceeded, TEXT_ERROR_QUOTA_EXCEEDED);
      }
    }
  }
}

RequestDataSet RpcRequests::RedirectIdentity() const {
  if (!token_.empty()) {
    return {XmlTagValuePair(XmlBrandIdTag, BrandId), XmlTagValuePair(XmlJwtTag, token_)};
  }
  if (!credentials_.UserName.empty()) return GetCommonRequestData(credentials_);
  return {XmlTagValuePair(XmlClientTag, ClientName)};
}

RequestDataSet RpcRequests::WithCommonData(RequestDataSet data) const {
  data.merge(GetCommonRequestData(credentials_));
  return data;
}

void RpcRequests::UpdateSubaccount(const RequestDataSet& data) const {
  UpdateSubaccountDeserializer answer;
  PerformRequest(XmlRequestUpdateSubaccounts, data, answer);
  if (answer.GetResult().empty()) {
    throw Common::Error(LINE_TAG, kCannotParseResponse, TEXT_ERROR_OAL_FAILED_PARSE_RESPONSE);
  }
  Common::ThrowIfFailed(answer.GetResult().front().Status.MakeErrorForStatus(LINE_TAG));
}

void RpcRequests::PerformRequest(const char* action, const RequestDataSet& data,
                                 ResponseDeserializer& response) const {
  Logging::Section section(LoggingChannelID, Logging::kDebug, LOG_TAG);
  section.Enter("UserAccountImpl::PerformRequest(%s)", action);
  Common::ThrowIfFailed(factory_->CreateRequest(action, data)->Perform(response));
  Common::ThrowIfFailed(response.GetStatus(LINE_TAG));
}

void RpcRequests::PerformCommand(const char* action, RequestDataSet data) const {
  EmptyDeserializer answer;
  PerformRequest(action, WithCommonData(std::move(data)), answer);
}

}  // namespace Backup::Online
