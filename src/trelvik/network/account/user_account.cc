#include "trelvik/network/account/user_account.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/account/attempt.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/account/rpc_requests.h"

namespace Backup::Online {
namespace {

class UserAccountImpl final : public UserAccount {
 public:
  UserAccountImpl(const Common::Credentials& credentials, std::shared_ptr<RequestFactory> factory)
      : requests_(credentials, std::move(factory)) {}

  Common::Error GetRedirect(uint64_t subaccount, Common::String& host, uint32_t& port,
                            Common::String& cipher) const override {
    return Attempt(LINE_TAG, kCannotGetRedirect, TEXT_ERROR_OAL_FAILED_GET_REDIRECT, [&] {
      const UserToken token = requests_.DoGetRedirect(subaccount, {}, /*account_id=*/0);
      host = token.Host;
      port = token.Port;
      cipher = token.Cipher;
    });
  }

  Common::Error GetAllSubaccounts(std::vector<Subaccount>& subaccounts) const override {
    return Attempt(LINE_TAG, kCannotGetSubaccounts, TEXT_ERROR_OAL_FAILED_GET_SUBACCOUNTS, [&] {
      const std::vector<Subaccount> listed = requests_.DoGetAllSubaccounts();
      subaccounts.insert(subaccounts.end(), listed.begin(), listed.end());
    });
  }

  Common::Error GetActiveSubaccount(const Common::String& machine_id,
                                    Subaccount& subaccount) const override {
    return Attempt(LINE_TAG, kCannotGetActiveSubaccount, TEXT_ERROR_OAL_FAILED_GET_SUBACCOUNTS,
                   [&] { subaccount = requests_.DoGetActiveSubaccount(machine_id); });
  }

  Common::Error SetDesc(uint64_t subaccount, const SubaccountDesc& desc) override {
    return Attempt(LINE_TAG, kCannotSetDescription, TEXT_ERROR_OAL_SET_DESCRIPTION,
                   [&] { requests_.DoSetDesc(subaccount, desc); });
  }

  Common::Error SetStorageSize(uint64_t subaccount, uint64_t bytes) override {
    return Attempt(LINE_TAG, kCannotSetStorageSize, TEXT_ERROR_OAL_SET_STORAGE_SIZE,
                   [&] { requests_.DoSetStorageSize(subaccount, bytes); });
  }

  Common::Error GetAccessToken(uint64_t subaccount, std::string& token) const override {
    return Attempt(LINE_TAG, kCannotGetAccessToken, TEXT_ERROR_OAL_FAILED_GET_ACCESS_TOKEN,
                   [&] { token = requests_.DoGetAccessToken(subaccount); });
  }

  Common::Error StartMovingToCloud(uint64_t subaccount) const override {
    return Attempt(
        LINE_TAG, kCannotStartMovingToCloud,
        Core::FormatString(u"StartMovingToCloud for subaccount '{0}' request failed", subaccount),
        [&] { requests_.DoStartMovingToCloud(subaccount); });
  }

  Common::Error FinishMovingToCloud(uint64_t subaccount) const override {
    return Attempt(
        LINE_TAG, kCannotFinishMovingToCloud,
        Core::FormatString(u"FinishMovingToCloud for subaccount '{0}' request failed", subaccount),
        [&] { requests_.DoFinishMovingToCloud(subaccount); });
  }

 private:
  RpcRequests requests_;
};

}  // namespace

std::unique_ptr<UserAccount> CreateUserAccount(const Common::Credentials& credentials,
                                               std::shared_ptr<RequestFactory> factory) {
  return std::make_unique<UserAccountImpl>(credentials, std::move(factory));
}

}  // namespace Backup::Online
