#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trelvik/core/error.h"
#include "trelvik/network/account/records.h"
#include "trelvik/network/account/request.h"

namespace Backup::Online {

// The subaccounts of one account, for one thread at a time. An operation that fails returns an
// error of its own (errors.h) with the reason as the cause, and leaves its outputs alone.
class UserAccount {
 public:
  virtual ~UserAccount() = default;

  // The subaccount's registration server, and the cipher text to present there.
  virtual Common::Error GetRedirect(uint64_t subaccount, Common::String& host, uint32_t& port,
                                    Common::String& cipher) const = 0;

  // Appends to the list.
  virtual Common::Error GetAllSubaccounts(std::vector<Subaccount>& subaccounts) const = 0;
  virtual Common::Error GetActiveSubaccount(const Common::String& machine_id,
                                            Subaccount& subaccount) const = 0;

  virtual Common::Error SetDesc(uint64_t subaccount, const SubaccountDesc& desc) = 0;
  // The server keeps whole MiB.
  virtual Common::Error SetStorageSize(uint64_t subaccount, uint64_t bytes) = 0;

  virtual Common::Error GetAccessToken(uint64_t subaccount, std::string& token) const = 0;
  virtual Common::Error StartMovingToCloud(uint64_t subaccount) const = 0;
  virtual Common::Error FinishMovingToCloud(uint64_t subaccount) const = 0;
};

// Nothing is sent yet, so nothing is known about the credentials.
std::unique_ptr<UserAccount> CreateUserAccount(const Common::Credentials& credentials,
                                               std::shared_ptr<RequestFactory> factory);

}  // namespace Backup::Online
