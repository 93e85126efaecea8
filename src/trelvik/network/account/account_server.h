#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trelvik/core/error.h"
#include "trelvik/core/random/guid.h"
#include "trelvik/network/account/records.h"
#include "trelvik/network/account/request.h"
#include "trelvik/network/account/user_account.h"

namespace Backup::Online {

// The client of the service's account back end (docs/service-protocols.md). It keeps nothing
// between calls. The operations return their errors (errors.h), and then leave their outputs alone.
class AccountServer {
 public:
  virtual ~AccountServer() = default;

  // Asks where the account is served. The storage may be empty, and the account 0. The error is
  // kCannotGetRedirect, with the reason as its cause.
  virtual Common::Error GetRedirect(const Common::Credentials& credentials,
                                    const Common::String& storage_id, UserToken& token) const = 0;
  virtual Common::Error GetRedirectByJwt(const Common::String& jwt, uint64_t account_id,
                                         UserToken& token) const = 0;

  virtual Common::Error IsValidAccount(const Common::Credentials& credentials) const = 0;

  // The machine token of the account's first subaccount.
  virtual Common::Error GetAccessToken(const Common::Credentials& credentials,
                                       std::string& token) const = 0;

  // kQuotaExceeded when the server lists one of the instances; success when it cannot be asked.
  virtual Common::Error CheckQuota(const Common::Credentials& credentials,
                                   const std::vector<Common::Guid>& instances,
                                   const std::string& quota_kind) const = 0;

  // The account may outlive this object.
  virtual std::unique_ptr<UserAccount> GetUserAccount(
      const Common::Credentials& credentials) const = 0;
};

std::unique_ptr<AccountServer> CreateAccountServer(std::unique_ptr<RequestFactory> factory);

}  // namespace Backup::Online
