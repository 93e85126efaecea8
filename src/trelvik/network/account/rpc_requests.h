#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trelvik/config/credentials/credentials.h"
#include "trelvik/core/random/guid.h"
#include "trelvik/network/account/records.h"
#include "trelvik/network/account/request.h"

namespace Backup::Online {

// The account server's actions, for one identity. Each throws the first error it meets: that of
// Request::Perform, or of the answer's status.
class RpcRequests {
 public:
  RpcRequests(const Common::Credentials& credentials, std::shared_ptr<RequestFactory> factory);
  // With a JSON Web Token, which only DoGetRedirect can use. An empty one throws "access denied".
  RpcRequests(const Common::String& token, std::shared_ptr<RequestFactory> factory);
  ~RpcRequests();

  // An empty storage and the account 0 are not sent.
  UserToken DoGetRedirect(uint64_t subaccount, const Common::String& storage_id,
                          uint64_t account_id) const;

  std::vector<Subaccount> DoGetAllSubaccounts() const;
  // Throws kNoSubaccountForMachine.
  Subaccount DoGetActiveSubaccount(const Common::String& machine_id) const;

  void DoSetDesc(uint64_t subaccount, const SubaccountDesc& desc) const;
  // The server keeps whole MiB.
  void DoSetStorageSize(uint64_t subaccount, uint64_t bytes) const;

  std::string DoGetAccessToken(uint64_t subaccount) const;
  void DoCheckAccount() const;
  void DoStartMovingToCloud(uint64_t subaccount) const;
  void DoFinishMovingToCloud(uint64_t subaccount) const;

  // Throws kQuotaExceeded when the server lists one of the instances. A question that gets no
  // answer must not stop a backup, and so counts as a no.
  void DoCheckBackupQuota(const std::vector<Common::Guid>& instances,
                          const std::string& quota_kind) const;

 private:
  RequestDataSet RedirectIdentity() const;
  RequestDataSet WithCommonData(RequestDataSet data) const;
  void UpdateSubaccount(const RequestDataSet& data) const;
  void PerformRequest(const char* action, const RequestDataSet& data,
                      ResponseDeserializer& response) const;
  // For the actions that take the common data and answer with a status alone.
  void PerformCommand(const char* action, RequestDataSet data) const;

  Common::Credentials credentials_;
  std::string token_;
  std::shared_ptr<RequestFactory> factory_;
};

}  // namespace Backup::Online
