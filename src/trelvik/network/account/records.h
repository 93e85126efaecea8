#pragma once

#include <cstdint>

#include "trelvik/core/text/string.h"
#include "trelvik/core/time/date_time.h"

namespace Backup::Online {

// Where an account is served.
struct UserToken {
  Common::String Host;  // of the registration server
  uint32_t Port = 0;
  Common::String Cipher;  // what that server takes as proof of the login
  uint64_t AccountId = 0;
  uint64_t BrandId = 0;
  bool BackupsDenied = false;
};

struct SubaccountDesc {
  Common::String Name;
  Common::String Description;
};

// One machine's share of an account.
struct Subaccount {
  uint64_t Id = 0;
  SubaccountDesc Desc;
  uint64_t CurrentStorageSize = 0;  // bytes
  Common::DateTime Expire;          // DateTime::GetMaxSupportedDateTime() is "never"
  Common::DateTime LastModifiedTime;
  bool Blocked = false;
};

}  // namespace Backup::Online
