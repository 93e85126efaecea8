#include "trelvik/network/account/account_server.h"

#include "trelvik/core/texts.h"
#include "trelvik/network/account/attempt.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/account/rpc_requests.h"

namespace Backup::Online {
namespace {

constexpr uint64_t kNoSubaccount = 0;
constexpr uint64_t kFirstSubaccount = 1;

class AccountServerImpl final : public AccountServer {
 public:
  explicit AccountServerImpl(std::unique_ptr<RequestFactory> factory)
      : factory_(std::move(factory)) {}

  Common::Error GetRedirect(const Common::Credentials& credentials,
                            const Common::String& storage_id, UserToken& token) const override {
    return Attempt(LINE_TAG, kCannotGetRedirect, TEXT_ERROR_OAL_FAILED_GET_REDIRECT, [&] {
      const RpcRequests requests(credentials, factory_);
      token = requests.DoGetRedirect(kNoSubaccount, storage_id, /*account_id=*/0);
    });
  }

  Common::Error GetRedirectByJwt(const Common::String& jwt, uint64_t account_id,
                                 UserToken& token) const override {
    return Attempt(LINE_TAG, kCannotGetRedirect, TEXT_ERROR_OAL_FAILED_GET_REDIRECT, [&] {
      token = RpcRequests(jwt, factory_).DoGetRedirect(kNoSubaccount, {}, account_id);
    });
  }

  Common::Error IsValidAccount(const Common::Credentials& credentials) const override {
    return Attempt([&] { RpcRequests(credentials, factory_).DoCheckAccount(); });
  }

  Common::Error GetAccessToken(const Common::Credentials& credentials,
                               std::string& token) const override {
    return Attempt(
        [&] { token = RpcRequests(credentials, factory_).DoGetAccessToken(kFirstSubaccount); });
  }

  Common::Error CheckQuota(const Common::Credentials& credentials,
                           const std::vector<Common::Guid>& instances,
                           const std::string& quota_kind) const override {
    return Attempt(
        [&] { RpcRequests(credentials, factory_).DoCheckBackupQuota(instances, quota_kind); });
  }

  std::unique_ptr<UserAccount> GetUserAccount(
      const Common::Credentials& credentials) const override {
    return CreateUserAccount(credentials, factory_);
  }

 private:
  std::shared_ptr<RequestFactory> factory_;
};

}  // namespace

std::unique_ptr<AccountServer> CreateAccountServer(std::unique_ptr<RequestFactory> factory) {
  return std::make_unique<AccountServerImpl>(std::move(factory));
}

}  // namespace Backup::Online
