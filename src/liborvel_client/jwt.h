// Makes the signed tokens that give another party access to storage.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/export.h"

struct evp_pkey_st;  // EVP_PKEY

enum class orvel_jwt_permission : uint32_t {
  kReadOnly = 1,
  kReadWrite = 3,
  kReplicationMaster = 7,
  kMigrationTarget = 11,
  kAccountManager = 19,
};

struct orvel_jwt_scope {
  std::string rp{};  // The path that the permission is for.
  orvel_jwt_permission permission = orvel_jwt_permission::kReadOnly;
  uint64_t quota = 0;
};

struct orvel_jwt_claims {
  std::string kid{};
  std::string aud{};
  std::string sub{};
  std::string iss{};
  std::string rs{};
  std::vector<orvel_jwt_scope> scopes{};
  evp_pkey_st* key = nullptr;  // Borrowed. An RSA key signs with RS256, an HMAC key with HS256.
};

// The token never expires. Callable from any thread.
TRELVIK_EXPORT std::string orvel_jwt_generate(const orvel_jwt_claims& claims);
